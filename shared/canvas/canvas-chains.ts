import { ownEntry } from '#shared/core/record.ts'
import { referenceFields } from './canvas-core/references.ts'
import type { CanvasFileNode, CanvasNodeType } from './schemas/asset-canvas-schema.ts'

const RUNNING_TYPES: readonly CanvasNodeType[] = [
  'image',
  'video',
  'model-3d',
  'animate-3d',
  'audio',
  'plugin',
]

/** What each source of a node gave, by the source's id: an output key. */
export type CanvasUpstream = Record<string, string>

/** A document's Markdown by its id; `undefined` when unknown. */
export type MarkdownLookup = (documentId: string) => string | undefined

/** The ids of the nodes that a node reads, each once. Edges play no part: only the references in its data. */
export function canvasNodeSourceIds(node: CanvasFileNode): string[] {
  const { images, references, promptSource, source, inputs } = referenceFields(node)
  const lists = [images, references, [promptSource, source]]
  if (node.type === 'plugin' && inputs) lists.push(...Object.values(inputs))

  const ids = new Set<string>()
  for (const list of lists) {
    if (!Array.isArray(list)) continue
    for (const reference of list) if (reference?.type === 'node') ids.add(reference.nodeId)
  }
  return [...ids]
}

/** The cyrb53 hash with seed 0. Jobs store these keys, so the function must never change. */
export function canvasTextKey(text: string): string {
  let h1 = 0xdeadbeef
  let h2 = 0x41c6ce57
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    h1 = Math.imul(h1 ^ unit, 0x9e3779b1)
    h2 = Math.imul(h2 ^ unit, 0x5f356495)
  }
  h1 = Math.imul(h1 ^ (h1 >>> 16), 0x85ebca6b) ^ Math.imul(h2 ^ (h2 >>> 13), 0xc2b2ae35)
  h2 = Math.imul(h2 ^ (h2 >>> 16), 0x85ebca6b) ^ Math.imul(h1 ^ (h1 >>> 13), 0xc2b2ae35)
  return `text:${((h2 & 0x1fffff) * 2 ** 32 + (h1 >>> 0)).toString(36)}`
}

/** Names what a node gives to its readers: its output file or its text. `undefined` when it has no output. */
export function canvasOutputKey(node: CanvasFileNode, markdown?: MarkdownLookup): string | undefined {
  if ('assetId' in node.data && node.data.assetId) return `asset:${node.data.assetId}`
  const text =
    node.type === 'document'
      ? markdown?.(node.data.documentId)
      : 'text' in node.data
        ? node.data.text
        : undefined
  return text === undefined ? undefined : canvasTextKey(text)
}

/** What the node's sources give now; those that are gone or have no output are left out. */
export function canvasUpstreamKeys(
  nodes: readonly CanvasFileNode[],
  node: CanvasFileNode,
  markdown?: MarkdownLookup,
): CanvasUpstream {
  const entries = canvasNodeSourceIds(node).flatMap((id) => {
    const source = nodes.find((each) => each.id === id)
    const key = source && canvasOutputKey(source, markdown)
    return key ? [[id, key] as const] : []
  })
  return Object.fromEntries(entries)
}

/** The nodes that read a node, directly or through others, each after those it reads. A loop is cut where it is entered. */
export function canvasDownstream<Node extends CanvasFileNode>(
  nodes: readonly Node[],
  nodeId: string,
): Node[] {
  const { sources, readers } = linksOf(nodes)
  const unvisited = reach([nodeId], readers)
  unvisited.delete(nodeId)

  const byId = new Map(nodes.map((node) => [node.id, node]))
  const ordered: Node[] = []
  const visit = (id: string) => {
    if (!unvisited.delete(id)) return
    for (const source of sources.get(id)!) visit(source)
    ordered.push(byId.get(id)!)
  }
  for (const { id } of nodes) visit(id)
  return ordered
}

export function canvasNodeRuns(node: { type: CanvasNodeType }): boolean {
  return RUNNING_TYPES.includes(node.type)
}

/** How many generations regenerating from the node starts, its own included. */
export function canvasChainRuns(nodes: readonly CanvasFileNode[], nodeId: string): number {
  const start = nodes.find(({ id }) => id === nodeId)
  return start ? [start, ...canvasDownstream(nodes, nodeId)].filter(canvasNodeRuns).length : 0
}

/** The first text or document node after this one that a later run reads. A chain never rewrites text. */
export function canvasChainTextStep<Node extends CanvasFileNode>(
  nodes: readonly Node[],
  nodeId: string,
): Node | undefined {
  const running = nodes.filter(canvasNodeRuns).map(({ id }) => id)
  const feedsRun = reach(running, linksOf(nodes).sources)
  return canvasDownstream(nodes, nodeId).find(
    ({ id, type }) => (type === 'text' || type === 'document') && feedsRun.has(id),
  )
}

/** Whether the node and those after it read one another in a loop. The node must be on the board. */
export function canvasChainHasCycle(nodes: readonly CanvasFileNode[], nodeId: string): boolean {
  // In running order every source precedes its reader, unless a loop had to be cut.
  const members = [nodes.find(({ id }) => id === nodeId)!, ...canvasDownstream(nodes, nodeId)]
  const places = new Map(members.map(({ id }, place) => [id, place]))
  return members.some((node, place) =>
    canvasNodeSourceIds(node).some((id) => (places.get(id) ?? -1) >= place),
  )
}

/**
 * The nodes whose output no longer matches what their last run read, and the generated nodes after them.
 * `upstream` holds, by node id, what each node's last successful run read.
 */
export function staleCanvasNodes(
  nodes: readonly CanvasFileNode[],
  upstream: Readonly<Record<string, CanvasUpstream>>,
  markdown?: MarkdownLookup,
): Set<string> {
  const { sources, readers } = linksOf(nodes)
  const byId = new Map(nodes.map((node) => [node.id, node]))
  // One long text may feed many nodes: hash it once, and only when it is read.
  const keys = new Map<string, string | undefined>()
  const keyOf = (id: string) => {
    const node = byId.get(id)
    if (node && !keys.has(id)) keys.set(id, canvasOutputKey(node, markdown))
    return keys.get(id)
  }
  const readsOtherKeys = (id: string) => {
    const read = upstream[id]!
    const giving = sources.get(id)!.filter(keyOf)
    return (
      giving.length !== Object.keys(read).length ||
      giving.some((source) => ownEntry(read, source) !== keyOf(source))
    )
  }

  const generated = nodes
    .filter(({ id, type }) => ownEntry(upstream, id) && type !== 'document' && keyOf(id))
    .map(({ id }) => id)
  const affected = reach(generated.filter(readsOtherKeys), readers)
  return new Set(generated.filter((id) => affected.has(id)))
}

function linksOf(nodes: readonly CanvasFileNode[]) {
  const sources = new Map(nodes.map((node) => [node.id, canvasNodeSourceIds(node)]))
  const readers = new Map(nodes.map(({ id }): [string, string[]] => [id, []]))
  for (const [reader, ids] of sources) for (const id of ids) readers.get(id)?.push(reader)
  return { sources, readers }
}

/** The given ids and all that the links lead to. */
function reach(from: readonly string[], links: ReadonlyMap<string, readonly string[]>) {
  const reached = new Set(from)
  // Iterating a `Set` also visits what is added on the way.
  for (const id of reached) for (const next of links.get(id) ?? []) reached.add(next)
  return reached
}
