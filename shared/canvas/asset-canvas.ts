/*
 * Decides whether a board holds together beyond what its schemas can express. The nodes are first
 * indexed by id, and the checks of layout, edges, groups and sources then share that index and
 * stop at the first broken rule by throwing. `isAssetCanvasDocument` runs the schemas before these
 * rules and turns a throw into `false`; a caller that needs the reason uses
 * `validateAssetCanvasDocument`. Separately, sizes that the layout rule would refuse can be
 * removed from a board beforehand.
 */
import { isRecord } from '#shared/core/record.ts'
import {
  contentNodeSizeIssue,
  hasCanvasSize,
  isResizableCanvasNodeType,
  withoutContentNodeSize,
} from './canvas-node-layout.ts'
import { boardContentValidator, layoutValidator } from './canvas-validators.ts'
import type {
  AssetCanvasDocument,
  AssetCanvasEdge,
  CanvasFileNode,
  CanvasNodeType,
  CanvasReference,
} from './schemas/asset-canvas-schema.ts'
import type { AssetCanvasEditorLayout } from './schemas/editor-layout-schema.ts'

/** The node types whose output a plugin node's input may take. */
export const PLUGIN_NODE_SOURCES: readonly CanvasNodeType[] = [
  'text',
  'document',
  'image',
  'video',
  'audio',
  'model-3d',
  'animate-3d',
  'asset',
  'plugin',
]

/**
 * `types` is tested first. `asset` then narrows asset nodes alone: a node that generates images is
 * accepted by its type, without a look at its data.
 */
interface ReferenceRule {
  types: readonly CanvasNodeType[]
  /** What a referenced asset node must hold; anything when absent. */
  asset?: { mediaType: 'image' | 'model'; noun: string }
}

/**
 * The noun brings its article, as it is put into "requires … reference".
 */
const IMAGES: ReferenceRule = { types: ['image', 'asset'], asset: { mediaType: 'image', noun: 'an image' } }
/**
 * Having no `asset` part, this accepts asset nodes of any medium, sound included.
 */
const VIDEO_REFERENCES: ReferenceRule = { types: ['image', 'video', 'asset'] }
const PLUGIN_INPUTS: ReferenceRule = { types: PLUGIN_NODE_SOURCES }
const MODEL_SOURCE: ReferenceRule = {
  types: ['model-3d', 'animate-3d', 'asset'],
  asset: { mediaType: 'model', noun: 'a model' },
}

/**
 * A map finds only ids that were put in; a plain object would also answer to `constructor`.
 */
type NodesById = ReadonlyMap<string, CanvasFileNode>

/** The empty board, without an id. */
export function createAssetCanvasDocument(): AssetCanvasDocument {
  return {
    version: 2,
    editorLayout: { version: 1, nodes: {}, viewport: { x: 64, y: 32, zoom: 1 }, view: 'canvas' },
    viewport: { width: 1280, height: 720 },
    nodes: [],
    edges: [],
  }
}

/** Whether the value is a board without an id that passes both schemas and the rules. */
export function isAssetCanvasDocument(value: unknown): value is AssetCanvasDocument {
  if (!isRecord(value)) return false
  const { editorLayout, ...content } = value
  // The rules read members such as `data.images` without checking them, so both schemas have to
  // pass first.
  if (!boardContentValidator.check(content) || !layoutValidator.check(editorLayout)) return false
  try {
    validateAssetCanvasDocument({ ...content, editorLayout })
    return true
  } catch {
    return false
  }
}

/** Checks the rules that span nodes, and throws the first that is broken. The board has passed its schema. */
export function validateAssetCanvasDocument(board: {
  nodes: readonly CanvasFileNode[]
  edges: readonly AssetCanvasEdge[]
  editorLayout: Pick<AssetCanvasEditorLayout, 'nodes'>
}): void {
  // Must come first: it refuses duplicate ids, without which the count of the index would not
  // match the count of nodes that the layout check relies on.
  const nodes = indexNodes(board.nodes)
  validateLayout(nodes, board.editorLayout)
  validateEdges(nodes, board.edges)
  validateGroups(nodes)
  for (const node of board.nodes) validateSources(nodes, node)
}

/** Whether a text or document node may list this node in its references. */
export function isTextGenerationReferenceNode(node: CanvasFileNode): boolean {
  if (node.type === 'asset') return node.data.mediaType === 'image'
  return node.type === 'text' || node.type === 'document' || node.type === 'image'
}

/** For drafts and clipboard data from before sizes on content-sized nodes were refused. */
export function withoutContentNodeSizes<Board extends AssetCanvasDocument>(board: Board): Board {
  const contentSized = new Set(
    board.nodes.filter(({ type }) => !isResizableCanvasNodeType(type)).map(({ id }) => id),
  )
  // A content-sized node's entry is rebuilt from x and y alone, so anything else in it is lost;
  // other entries are passed on as they are.
  const entries = Object.entries(board.editorLayout.nodes).map(
    ([id, entry]) => [id, contentSized.has(id) ? { x: entry.x, y: entry.y } : entry] as const,
  )
  // The size has to go from the node and from its layout entry, since `validateLayout` refuses it
  // in either. The board passed in is not changed.
  return {
    ...board,
    nodes: board.nodes.map(withoutContentNodeSize),
    editorLayout: { ...board.editorLayout, nodes: Object.fromEntries(entries) },
  }
}

function indexNodes(list: readonly CanvasFileNode[]): NodesById {
  const nodes = new Map<string, CanvasFileNode>()
  for (const node of list) {
    if (nodes.has(node.id)) throw new Error(`Duplicate Asset Canvas Node ID: ${node.id}`)
    nodes.set(node.id, node)
  }
  return nodes
}

function validateLayout(nodes: NodesById, layout: Pick<AssetCanvasEditorLayout, 'nodes'>) {
  const ids = Object.keys(layout.nodes)
  // Equal counts and every layout id known together mean the same set. With nodes a and b, a
  // layout of only a fails on the count, and one of a and c on the lookup.
  if (ids.length !== nodes.size || !ids.every((id) => nodes.has(id))) {
    throw new Error('Editor layout Node IDs must exactly match board Nodes')
  }
  for (const node of nodes.values()) {
    if (!node.position) throw new Error(`Node ${node.id} has no position`)
    if (isResizableCanvasNodeType(node.type)) continue
    // The entry is sure to exist, because the ids have just been matched.
    if (hasCanvasSize(node) || hasCanvasSize(layout.nodes[node.id]!)) {
      throw new Error(contentNodeSizeIssue(node))
    }
  }
}

function validateEdges(nodes: NodesById, edges: readonly AssetCanvasEdge[]) {
  const seen = new Set<string>()
  // Only the id has to be unique: two edges may join the same nodes, and an edge may lead back to
  // its own node.
  for (const { id, source, target } of edges) {
    if (seen.has(id)) throw new Error(`Duplicate Asset Canvas edge ID: ${id}`)
    seen.add(id)
    if (!nodes.has(source) || !nodes.has(target)) {
      throw new Error(`Asset Canvas edge ${id} references a missing Node`)
    }
  }
}

function validateGroups(nodes: NodesById) {
  // A walk stops at a group whose own chain was found sound, which keeps deep nesting linear.
  const sound = new Set<string>()
  for (const node of nodes.values()) {
    // The groups passed on this node's walk. It is kept apart from `sound` until the walk ends, as
    // a group met twice within one walk means a loop.
    const chain = new Set<string>()
    for (let id = node.parentId; id !== undefined && !sound.has(id);) {
      const parent = nodes.get(id)
      // A missing parent fails the type test. `parent === node` catches a loop through the node
      // itself, and `chain` one further up: from n in a, with a in b and b in a, the walk meets a
      // again.
      if (parent?.type !== 'group' || parent === node || chain.has(id)) {
        throw new Error(`Node ${node.id} has an invalid parent group`)
      }
      chain.add(id)
      id = parent.parentId
    }
    // Reached only when the walk ended at the top or at a sound group. For c in b in a, the walk
    // from c marks b and a, so the one from b stops at once.
    for (const id of chain) sound.add(id)

    // A width or height of 0 counts as missing too.
    if (node.type === 'group' && !(node.width && node.height)) {
      throw new Error(`Group ${node.id} needs a width and height`)
    }
  }
}

function validateSources(nodes: NodesById, node: CanvasFileNode) {
  const validate = (references: readonly CanvasReference[], rule: ReferenceRule) => {
    for (const reference of references) validateReference(nodes, node, reference, rule)
  }
  // Each kind of node keeps its references in other members, so the checks are chosen by type. A
  // node may pass several: a background removal node also has its images checked by the next rule
  // but one.
  if (node.type === 'text' || node.type === 'document') validateGenerationReferences(nodes, node)
  if (node.type === 'image' && node.data.backgroundRemoval) validateBackgroundRemoval(node)
  if (node.type === 'image' || node.type === 'model-3d') validate(node.data.images, IMAGES)
  if (node.type === 'video') validate(node.data.references, VIDEO_REFERENCES)
  if (node.type === 'plugin') validate(Object.values(node.data.inputs).flat(), PLUGIN_INPUTS)
  // Not every node type has this member, so it is looked for before it is read.
  if ('source' in node.data && node.data.source) validate([node.data.source], MODEL_SOURCE)
  if ('promptSource' in node.data && node.data.promptSource) {
    // A node that isn't on the board gives `undefined` and is refused like one of the wrong type.
    const type = nodes.get(node.data.promptSource.nodeId)?.type
    if (type !== 'text' && type !== 'document') {
      throw new Error(`Node ${node.id} has an invalid Text reference`)
    }
  }
}

function validateGenerationReferences(nodes: NodesById, node: CanvasFileNode<'text' | 'document'>) {
  for (const { nodeId } of node.data.references ?? []) {
    const source = nodes.get(nodeId)
    // Two nodes can show one document, so comparing nodes isn't enough to keep a document from
    // being its own reference.
    const showsSameDocument =
      node.type === 'document' &&
      source?.type === 'document' &&
      source.data.documentId === node.data.documentId
    if (!source || source === node || !isTextGenerationReferenceNode(source) || showsSameDocument) {
      throw new Error(`Node ${node.id} has an invalid generation reference`)
    }
  }
}

function validateBackgroundRemoval({ id, data }: CanvasFileNode<'image'>) {
  // A prompt of nothing but spaces counts as none.
  const generates =
    data.prompt.trim() || data.promptSource || data.transparentBackground || data.generationMode
  // Only a second image is refused here; a node that has no image yet passes.
  if (data.images.length > 1 || generates) {
    throw new Error(`Background removal node ${id} takes one image and no generation prompt or preset`)
  }
}

function validateReference(
  nodes: NodesById,
  node: CanvasFileNode,
  reference: CanvasReference,
  { types, asset }: ReferenceRule,
) {
  // A library reference names no node, so there is nothing on the board to compare it with.
  if (reference.type === 'library') return
  const source = nodes.get(reference.nodeId)
  if (!source || source === node || !types.includes(source.type)) {
    throw new Error(`Node ${node.id} has an invalid Node reference`)
  }
  // A video asset among a node's images passes the type test, as `asset` is in `types`, and is
  // refused here with "requires an image reference".
  if (asset && source.type === 'asset' && source.data.mediaType !== asset.mediaType) {
    throw new Error(`Node ${node.id} requires ${asset.noun} reference`)
  }
}
