import { Type, type Static } from 'typebox'

/** A model by its provider's id and its own, as settings, requests and conversations name it. */
export const ModelRef = Type.Object(
  {
    provider: Type.String({ minLength: 1, maxLength: 100 }),
    id: Type.String({ minLength: 1, maxLength: 200 }),
  },
  { additionalProperties: false },
)
export type ModelRef = Static<typeof ModelRef>
