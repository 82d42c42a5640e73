import { versionAtLeast } from '../definitions.ts'
import type { CodexAppServer } from './app-server.ts'

const SCRIPT_WAIT_MS = 3_600_000
/** Older versions refuse a thread with a setting that they don't know. */
const SCRIPT_WAIT_SINCE = '0.150.0'

/**
 * Codex's newer models call tools from a script, even where that feature is off. When a script has run for this long,
 * Codex asks the model, with the whole conversation, whether to wait on. By default it does so while a question waits for
 * the person or a film is made.
 */
export function scriptMode({ version }: CodexAppServer, { isSealed }: { isSealed: boolean }) {
  if (!versionAtLeast(version, SCRIPT_WAIT_SINCE)) return isSealed ? { 'features.code_mode': false } : {}
  return {
    'features.code_mode.default_exec_yield_time_ms': SCRIPT_WAIT_MS,
    ...(isSealed && { 'features.code_mode.enabled': false }),
  }
}
