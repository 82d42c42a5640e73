const MAX_NAMES = 5

/** Names for the person what a copy of a project lacks, since this account may not read it; `undefined` for a whole copy. */
export function leftOutNames(paths: readonly string[]): string | undefined {
  if (paths.length === 0) return undefined
  return [...paths.slice(0, MAX_NAMES), ...(paths.length > MAX_NAMES ? ['…'] : [])].join(', ')
}
