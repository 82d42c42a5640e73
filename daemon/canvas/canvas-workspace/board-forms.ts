import { canvasNodeLayouts } from '#shared/canvas/canvas-node-layout.ts'
import type {
  CanvasBoard,
  CanvasBoardFile,
  CanvasPosition,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type {
  AssetCanvasEditorLayout,
  CanvasNodeLayout,
} from '#shared/canvas/schemas/editor-layout-schema.ts'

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

/** The entry's place and size replace the node's own, and come first in the file, after `id` and `type`. */
export function placedNode<Node extends Placeable>(node: Node, { x, y, width, height }: CanvasNodeLayout) {
  const { id, type, position: _position, width: _width, height: _height, ...rest } = node
  const size = { ...(width !== undefined && { width }), ...(height !== undefined && { height }) }
  return { id, type, position: { x, y }, ...size, ...rest } as Node & { position: CanvasPosition }
}
