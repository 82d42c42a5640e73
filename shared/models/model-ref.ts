import Type from 'typebox'
import { isRecord } from '#shared/core/record.ts'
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

/** The reference of a model that carries more. */
export function modelRef({ provider, id }: ModelRef): ModelRef {
  return { provider, id }
}

export function isSameModel(one: ModelRef, other: ModelRef | undefined): boolean {
  return one.provider === other?.provider && one.id === other.id
}

/** Whether a value from outside names a model. Its lengths are not checked. */
export function isModelRef(value: unknown): value is ModelRef {
  return isRecord(value) && typeof value.provider === 'string' && typeof value.id === 'string'
}
