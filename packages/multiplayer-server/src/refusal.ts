import type Type from 'typebox'
import { Compile } from 'typebox/compile'
import { BrivaltoError, type ErrorCode, type Failure } from '../../game-sdk/src/errors.ts'
import { LIMITS } from '../../game-sdk/src/protocol.ts'

const STATUSES: Partial<Record<ErrorCode, number>> = {
  invalid_request: 400,
  sign_in_failed: 400,
  unauthorized: 401,
  not_allowed: 403,
  not_found: 404,
  room_not_found: 404,
  too_large: 413,
  rate_limited: 429,
  server_error: 500,
}

/** What a player is told of an error. The text of an unexpected one stays here. */
export function failureOf(error: unknown): Failure {
  return error instanceof BrivaltoError
    ? { code: error.code, message: error.message }
    : { code: 'server_error', message: 'The game service failed.' }
}

export function statusOf({ code }: Failure): number {
  return STATUSES[code] ?? 409
}

/** The check of a player's JSON against a schema. It also bounds nesting, which would overflow `JSON.stringify`. */
export function checker<Schema extends Type.TSchema>(schema: Schema, expected: string) {
  const validator = Compile(schema)
  return (value: unknown): Type.Static<Schema> => {
    if (isTooDeep(value, LIMITS.depth))
      throw new BrivaltoError('too_large', `Values are nested at most ${LIMITS.depth} deep.`)
    if (!validator.Check(value)) throw new BrivaltoError('invalid_request', expected)
    return value as Type.Static<Schema>
  }
}

function isTooDeep(value: unknown, allowed: number): boolean {
  if (typeof value !== 'object' || value === null) return false
  return allowed === 0 || Object.values(value).some((inner) => isTooDeep(inner, allowed - 1))
}
