/*
 * Builds a starting input from a JSON schema by giving each required property its default or an
 * empty value of its type.
 */
import { asRecord, ownEntry } from '#shared/core/record.ts'

const EMPTY_VALUES = { string: '', number: 0, integer: 0, boolean: false, array: [], object: {} }

/** What a run's input begins with: the required properties of its JSON schema. */
export function defaultRunInput(schema: Record<string, unknown> = {}): Record<string, unknown> {
  const { type, required } = schema
  if (type !== 'object' || !schema.properties || !Array.isArray(required)) return {}
  const properties = asRecord(schema.properties)
  return Object.fromEntries(
    required.map((name) => {
      const property = asRecord(ownEntry(properties, String(name)))
      // A null default counts as absent: an integer with default null starts as 0. A missing type
      // is treated as string.
      return [name, property.default ?? emptyValue(property.type)]
    }),
  )
}

function emptyValue(type: unknown = 'string') {
  return ownEntry<unknown>(EMPTY_VALUES, String(type)) ?? null
}
