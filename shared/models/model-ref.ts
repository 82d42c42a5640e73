import { isRecord } from '#shared/core/record.ts'
import type { ModelRef } from './model-ref-schema.ts'

export type { ModelRef }

/** A conversation's model, with the account that it uses when the model is an outside coding agent's. */
export interface ConversationModel extends ModelRef {
  profileId?: string
}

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
