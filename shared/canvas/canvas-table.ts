import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'

export const MAX_TABLE_COLUMNS = 100
export const MAX_TABLE_ROWS = 1000

const closed = { additionalProperties: false }
const Id = Type.String({ pattern: '^[a-zA-Z0-9_-]{1,100}$' })
const Title = Type.String({ maxLength: 200 })
const Cell = Type.Union([Type.String({ maxLength: 10_000 }), Type.Number(), Type.Boolean(), Type.Null()])

/** A table as its file holds it. */
export const CANVAS_TABLE_SCHEMA = Type.Object(
  {
    version: Type.Literal(1),
    id: Id,
    title: Title,
    columns: Type.Array(
      Type.Object(
        {
          id: Id,
          title: Title,
          type: Type.Enum(['text', 'number', 'boolean']),
          width: Type.Optional(Type.Number({ minimum: 80, maximum: 1200 })),
        },
        closed,
      ),
      { minItems: 1, maxItems: MAX_TABLE_COLUMNS },
    ),
    rows: Type.Array(Type.Object({ id: Id, cells: Type.Record(Id, Cell) }, closed), {
      maxItems: MAX_TABLE_ROWS,
    }),
  },
  closed,
)
export type CanvasTable = Type.Static<typeof CANVAS_TABLE_SCHEMA>

const checkTable = jsonCheck(CANVAS_TABLE_SCHEMA)
const CELL_TYPES = { text: 'string', number: 'number', boolean: 'boolean' }

/** Whether every cell also stands under a column and fits its type, and no id occurs twice. */
export function isCanvasTable(value: unknown): value is CanvasTable {
  const { value: table } = checkTable(value)
  if (!table) return false
  const types = new Map(table.columns.map(({ id, type }) => [id, CELL_TYPES[type]]))
  const rows = new Set(table.rows.map(({ id }) => id))
  return (
    types.size === table.columns.length &&
    rows.size === table.rows.length &&
    table.rows.every(({ cells }) =>
      Object.entries(cells).every(([id, cell]) =>
        cell === null ? types.has(id) : typeof cell === types.get(id),
      ),
    )
  )
}
