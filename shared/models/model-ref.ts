import Type from 'typebox'

/** A model as requests, settings and conversations name it. */
export const ModelRef = Type.Object(
  {
    provider: Type.String({ minLength: 1, maxLength: 100 }),
    id: Type.String({ minLength: 1, maxLength: 200 }),
  },
  { additionalProperties: false },
)
export type ModelRef = Type.Static<typeof ModelRef>
