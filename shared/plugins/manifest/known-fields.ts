import { isRecord, ownEntry } from '#shared/core/record.ts'
import type { ManifestIssue } from './index.ts'

export const IGNORED = "isn't known to this version of Brivalto, so it's ignored"

/** The lists whose values a newer version may extend. */
const OPEN_LISTS = ['/categories', '/contributes/hooks']

/** The keywords of JSON Schema that the walk follows. */
interface Schema {
  type?: string
  anyOf?: Schema[]
  enum?: unknown[]
  items?: Schema
  properties?: Record<string, Schema>
  patternProperties?: Record<string, Schema>
  required?: string[]
  additionalProperties?: boolean
}

/** A copy without what the schema doesn't know, so that a manifest for a newer API loads where it can. */
export function keepKnownFields(root: object, manifest: unknown): { known: unknown; notes: ManifestIssue[] } {
  const notes: ManifestIssue[] = []
  return { known: clean(root, manifest, ''), notes }

  function clean(schema: Schema, value: unknown, path: string): unknown {
    if (Array.isArray(value)) return schema.items ? cleanList(schema.items, value, path) : value
    if (!isRecord(value)) return value
    const forms = schema.anyOf?.filter((form) => couldBe(form, value)) ?? [schema]
    return forms.length === 1 && forms[0]!.type === 'object' ? cleanObject(forms[0]!, value, path) : value
  }

  function cleanList(items: Schema, list: unknown[], path: string) {
    if (!OPEN_LISTS.includes(path)) return list.map((item, index) => clean(items, item, `${path}/${index}`))
    return list.filter((item, index) => {
      if (typeof item !== 'string' || items.enum?.includes(item)) return true
      notes.push({ path: `${path}/${index}`, message: `"${item}" ${IGNORED}` })
      return false
    })
  }

  function cleanObject(schema: Schema, object: Record<string, unknown>, objectPath: string) {
    const kept: [string, unknown][] = []
    for (const [key, value] of Object.entries(object)) {
      const path = `${objectPath}/${key.replaceAll('~', '~0').replaceAll('/', '~1')}`
      const definition = definitionOf(schema, key)
      if (!definition && schema.additionalProperties === false && !schema.patternProperties) {
        notes.push({ path, message: IGNORED })
        continue
      }
      const cleaned = definition ? clean(definition, value, path) : value
      const lostEveryItem = isEmptyList(cleaned) && !isEmptyList(value)
      if (!lostEveryItem) kept.push([key, cleaned])
    }
    return Object.fromEntries(kept) // unlike an assignment, this makes "__proto__" an ordinary field
  }
}

function couldBe({ type, required = [] }: Schema, value: object) {
  return type === 'object' && required.every((key) => Object.hasOwn(value, key))
}

function definitionOf({ properties, patternProperties = {} }: Schema, key: string) {
  return (
    ownEntry(properties, key) ??
    Object.entries(patternProperties).find(([pattern]) => new RegExp(pattern, 'u').test(key))?.[1]
  )
}

function isEmptyList(value: unknown) {
  return Array.isArray(value) && value.length === 0
}
