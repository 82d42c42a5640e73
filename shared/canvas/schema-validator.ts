import type { ErrorObject, ValidateFunction } from 'ajv'

/** More than any report shows; a large file can have millions. */
const MAX_ERRORS = 100

export interface SchemaIssue {
  /** A JSON Pointer; "/" for the value itself. */
  pointer: string
  message: string
}

export interface SchemaValidator<T> {
  check(value: unknown): value is T
  /** Why `check` said no. The interface's checkers stop at the first failure. */
  issues(value: unknown): SchemaIssue[]
}

/**
 * Wraps a checker that the interface's build generated.
 * @public
 */
export function generatedValidator<T>(validate: ValidateFunction<T>): SchemaValidator<T> {
  return { check: (value) => validate(value), issues: (value) => schemaIssues(validate, value) }
}

/** Leaves out the summary of a failed `else` branch when there are errors that name the fields. */
export function schemaIssues(validate: ValidateFunction, value: unknown): SchemaIssue[] {
  if (validate(value)) return []
  const errors = validate.errors!.slice(0, MAX_ERRORS)
  validate.errors = null // Ajv would hold the whole list until the next call
  const specific = errors.filter(({ keyword }) => keyword !== 'if')
  return (specific.length > 0 ? specific : errors).map((error) => ({
    pointer: error.instancePath || '/',
    message: `${error.message}${detail(error)}`,
  }))
}

/** Ajv's messages don't name the offending key or the allowed values, and an agent needs them to fix a file. */
function detail({ keyword, params }: ErrorObject) {
  if (keyword === 'additionalProperties') return ` (${params.additionalProperty.slice(0, 120)})`
  if (keyword === 'propertyNames') return ` (${params.propertyName.slice(0, 120)})`
  if (keyword === 'enum') return ` (${params.allowedValues.join(', ')})`
  if (keyword === 'const') return ` (${params.allowedValue})`
  return ''
}
