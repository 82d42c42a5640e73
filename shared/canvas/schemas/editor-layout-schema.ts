import Type from 'typebox'
import { closed, closedRoot, NodeSize } from './value-schemas.ts'

const point = { x: Type.Number(), y: Type.Number() }

const Viewport = Type.Object({ ...point, zoom: Type.Number({ exclusiveMinimum: 0 }) }, closed)
/** The editor's pan and zoom. */
export type EditorViewport = Type.Static<typeof Viewport>

const NodeLayout = Type.Object(
  { ...point, width: Type.Optional(NodeSize), height: Type.Optional(NodeSize) },
  closed,
)
export type CanvasNodeLayout = Type.Static<typeof NodeLayout>

export const EDITOR_LAYOUT_SCHEMA = Type.Object(
  {
    version: Type.Literal(1),
    nodes: byNodeId(Type.Object(point, closed)),
    viewport: Viewport,
    view: Type.Enum(['canvas', 'code']),
  },
  closedRoot,
)

/** A board's `editorLayout`: it travels with the board but is not stored in the board file. */
export const ASSET_CANVAS_EDITOR_LAYOUT_SCHEMA = Type.Object(
  {
    ...EDITOR_LAYOUT_SCHEMA.properties,
    nodes: byNodeId(NodeLayout),
    view: Type.Literal('canvas'),
    fitView: Type.Optional(Type.Boolean()),
  },
  closedRoot,
)
export type AssetCanvasEditorLayout = Type.Static<typeof ASSET_CANVAS_EDITOR_LAYOUT_SCHEMA>

// `Type.Record` matches keys with `^.*$`, which would leave an id with a line break unchecked.
function byNodeId<Entry extends Type.TSchema>(entry: Entry) {
  return Type.Unsafe<Record<string, Type.Static<Entry>>>({ type: 'object', additionalProperties: entry })
}
