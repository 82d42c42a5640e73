// No imports: a release check loads this file from another branch.

/** The major versions of the page components that are served. */
export const PLUGIN_UI_MAJORS: readonly string[] = ['1']
/** The majors that may still change between releases. */
export const PLUGIN_UI_PREVIEW_MAJORS: ReadonlySet<string> = new Set()

/** Dates as "YYYY-MM-DD": when a stable major was replaced, and until when it is still served. */
type Retiring = ReadonlyMap<string, { since: string; until: string }>

export const PLUGIN_UI_RETIRING: Retiring = new Map()
export const PLUGIN_UI_SUPPORT_MONTHS = 12

/** The first day on which a major that was replaced on `since` may stop being served. */
export function pluginUiSupportEnd(since: string): Date {
  const end = startOf(since)
  end.setUTCMonth(end.getUTCMonth() + PLUGIN_UI_SUPPORT_MONTHS)
  return end
}

export function pluginUiSupportIssues(retiring: Retiring): string[] {
  // An invalid date fails every comparison.
  return [...retiring]
    .filter(([, { since, until }]) => !(startOf(until) >= pluginUiSupportEnd(since)))
    .map(
      ([major, { since, until }]) =>
        `Components ${major} must be served for ${PLUGIN_UI_SUPPORT_MONTHS} months after ${since}, not until ${until}`,
    )
}

function startOf(day: string) {
  return new Date(`${day}T00:00:00Z`)
}
