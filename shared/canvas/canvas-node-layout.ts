import type { CanvasPosition } from './schemas/asset-canvas-schema.ts'
import type { CanvasNodeLayout } from './schemas/editor-layout-schema.ts'

/** The node types that may carry a size, with the size they take without one. Others size to their content. */
export const RESIZABLE_CANVAS_NODE_SIZES = {
  text: { width: 300, height: 190 },
  document: { width: 360, height: 330 },
  table: { width: 640, height: 360 },
  group: { width: 500, height: 400 },
} as const

interface Size {
  width?: number
  height?: number
}

export function isResizableCanvasNodeType(type: string): type is keyof typeof RESIZABLE_CANVAS_NODE_SIZES {
  return Object.hasOwn(RESIZABLE_CANVAS_NODE_SIZES, type)
}

export function hasCanvasSize({ width, height }: Size): boolean {
  return width !== undefined || height !== undefined
}

export function contentNodeSizeIssue({ id, type }: { id: string; type: string }): string {
  const resizable = Object.keys(RESIZABLE_CANVAS_NODE_SIZES).join(', ')
  return `Node ${id}: ${type} nodes size to their content; remove its width/height (only ${resizable} nodes are resizable)`
}

/** Returns the node itself when there is no size to drop. */
export function withoutContentNodeSize<Node extends Size & { type: string }>(node: Node): Node {
  if (isResizableCanvasNodeType(node.type) || !hasCanvasSize(node)) return node
  const copy = { ...node }
  delete copy.width
  delete copy.height
  return copy
}

export function canvasNodeLayout({
  position: { x, y },
  width,
  height,
}: Size & { position: CanvasPosition }): CanvasNodeLayout {
  return { x, y, ...(width !== undefined && { width }), ...(height !== undefined && { height }) }
}

/** The `nodes` of an editor layout: every node's entry, by id. */
export function canvasNodeLayouts(
  nodes: readonly (Size & { id: string; position: CanvasPosition })[],
): Record<string, CanvasNodeLayout> {
  return Object.fromEntries(nodes.map((node) => [node.id, canvasNodeLayout(node)]))
}
