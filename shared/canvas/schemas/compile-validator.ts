import { Ajv, type Options, type ValidateFunction } from 'ajv'
import type { Static, TSchema } from 'typebox'
import { schemaIssues, type SchemaValidator } from '../schema-validator.ts'

/** The service and the interface's build compile with the same options, so that their checkers agree. */
export const AJV_OPTIONS = { meta: false, validateSchema: false, code: { optimize: false } } satisfies Options

/** Above this only the first error is reported: listing the millions that 4 MiB can hold takes seconds. */
const MAX_VALUES_FOR_ALL_ERRORS = 120_000

/** Compiles at first use. Ajv counts string lengths in code points; TypeBox would count graphemes. */
export function compileValidator<Schema extends TSchema>(
  schema: Schema,
): SchemaValidator<Static<Schema>> & { schema: Schema } {
  let untilFirstError: ValidateFunction | undefined
  let withAllErrors: ValidateFunction | undefined
  const checker = () => (untilFirstError ??= new Ajv(AJV_OPTIONS).compile(schema))

  return {
    schema,
    check: (value): value is Static<Schema> => checker()(value),
    issues(value) {
      if (hasTooManyValues(value)) return schemaIssues(checker(), value)
      withAllErrors ??= compileWithAllErrors(schema)
      const issues = schemaIssues(withAllErrors, value)
      return issues.length > 0 ? issues : schemaIssues(checker(), value)
    },
  }
}

// With `allErrors`, Ajv compares the items of a list pairwise even when they are too many or malformed:
// quadratic time, and a stack overflow on deep nesting. Duplicates are left to the plain checker.
function compileWithAllErrors(schema: TSchema) {
  return new Ajv({ ...AJV_OPTIONS, allErrors: true, strictSchema: false })
    .removeKeyword('uniqueItems')
    .compile(schema)
}

function hasTooManyValues(root: unknown) {
  const values = [root]
  for (const value of values) {
    if (typeof value !== 'object' || value === null) continue
    for (const member of Object.values(value))
      if (values.push(member) > MAX_VALUES_FOR_ALL_ERRORS) return true
  }
  return false
}
