import type { ChangelogRelease } from '#shared/desktop/changelog.ts'

const CHANGELOG_VISIBLE_COUNT = 6

/** Only a release that ships with this build has a date. */
export type ChangelogEntry = Omit<ChangelogRelease, 'date'> & { date?: string }

export interface ChangelogSource {
  /** Newest first. */
  releases: readonly ChangelogRelease[]
  currentVersion: string
  /** A newer release that the updater found, with the notes of its feed. */
  availableRelease?: { version: string; notes: string }
}

/** The entries to show, the version that is open at first, and whether there are more. */
export function changelogEntries({ releases, currentVersion, availableRelease }: ChangelogSource) {
  let entries: readonly ChangelogEntry[] = releases
  if (!entries.some(({ version }) => version === currentVersion))
    entries = [{ version: currentVersion, notes: '' }, ...entries]

  const openVersion = availableRelease?.version ?? currentVersion
  if (availableRelease && openVersion !== currentVersion) {
    const shipped = entries.find(({ version }) => version === openVersion)
    const notes = availableRelease.notes || (shipped?.notes ?? '')
    entries = [{ ...shipped, version: openVersion, notes }, ...entries.filter((entry) => entry !== shipped)]
  }

  const shown = entries.filter(({ version }, at) => at < CHANGELOG_VISIBLE_COUNT || version === openVersion)
  return { shown, openVersion, hasMore: entries.length > shown.length }
}
