import Type from 'typebox'
import { MAX_MODEL_ID_LENGTH } from './model-id.ts'

/** A model as requests, settings and conversations name it. */
export const ModelRef = Type.Object(
  {
    provider: Type.String({ minLength: 1, maxLength: 100 }),
    id: Type.String({ minLength: 1, maxLength: MAX_MODEL_ID_LENGTH }),
  },
  { additionalProperties: false },
)
export type ModelRef = Type.Static<typeof ModelRef>
