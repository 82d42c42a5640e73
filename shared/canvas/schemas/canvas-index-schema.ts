import Type from 'typebox'
import {
  MAX_CANVAS_BOARDS,
  MAX_CANVAS_DOCUMENTS,
  MAX_CANVAS_NAME_LENGTH,
  MAX_CANVAS_TABLES,
} from '../canvas-limits.ts'
import { CanvasId, closed, closedRoot, Title } from './value-schemas.ts'

const BoardEntry = Type.Object(
  { id: CanvasId, name: Type.String({ minLength: 1, maxLength: MAX_CANVAS_NAME_LENGTH }) },
  closed,
)
const TitledEntry = Type.Object({ id: CanvasId, title: Title }, closed)

/** `canvas/index.json`. */
export const CANVAS_INDEX_SCHEMA = Type.Object(
  {
    version: Type.Literal(1),
    boards: Type.Array(BoardEntry, { minItems: 1, maxItems: MAX_CANVAS_BOARDS }),
    documents: Type.Array(TitledEntry, { maxItems: MAX_CANVAS_DOCUMENTS }),
    tables: Type.Optional(Type.Array(TitledEntry, { maxItems: MAX_CANVAS_TABLES })),
    mainDocumentId: Type.Optional(CanvasId),
  },
  closedRoot,
)
export type CanvasIndex = Type.Static<typeof CANVAS_INDEX_SCHEMA>
