import Type from 'typebox'
import { CanvasId, closed, Title } from './value-schemas.ts'

/** A design document: its title is kept in the index, its Markdown in a file of its own. */
export const GAME_DESIGN_SCHEMA = Type.Object(
  { id: CanvasId, title: Title, markdown: Type.String({ maxLength: 1_000_000 }) },
  closed,
)
export type CanvasDocument = Type.Static<typeof GAME_DESIGN_SCHEMA>
