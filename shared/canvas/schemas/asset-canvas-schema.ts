import Type from 'typebox'
import { MAX_ASSET_CANVAS_EDGES, MAX_ASSET_CANVAS_NODES } from '../canvas-limits.ts'
import type { AssetCanvasEditorLayout } from './editor-layout-schema.ts'
import { NODE_DATA, type LibraryReference, type NodeReference } from './node-data-schemas.ts'
import { CanvasId, closed, closedRoot, Identifier, NodeSize, Title } from './value-schemas.ts'

export type CanvasLibraryReference = Type.Static<typeof LibraryReference>
export type CanvasNodeReference = Type.Static<typeof NodeReference>
export type CanvasReference = CanvasLibraryReference | CanvasNodeReference

export type CanvasNodeType = keyof typeof NODE_DATA
export type CanvasNodeData<T extends CanvasNodeType> = {
  [Name in CanvasNodeType]: Type.Static<Type.TObject<(typeof NODE_DATA)[Name]>>
}[T]

const Position = Type.Object(
  { x: Type.Number(), y: Type.Number() },
  { ...closed, description: 'Where the node sits; a node without one is placed beside the others.' },
)
export type CanvasPosition = Type.Static<typeof Position>

const envelope = {
  position: Type.Optional(Position),
  width: Type.Optional(NodeSize),
  height: Type.Optional(NodeSize),
  parentId: Type.Optional(Identifier),
  title: Type.Optional(Title),
  description: Type.Optional(Type.String({ maxLength: 2000 })),
}
type Envelope = Type.Static<Type.TObject<typeof envelope>>

/** A node as a file may hold it: perhaps without a position. */
export type CanvasFileNode<T extends CanvasNodeType = CanvasNodeType> = {
  [Name in T]: Envelope & { id: string; type: Name; data: CanvasNodeData<Name> }
}[T]

/** A node of a board that is held, sent or saved; `AssetCanvasNode<'image'>` is an image node. */
export type AssetCanvasNode<T extends CanvasNodeType = CanvasNodeType> = {
  [Name in T]: Envelope & { id: string; type: Name; position: CanvasPosition; data: CanvasNodeData<Name> }
}[T]

// One conditional per type instead of a union, so that errors come from the node's own type alone.
const Node = Type.Unsafe<CanvasFileNode>({
  type: 'object',
  required: ['type'],
  properties: { type: { enum: Object.keys(NODE_DATA) } },
  allOf: Object.entries(NODE_DATA).map(([type, data]) => ({
    if: { not: { required: ['type'], properties: { type: { const: type } } } },
    else: Type.Object(
      { id: Identifier, type: Type.Literal(type), ...envelope, data: Type.Object(data, closed) },
      closed,
    ),
  })),
})

const Edge = Type.Object(
  {
    id: Identifier,
    source: Identifier,
    target: Identifier,
    sourceHandle: Type.Optional(Type.String({ minLength: 1 })),
  },
  closed,
)
export type AssetCanvasEdge = Type.Static<typeof Edge>

const ViewportSide = Type.Integer({ minimum: 240, maximum: 8192 })

/** A board's content: no `id`, no `editorLayout`. */
export const ASSET_CANVAS_SCHEMA = Type.Object(
  {
    version: Type.Literal(2),
    viewport: Type.Object({ width: ViewportSide, height: ViewportSide }, closed),
    nodes: Type.Array(Node, { maxItems: MAX_ASSET_CANVAS_NODES }),
    edges: Type.Array(Edge, { maxItems: MAX_ASSET_CANVAS_EDGES }),
  },
  closedRoot,
)

/** `canvas/boards/<id>.json`. */
export const CANVAS_BOARD_SCHEMA = Type.Object(
  { id: CanvasId, ...ASSET_CANVAS_SCHEMA.properties },
  closedRoot,
)
/** A board file that passed its schema; its nodes may still have to be placed. */
export type ParsedCanvasBoard = Type.Static<typeof CANVAS_BOARD_SCHEMA>

export interface AssetCanvasContent extends Omit<Type.Static<typeof ASSET_CANVAS_SCHEMA>, 'nodes'> {
  nodes: AssetCanvasNode[]
}

/** A board as it is saved, and as operations take it. */
export interface CanvasBoardFile extends AssetCanvasContent {
  id: string
}

/** A board with its editor layout, without its id. */
export interface AssetCanvasDocument extends AssetCanvasContent {
  editorLayout: AssetCanvasEditorLayout
}

/** A board as the service and the interface exchange it. */
export interface CanvasBoard extends CanvasBoardFile, AssetCanvasDocument {}
