import { createContext, Script } from 'node:vm'
import { Errors } from 'typebox/schema'
import { ownEntry } from '#shared/core/record.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'

/** The longest that a hostile schema can block the event loop. */
const CHECK_TIMEOUT = 500

type Schema = Record<string, unknown>

/** 400 for input, which the caller can fix; 502 for a result, which is the plugin's fault. */
export class PluginToolSchemaError extends Error {
  readonly statusCode: 400 | 502

  constructor(statusCode: 400 | 502, message: string) {
    super(message)
    this.statusCode = statusCode
  }
}

/** A copy, since the agent framework annotates the schemas that it is given. */
export function toolSchema({ toolSchemas }: PluginIndexEntry, path: string): Schema {
  const schema = ownEntry(toolSchemas, path)
  if (!schema) throw new Error(`${path} was not indexed`)
  return structuredClone(schema)
}

export function checkInput(id: string, schema: Schema, input: unknown) {
  const problems = schemaProblems(id, schema, input)
  if (problems)
    throw new PluginToolSchemaError(
      400,
      `${id} was given input that doesn't match its input schema: ${problems}`,
    )
}

export function checkResult(id: string, schema: Schema, result: unknown) {
  const problems = schemaProblems(id, schema, result)
  if (problems)
    throw new PluginToolSchemaError(
      502,
      `${id} returned a result that doesn't match its output schema: ${problems}`,
    )
}

/** The first three problems; empty when the value fits. Throws when the check itself doesn't end. */
export function schemaProblems(id: string, schema: Schema, value: unknown): string {
  const check = () => Errors(schema, value)[1]
  try {
    const errors = mayNotEnd(schema) ? withinTimeout(check) : check()
    const first = errors.slice(0, 3).map(({ instancePath, message }) => `${instancePath || '/'} ${message}`)
    return first.join('; ')
  } catch (error) {
    const isEndless =
      error instanceof RangeError || (error as NodeJS.ErrnoException).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT'
    if (!isEndless) throw error
    throw new PluginToolSchemaError(502, `${id} has a schema that takes too long to check against this value`)
  }
}

/** A pattern can backtrack for years, and references can form a cycle. */
function mayNotEnd(schema: Schema) {
  return /"(?:pattern|\$ref)":/.test(JSON.stringify(schema))
}

let runner: { script: Script; context: { work?: () => unknown } } | undefined

/** `vm` is used only for its timeout, the one way to interrupt synchronous code. */
function withinTimeout<T>(work: () => T): T {
  const { script, context } = (runner ??= { script: new Script('work()'), context: createContext({}) })
  context.work = work
  try {
    return script.runInContext(context, { timeout: CHECK_TIMEOUT })
  } finally {
    context.work = undefined
  }
}
