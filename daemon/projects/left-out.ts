import { shortened } from '#shared/core/text-start.ts'

/** An answer's header carries the names too. */
const MAX_LENGTH = 300

/** Names for the person what a copy of a project lacks, since this account may not read it; `undefined` for a whole copy. */
export function leftOutNames(paths: readonly string[]): string | undefined {
  return shortened(paths.join(', '), MAX_LENGTH) || undefined
}
