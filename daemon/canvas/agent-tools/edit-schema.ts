/*
 * Defines what a list of canvas edits may look like, once for checking input at run time and once
 * as the type derived from it. The `op` literal tells the six kinds of edit apart. The shapes
 * can't say which fields suit which node type: a `path` on an image node fits them and is refused
 * later, when the edits are worked out against the board.
 */
import Type from 'typebox'
import { CANVAS_ID_PATTERN, MAX_CANVAS_NAME_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { closed, Identifier, NodeSize, Title } from '#shared/canvas/schemas/value-schemas.ts'

const MAX_EDITS = 200

const NODE_TYPES = [
  'text',
  'image',
  'video',
  'audio',
  'model-3d',
  'animate-3d',
  'asset',
  'file',
  'document',
  'table',
  'group',
  'plugin',
] as const

const Description = Type.String({ maxLength: 2000 })
const NewNodeId = Type.String({
  pattern: CANVAS_ID_PATTERN.source,
  description: 'Names the node, so that later edits of this call can refer to it. One is made otherwise.',
})
const Position = Type.Object(
  { x: Type.Number(), y: Type.Number() },
  { ...closed, description: 'Inside a group, relative to the group.' },
)

/**
 * Takes an object with whatever keys, as each node type has its own fields. Type.Unsafe only sets
 * the static type, so the values still need a check later.
 */
const data = (description: string) =>
  Type.Optional(
    Type.Unsafe<Record<string, unknown>>({ type: 'object', additionalProperties: true, description }),
  )
/**
 * Gives a field three states: absent leaves it alone, null removes it and a value sets it. Only
 * Update needs this, as a new node has nothing to remove.
 */
const removable = <Schema extends Type.TSchema>(schema: Schema, options?: Type.TSchemaOptions) =>
  Type.Optional(Type.Union([schema, Type.Null()], options))

const Add = Type.Object(
  {
    op: Type.Literal('add'),
    type: Type.Enum([...NODE_TYPES]),
    id: Type.Optional(NewNodeId),
    title: Type.Optional(Title),
    description: Type.Optional(Description),
    path: Type.Optional(
      Type.String({
        minLength: 1,
        maxLength: 1000,
        description: 'The project file that an asset or file node shows; for a file node, also a folder.',
      }),
    ),
    markdown: Type.Optional(
      Type.String({ maxLength: 2_000_000, description: 'The body of a new document, which `title` titles.' }),
    ),
    data: data("The node's data fields."),
    position: Type.Optional(Position),
    width: Type.Optional(NodeSize),
    height: Type.Optional(NodeSize),
    parentId: Type.Optional(Identifier),
  },
  closed,
)

const Update = Type.Object(
  {
    op: Type.Literal('update'),
    id: Identifier,
    title: removable(Title),
    description: removable(Description),
    data: data("A JSON Merge Patch of the node's data: objects merge key by key, and null removes a key."),
    position: Type.Optional(Position),
    width: removable(NodeSize),
    height: removable(NodeSize),
    parentId: removable(Identifier, {
      description:
        'Moves the node into a group, or with null out of its group. It stays where it is on screen.',
    }),
  },
  closed,
)

const Remove = Type.Object({ op: Type.Literal('remove'), id: Identifier }, closed)

const Group = Type.Object(
  {
    op: Type.Literal('group'),
    ids: Type.Array(Identifier, { minItems: 1, uniqueItems: true }),
    name: Type.String({ minLength: 1, maxLength: MAX_CANVAS_NAME_LENGTH }),
    id: Type.Optional(NewNodeId),
  },
  closed,
)

const Connect = Type.Object(
  {
    op: Type.Literal('connect'),
    from: Identifier,
    to: Identifier,
    input: Type.Optional(Type.String({ description: "The plugin node's input to connect to." })),
  },
  closed,
)

const Disconnect = Type.Object({ op: Type.Literal('disconnect'), from: Identifier, to: Identifier }, closed)

const Edit = Type.Union([Add, Update, Remove, Group, Connect, Disconnect])
/**
 * `CanvasEdit<'add'>` is the add edit alone. With the default `string` each member of the union
 * matches, so plain `CanvasEdit` is any edit.
 */
export type CanvasEdit<Op = string> = Extract<Type.Static<typeof Edit>, { op: Op }>

export const CANVAS_EDIT_SCHEMA = Type.Array(Edit, { minItems: 1, maxItems: MAX_EDITS })
