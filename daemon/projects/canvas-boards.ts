import { createAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import {
  canvasNodeLayout,
  canvasNodeLayouts,
  isResizableCanvasNodeType,
} from '#shared/canvas/canvas-node-layout.ts'
import { fitCanvasLayout } from '#shared/canvas/canvas-workspace.ts'
import type {
  CanvasBoard,
  CanvasBoardFile,
  CanvasPosition,
  ParsedCanvasBoard,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type {
  AssetCanvasEditorLayout,
  CanvasNodeLayout,
} from '#shared/canvas/schemas/editor-layout-schema.ts'
import { ownEntry } from '#shared/core/record.ts'

interface Placeable {
  id: string
  type?: unknown
  position?: unknown
  width?: unknown
  height?: unknown
}

/** A held board as its file holds it: no editor layout, and each node with the place and size of its entry. */
export function canvasBoardContent({ editorLayout, ...content }: CanvasBoard): CanvasBoardFile {
  return { ...content, nodes: content.nodes.map((node) => placedNode(node, editorLayout.nodes[node.id]!)) }
}

/** The reverse of `canvasBoardContent`. The layout gives only the view: its entries are rebuilt from the nodes. */
export function heldBoard(content: CanvasBoardFile, layout: AssetCanvasEditorLayout): CanvasBoard {
  return { ...content, editorLayout: { ...layout, nodes: canvasNodeLayouts(content.nodes) } }
}

type Places = AssetCanvasEditorLayout['nodes']

/**
 * Gives every node a position, that of `places` where it has none, and drops the size of those that size to their
 * content.
 */
export function placeNodes(parsed: ParsedCanvasBoard, places: Places = {}): CanvasBoard {
  const unplaced = parsed.nodes.some(({ position }) => !position) ? fittedPlaces(parsed, places) : {}
  const nodes = parsed.nodes.map((node) => {
    const position = node.position ?? unplaced[node.id]!
    const size = isResizableCanvasNodeType(node.type) && { width: node.width, height: node.height }
    return placedNode(node, canvasNodeLayout({ position, ...size }))
  })
  return heldBoard({ ...parsed, nodes }, createAssetCanvasDocument().editorLayout)
}

function fittedPlaces({ nodes }: ParsedCanvasBoard, places: Places): Places {
  const known = nodes.flatMap(({ id, position = ownEntry(places, id) }) =>
    position ? [[id, position] as const] : [],
  )
  return fitCanvasLayout(nodes, { nodes: Object.fromEntries(known) }).nodes
}

/** The entry's place and size replace the node's own, and come first in the file, after `id` and `type`. */
export function placedNode<Node extends Placeable>(node: Node, { x, y, width, height }: CanvasNodeLayout) {
  const { id, type, position: _position, width: _width, height: _height, ...rest } = node
  const size = { ...(width !== undefined && { width }), ...(height !== undefined && { height }) }
  return { id, type, position: { x, y }, ...size, ...rest } as Node & { position: CanvasPosition }
}
