import type {
  AssetCanvasDocument,
  AssetCanvasEdge,
  AssetCanvasNode,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly, isRecord } from '#shared/core/record.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { boardNodeToEditorData, editorNodeToBoardData } from './node-conversion.ts'

const ENVELOPE_KEYS = ['parentId', 'width', 'height', 'title', 'description'] as const

/** `previous` is the node that this one replaces: its measured size is kept, and its `data` when nothing changed. */
export function toEditorNode(
  node: AssetCanvasNode,
  catalogs: CanvasCatalogs,
  previous?: EditorNode,
): EditorNode {
  const kept = previous?.id === node.id && previous.type === node.type ? previous : undefined
  const converted = boardNodeToEditorData(node, catalogs)
  const data = kept && JSON.stringify(kept.data) === JSON.stringify(converted) ? kept.data : converted
  return definedOnly({
    ...node,
    data,
    deletable: true,
    measured: kept?.measured,
    origin: { node, data },
  }) as EditorNode
}

/** While `data` is what `toEditorNode` gave, the stored data comes back, without the values that were fitted. */
export function toBoardNode(
  node: EditorNode,
  model3DModels?: readonly Model3DCatalogEntry[],
): AssetCanvasNode {
  const { id, type, position, origin } = node
  const isAsRead = origin?.data === node.data
  if (isAsRead && hasSameEnvelope(node, origin.node)) return origin.node
  return definedOnly({
    ...origin?.node, // for the order of its keys
    id,
    type,
    position,
    data: isAsRead ? origin.node.data : editorNodeToBoardData(node, model3DModels),
    ...Object.fromEntries(ENVELOPE_KEYS.map((key) => [key, node[key]])),
  }) as AssetCanvasNode
}

/** The node, to be saved with the settings that it shows. Generate does this first. */
export function asShown<Node extends EditorNode>(node: Node): Node {
  return { ...node, data: { ...node.data } }
}

interface BoardParts extends Pick<AssetCanvasDocument, 'viewport' | 'editorLayout'> {
  nodes: readonly EditorNode[]
  edges: readonly (Omit<AssetCanvasEdge, 'sourceHandle'> & { sourceHandle?: string | null })[]
  model3DModels: readonly Model3DCatalogEntry[]
}

/** The board to save. The nodes keep the order given, so that showing a board doesn't reorder its file. */
export function buildBoardValue(parts: BoardParts): AssetCanvasDocument {
  return {
    version: 2,
    editorLayout: parts.editorLayout,
    viewport: parts.viewport,
    nodes: parts.nodes.map((node) => toBoardNode(node, parts.model3DModels)),
    edges: parts.edges.map(({ id, source, target, sourceHandle }) => ({
      id,
      source,
      target,
      ...(sourceHandle && { sourceHandle }),
    })),
  }
}

/** Equal for two boards of the same content, whatever their view and the order of their keys. */
export function boardFingerprint({
  viewport,
  nodes,
  edges,
}: Omit<AssetCanvasDocument, 'version' | 'editorLayout'>) {
  return `{"edges":${sortedJson(edges)},"nodes":[${nodes.map(nodeFingerprint).join()}],"viewport":${sortedJson(viewport)}}`
}

/** Nodes are immutable and an edit replaces few of them, so a keystroke serialises one node, not 2,000. */
const nodeFingerprints = new WeakMap<AssetCanvasNode, string>()

function nodeFingerprint(node: AssetCanvasNode) {
  const text = nodeFingerprints.get(node) ?? sortedJson(node)
  nodeFingerprints.set(node, text)
  return text
}

function sortedJson(value: unknown) {
  return JSON.stringify(value, (_, each: unknown) =>
    isRecord(each)
      ? Object.fromEntries(Object.entries(each).sort(([one], [other]) => (one < other ? -1 : 1)))
      : each,
  )
}

function hasSameEnvelope(node: EditorNode, stored: AssetCanvasNode) {
  return (
    node.id === stored.id &&
    node.position.x === stored.position.x &&
    node.position.y === stored.position.y &&
    ENVELOPE_KEYS.every((key) => node[key] === stored[key])
  )
}
