import { Ajv, type Options, type ValidateFunction } from 'ajv'
import type { Static, TSchema } from 'typebox'
import { schemaIssues, type SchemaValidator } from '../schema-validator.ts'

/** The service and the interface's build compile with the same options, so that their checkers agree. */
export const AJV_OPTIONS = { meta: false, validateSchema: false, code: { optimize: false } } satisfies Options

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
