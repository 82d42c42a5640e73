/*
 * Checks that a tool's input schema keeps to a small part of JSON Schema. `toolSchemaIssues` walks
 * the schema from its root: for each keyword it looks up what the value must be, tests that with
 * `kindIssue` and `valueIssue`, and goes down into a value only if it passed. References are
 * collected on the way and resolved against the whole schema after the walk. All problems are
 * gathered in one list, and an empty list means the schema is accepted.
 */
import { asRecord, isRecord, ownEntry } from '#shared/core/record.ts'
import { nestsTooDeeply, TOO_DEEP } from './nesting.ts'

/**
 * The root is at depth 0, so a schema 20 levels below it is still read and one at 21 is refused.
 */
const MAX_SCHEMA_DEPTH = 20
const SCHEMA_TYPES: unknown[] = ['object', 'array', 'string', 'number', 'integer', 'boolean', 'null']

/** The part of JSON Schema that tools may use, and what each keyword holds. */
export const TOOL_SCHEMA_KEYWORDS = {
  type: 'types',
  title: 'string',
  description: 'string',
  format: 'string',
  pattern: 'string',
  $ref: 'string',
  properties: 'schema object',
  $defs: 'schema object',
  required: 'strings',
  items: 'schema',
  additionalProperties: 'schema',
  not: 'schema',
  anyOf: 'schemas',
  oneOf: 'schemas',
  allOf: 'schemas',
  enum: 'list',
  examples: 'list',
  const: 'any',
  default: 'any',
  minimum: 'number',
  maximum: 'number',
  exclusiveMinimum: 'number',
  exclusiveMaximum: 'number',
  multipleOf: 'number',
  minLength: 'count',
  maxLength: 'count',
  minItems: 'count',
  maxItems: 'count',
  minProperties: 'count',
  maxProperties: 'count',
  uniqueItems: 'boolean',
} as const
type Holding = (typeof TOOL_SCHEMA_KEYWORDS)[keyof typeof TOOL_SCHEMA_KEYWORDS]

/** Each issue is a JSON Pointer into the schema, a blank and a message. */
export function toolSchemaIssues(schema: unknown): string[] {
  const issues: string[] = []
  const references: [pointer: string, reference: string][] = []
  visit(schema, '', 0)
  // Resolving needs only the finished schema and follows no reference further, so a schema that
  // refers to itself can't cause a loop.
  for (const [pointer, reference] of references) {
    if (!resolves(schema, reference)) issues.push(`${pointer} points at nothing in the schema`)
  }
  // The root type is looked at only when nothing else is wrong. It must be the plain string:
  // `["object"]` names a valid type but is refused here.
  return issues.length === 0 && asRecord(schema).type !== 'object' ? ['/type must be object'] : issues

  function visit(node: unknown, nodePointer: string, depth: number) {
    if (depth > MAX_SCHEMA_DEPTH) return void issues.push(`${nodePointer} ${TOO_DEEP}`)
    // True and false are whole schemas in JSON Schema, as in `additionalProperties: false`.
    if (typeof node === 'boolean') return
    if (!isRecord(node)) return void issues.push(`${nodePointer} must be a schema object`)
    for (const [keyword, value] of Object.entries(node)) {
      const pointer = `${nodePointer}/${keyword}`
      // `ownEntry` keeps a keyword such as "constructor" from finding something inherited.
      const holds = ownEntry(TOOL_SCHEMA_KEYWORDS, keyword)
      // `valueIssue` runs only after `kindIssue` found nothing, which is what makes its casts
      // correct.
      const issue = holds
        ? (kindIssue(holds, value) ?? valueIssue(keyword, value))
        : 'is not a supported keyword'
      // A value with an issue is not entered, so the branches below can rely on its kind.
      if (issue) issues.push(`${pointer} ${issue}`)
      else if (keyword === '$ref') references.push([pointer, value as string])
      else if (holds === 'schema') visit(value, pointer, depth + 1)
      else if (holds === 'schemas' || holds === 'schema object') {
        // Entries work for lists and objects alike: the second schema of `anyOf` gets the pointer
        // `/anyOf/1`.
        for (const [name, member] of Object.entries(value as object))
          visit(member, `${pointer}/${name}`, depth + 1)
      }
    }
  }
}

function kindIssue(holds: Holding, value: unknown): string | undefined {
  const unless = (fits: boolean, issue: string) => (fits ? undefined : issue)
  switch (holds) {
    case 'schema':
      // `visit` checks a single schema itself when it goes into it.
      return undefined
    case 'schemas':
      return unless(Array.isArray(value) && value.length > 0, 'must be a non-empty array of schemas')
    case 'schema object':
      return unless(isRecord(value), 'must be an object of schemas')
    case 'strings':
      return unless(
        Array.isArray(value) && value.every((item) => typeof item === 'string'),
        'must be an array of strings',
      )
    case 'list':
      return unless(Array.isArray(value), 'must be an array') ?? kindIssue('any', value)
    case 'any':
      return unless(!nestsTooDeeply(value), TOO_DEEP)
    case 'types': {
      // One name and a list of names become the same thing: `"string"` turns into `["string"]`. An
      // empty list is refused by the length test.
      const names = [value].flat()
      return unless(
        names.length > 0 && names.every((name) => SCHEMA_TYPES.includes(name)),
        'must name JSON types',
      )
    }
    case 'number':
      // 1e999 parses as Infinity, which the index would store as null.
      return unless(Number.isFinite(value), 'must be a number')
    case 'count':
      // The number test comes first, so `"3"` must be a number, while 2.5 and -1 must be
      // non-negative integers.
      return (
        kindIssue('number', value) ??
        unless(Number.isInteger(value) && Number(value) >= 0, 'must be a non-negative integer')
      )
    case 'string':
    case 'boolean':
      // The kind's name doubles as the result of `typeof`, so both cases share this line.
      return unless(typeof value === holds, `must be a ${holds}`)
  }
}

/** For a value that is of its keyword's kind. */
function valueIssue(keyword: string, value: unknown) {
  if (keyword === 'multipleOf' && (value as number) <= 0) return 'must be greater than 0'
  if (keyword === '$ref' && !(value as string).startsWith('#')) return 'may only point inside the schema'
  return keyword === 'pattern' && !isPattern(value as string) ? 'is not a valid pattern' : undefined
}

function isPattern(source: string) {
  try {
    // Built only to see whether it throws. The `u` flag makes the syntax stricter, so needless
    // escapes such as `\-` outside a class are refused.
    new RegExp(source, 'u')
    return true
  } catch {
    return false
  }
}

function resolves(schema: unknown, reference: string) {
  if (reference === '#') return true
  // After the hash only a pointer is understood; a named anchor such as `#item` doesn't resolve.
  if (!reference.startsWith('#/')) return false
  let node = schema
  // Goes down one name at a time: `#/$defs/size` looks up `$defs` in the root and then `size` in
  // what it found.
  for (const part of reference.slice(2).split('/')) {
    const name = decodePointerPart(part)
    if (name === undefined || typeof node !== 'object' || node === null) return false
    // Enumerable, because a list's "length" is an own property too.
    if (!Object.prototype.propertyIsEnumerable.call(node, name)) return false
    node = Reflect.get(node, name)
  }
  return true
}

function decodePointerPart(part: string) {
  try {
    // The order matters: `~0` comes last, so `~01` becomes `~1`. The other way round it would end
    // up as a slash.
    return decodeURIComponent(part).replaceAll('~1', '/').replaceAll('~0', '~')
  } catch {
    return undefined // a malformed percent escape
  }
}
