import type { Static, TSchema } from 'typebox'
import { Compile } from 'typebox/compile'

export type JsonCheck<T> = (
  value: unknown,
) => { value: T; problem?: undefined } | { value?: undefined; problem: string }

/** A compiled check of outside data: the value as its schema's type, or one readable reason why it isn't. */
export function jsonCheck<Schema extends TSchema>(schema: Schema): JsonCheck<Static<Schema>> {
  let validator: ReturnType<typeof Compile> | undefined
  return (value) => {
    validator ??= Compile(schema) // compiled on first use: start-up pays only for what it reads
    if (validator.Check(value)) return { value: value as Static<Schema> }
    const [error] = validator.Errors(value)
    const place = error?.instancePath.slice(1).replaceAll('/', '.')
    return { problem: `${place ? `${place} ` : ''}${error?.message ?? 'is not valid'}` }
  }
}
