import type { KnownErrorCode } from '#shared/core/known-errors.ts'
import { ApiError, errorText } from '../../client/api-error.ts'

/** Failures whose cause lies in the game's own files. */
const IN_THE_GAME: KnownErrorCode[] = [
  'build_failed',
  'build_file_invalid',
  'build_needs_package',
  'build_root_address',
  'build_script_missing',
  'build_timed_out',
  'build_without_page',
  'build_without_rooms',
  'install_failed',
  'rooms_differ',
  'rooms_invalid',
]

export const PATH_ROUTES_PROMPT =
  "Shared games lie in a folder, where the path of the address fits none of this game's routes, so its page stays empty. Please keep the routes in the address's hash, as React's HashRouter and Vue's createWebHashHistory do, and check that the game still works."

/** Asks the agent to mend what keeps the game from being built. `undefined` for a failure that it can't mend. */
export function buildFixPrompt(failure: unknown): string | undefined {
  if (!(failure instanceof ApiError) || !IN_THE_GAME.some((code) => code === failure.code)) return undefined
  return [
    "This game's web build fails. Please find out why and fix it, then build it once to check.",
    errorText(failure),
  ].join('\n\n')
}
