import type { TSchema } from 'typebox'
import type { TLocalizedValidationError } from 'typebox/error'
import { Errors } from 'typebox/schema'
import { Settings } from 'typebox/system'
import type { ManifestIssue } from './index.ts'
import { nestsTooDeeply, TOO_DEEP } from './nesting.ts'

/** TypeBox stops at 8 by default. An author wants all of them, and only a hostile file has more than this. */
const MAX_ERRORS = 1000

/** Every place where a value breaks a schema. Never throws. */
export function checkSchema(schema: TSchema, value: unknown): ManifestIssue[] {
  if (nestsTooDeeply(value)) return [{ path: '', message: TOO_DEEP }]
  const { maxErrors } = Settings.Get()
  Settings.Set({ maxErrors: MAX_ERRORS })
  try {
    const [, errors] = Errors(schema, value)
    // A key that a closed object refuses is reported twice, the second time against the schema `false`.
    const named = errors.filter(({ keyword }) => keyword !== 'boolean')
    return (named.length > 0 ? named : errors).map((error) => ({
      path: error.instancePath,
      message: error.message + detail(error),
    }))
  } catch (error) {
    // A pattern run over megabytes of text overflows the regular expression engine's stack.
    if (error instanceof RangeError) return [{ path: '', message: 'holds a value that is too long' }]
    throw error
  } finally {
    Settings.Set({ maxErrors })
  }
}

/** What TypeBox's messages leave out, and an author needs to fix the file. */
function detail({ keyword, params }: TLocalizedValidationError) {
  if (keyword === 'additionalProperties') return ` (${params.additionalProperties.join(', ').slice(0, 200)})`
  if (keyword === 'enum') return ` (${params.allowedValues.join(', ')})`
  return keyword === 'const' ? ` (${JSON.stringify(params.allowedValue)})` : ''
}
