import { inspect } from 'node:util'
import { isRecord } from '#shared/core/record.ts'

/** The value if it is a JSON object. Models, tools and old files can hold any type anywhere. */
export function record(value: unknown): Record<string, unknown> | undefined {
  return isRecord(value) ? value : undefined
}

/** The value if it is a finite number, else 0. */
export function number(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0
}

/** The keys that have a value, in the order asked for; `undefined` when none has. */
export function compactRecord(
  values: Record<string, unknown>,
  keys: readonly string[],
): Record<string, unknown> | undefined {
  const present = keys.filter((key) => values[key] !== undefined && values[key] !== null)
  return present.length > 0 ? Object.fromEntries(present.map((key) => [key, values[key]])) : undefined
}

/** Any value as readable text. */
export function stringify(value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined || value === null) return ''
  try {
    return JSON.stringify(value, null, 2) ?? inspect(value)
  } catch {
    return inspect(value) // a circular value, or one with a bigint
  }
}
