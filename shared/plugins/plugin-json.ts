import { errorMessage } from '#shared/core/error-message.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'

/** As UTF-8. Also the limit of all the settings that one media generation pins. */
export const PLUGIN_JSON_MAX_BYTES = 256 * 1024

/** The value of a "json" setting. Throws a sentence to show beside the field. */
export function parsePluginJson(text: string): Record<string, unknown> {
  if (new TextEncoder().encode(text).length > PLUGIN_JSON_MAX_BYTES) {
    throw new Error(`JSON must be at most ${PLUGIN_JSON_MAX_BYTES / 1024} KiB`)
  }
  const value = parseJson(text)
  if (value === undefined) throw new Error('Enter a valid JSON object')
  if (!isRecord(value)) throw new Error('Enter a JSON object, not an array or a scalar')
  return value
}

/** The sentence with which `parsePluginJson` refuses a text; `undefined` when it accepts it. */
export function pluginJsonProblem(text: string): string | undefined {
  try {
    parsePluginJson(text)
    return undefined
  } catch (error) {
    return errorMessage(error)
  }
}
