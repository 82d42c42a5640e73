import Type from 'typebox'
import { CANVAS_ID_PATTERN, MAX_CANVAS_TITLE_LENGTH } from '../canvas-limits.ts'

export const closed = { additionalProperties: false }
/** The options of a schema that is a document of its own. */
export const closedRoot = { $schema: 'https://json-schema.org/draft/2020-12/schema', ...closed }

export const CanvasId = Type.String({ pattern: CANVAS_ID_PATTERN.source })
export const Identifier = Type.String({ minLength: 1, maxLength: 120 })
export const Title = Type.String({ maxLength: MAX_CANVAS_TITLE_LENGTH })

export const NodeSize = Type.Number({
  minimum: 100,
  maximum: 4096,
  description: 'Text, document, table and group nodes only; other nodes size to their content.',
})
