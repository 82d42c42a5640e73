import Type from 'typebox'
import { hasControlCharacter } from '../core/control-characters.ts'

const MAX_ID_LENGTH = 200

/** A model as requests, settings and conversations name it. */
export const ModelRef = Type.Object(
  {
    provider: Type.String({ minLength: 1, maxLength: 100 }),
    id: Type.String({ minLength: 1, maxLength: MAX_ID_LENGTH }),
  },
  { additionalProperties: false },
)
export type ModelRef = Type.Static<typeof ModelRef>

/** Whether a person or an endpoint may call a new model so. */
export function isModelId(id: string): boolean {
  return id.length <= MAX_ID_LENGTH && /^\S+$/.test(id) && !hasControlCharacter(id)
}
