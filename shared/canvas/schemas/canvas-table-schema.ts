import Type from 'typebox'
import { MAX_TABLE_CELL_LENGTH, MAX_TABLE_COLUMNS, MAX_TABLE_ROWS } from '../canvas-limits.ts'
import { CanvasId, closed, closedRoot, Title } from './value-schemas.ts'

const Cell = Type.Union([
  Type.String({ maxLength: MAX_TABLE_CELL_LENGTH }),
  Type.Number(),
  Type.Boolean(),
  Type.Null(),
])
export type CanvasCell = Type.Static<typeof Cell>

const Column = Type.Object(
  {
    id: CanvasId,
    title: Title,
    type: Type.Enum(['text', 'number', 'boolean']),
    width: Type.Optional(Type.Number({ minimum: 80, maximum: 1200 })),
  },
  closed,
)
export type CanvasTableColumn = Type.Static<typeof Column>

const Row = Type.Object({ id: CanvasId, cells: Type.Record(CanvasId, Cell) }, closed)
export type CanvasTableRow = Type.Static<typeof Row>

/** `canvas/tables/<id>.json`. */
export const CANVAS_TABLE_SCHEMA = Type.Object(
  {
    version: Type.Literal(1),
    id: CanvasId,
    title: Title,
    columns: Type.Array(Column, { minItems: 1, maxItems: MAX_TABLE_COLUMNS }),
    rows: Type.Array(Row, { maxItems: MAX_TABLE_ROWS }),
  },
  closedRoot,
)
export type CanvasTable = Type.Static<typeof CANVAS_TABLE_SCHEMA>
