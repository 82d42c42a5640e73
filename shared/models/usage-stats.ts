/**
 * Turns rows of daily usage into totals, ranked groups, streaks and heatmap weeks. Dates are local
 * "YYYY-MM-DD" strings, so comparing them as text compares them in time. A summary first filters
 * the rows to its range, then adds them to fresh totals, which leaves the rows themselves
 * unchanged; its streaks read the dates of all rows instead. The caller passes today in, so
 * nothing here reads the clock.
 */
export interface UsageTotals {
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
  turns: number
  /** The agent's working time. */
  durationMs: number
}

/** What was used on one local day, in one project, with one model. */
export interface UsageRow extends UsageTotals {
  date: string
  projectId: string
  provider: string
  model: string
}

export interface UsageStats {
  /** Ascending by date. */
  rows: UsageRow[]
  projects: { id: string; name: string }[]
  providers?: { id: string; name: string }[]
}

export type UsageRange = '7d' | '30d' | 'all'

export interface UsageGroup extends UsageTotals {
  /**
   * "provider/model" for a model, the project's id for a project.
   */
  key: string
  label: string
}

export interface ModelUsageGroup extends UsageGroup {
  provider: string
  /**
   * Absent for a custom provider that no longer has a name.
   */
  providerName?: string
}

export interface UsageSummary {
  totals: UsageTotals
  models: ModelUsageGroup[]
  projects: UsageGroup[]
  /**
   * Counts days within the range, while both streaks ignore its start.
   */
  activeDays: number
  currentStreak: number
  longestStreak: number
}

export interface HeatmapCell {
  date: string
  tokens: number
  /** 0 to 4; the busiest day shown has 4. */
  level: number
  future: boolean
}

/**
 * "all" has no entry, which gives it no first day.
 */
const RANGE_DAYS: Partial<Record<UsageRange, number>> = { '7d': 7, '30d': 30 }
/**
 * Names for providers that the stats themselves don't name.
 */
const RUNTIME_NAMES: Record<string, string> = {
  'claude-code-cli': 'Claude Code',
  'codex-cli': 'Codex',
  'opencode-cli': 'OpenCode',
}

export function emptyTotals(): UsageTotals {
  return { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, turns: 0, durationMs: 0 }
}

/** Mutates the target, so that summing many rows allocates nothing. */
export function addTotals<Target extends UsageTotals>(target: Target, value: UsageTotals): Target {
  target.input += value.input
  target.output += value.output
  target.cacheRead += value.cacheRead
  target.cacheWrite += value.cacheWrite
  target.turns += value.turns
  target.durationMs += value.durationMs
  return target
}

/**
 * Turns and working time are not tokens and stay out of the sum.
 */
export function totalTokens({ input, output, cacheRead, cacheWrite }: UsageTotals): number {
  return input + output + cacheRead + cacheWrite
}

/** How much of what was sent came from the provider's cache. */
export function cacheHitPercent({ input, cacheRead, cacheWrite }: UsageTotals): number | undefined {
  const sent = input + cacheRead + cacheWrite
  // `undefined` tells "nothing was sent" from a true 0 percent. With 50 input and 150 cached
  // tokens, 150 of 200 gives 75.
  return sent === 0 ? undefined : Math.round((cacheRead / sent) * 100)
}

/**
 * Uses the local calendar day, not the UTC one. The padding keeps the order of the text equal to
 * the order of the days.
 */
export function localDate(time: number): string {
  const date = new Date(time)
  const month = String(date.getMonth() + 1).padStart(2, '0')
  return `${date.getFullYear()}-${month}-${String(date.getDate()).padStart(2, '0')}`
}

export function shiftDate(date: string, days: number): string {
  const shifted = noon(date)
  // `setDate` carries over month ends: 1 March less one day is day 0, the last of February.
  shifted.setDate(shifted.getDate() + days)
  return localDate(shifted.getTime())
}

/** Noon stays on the same day across daylight saving changes. */
function noon(date: string): Date {
  // A date and time without an offset is read as local time, which `localDate` relies on.
  return new Date(`${date}T12:00:00`)
}

export function rangeStart(range: UsageRange, today: string): string | undefined {
  const days = RANGE_DAYS[range]
  // Today is one of the days: "7d" on 2026-03-11 goes back 6 days, to 2026-03-05.
  return days === undefined ? undefined : shiftDate(today, 1 - days)
}

/**
 * Adds up all projects and models of a day, in the form that `usageHeatmap` takes.
 */
export function dailyTokens({ rows }: UsageStats): Map<string, number> {
  const days = new Map<string, number>()
  for (const row of rows) days.set(row.date, (days.get(row.date) ?? 0) + totalTokens(row))
  return days
}

export function summarizeUsage(stats: UsageStats, range: UsageRange, today: string): UsageSummary {
  const start = rangeStart(range, today)
  // Rows dated after today are dropped even for "all".
  const rows = stats.rows.filter(({ date }) => date <= today && (!start || date >= start))
  const models = new Map<string, ModelUsageGroup>()
  const projects = new Map<string, UsageGroup>()
  const totals = emptyTotals()
  for (const row of rows) {
    addTotals(totals, row)
    // The provider is part of the key, so a model name that two providers share gives two groups.
    const modelKey = `${row.provider}/${row.model}`
    const providerName = nameOfProvider(stats, row.provider)
    const model = models.get(modelKey) ?? {
      key: modelKey,
      label: row.model,
      provider: row.provider,
      ...(providerName && { providerName }),
      ...emptyTotals(),
    }
    // `addTotals` returns its target, so this stores a new group or puts the same one back.
    models.set(modelKey, addTotals(model, row))
    const project = projects.get(row.projectId) ?? {
      key: row.projectId,
      label: stats.projects.find(({ id }) => id === row.projectId)?.name ?? row.projectId,
      ...emptyTotals(),
    }
    projects.set(row.projectId, addTotals(project, row))
  }
  return {
    totals,
    models: mostUsedFirst(models),
    projects: mostUsedFirst(projects),
    activeDays: new Set(rows.map(({ date }) => date)).size,
    ...streaks(new Set(stats.rows.map(({ date }) => date)), today),
  }
}

/**
 * Tries the names in the stats, then the known runtimes, then the id itself.
 */
function nameOfProvider({ providers }: UsageStats, id: string): string | undefined {
  const name = providers?.find((provider) => provider.id === id)?.name ?? RUNTIME_NAMES[id]
  // The id of a custom provider that was removed says nothing to the person.
  return name ?? (id.startsWith('custom-') ? undefined : id)
}

/**
 * A group without tokens is dropped even if it has turns. Equal groups keep the order in which
 * their first rows came.
 */
function mostUsedFirst<Group extends UsageGroup>(groups: Map<string, Group>): Group[] {
  return [...groups.values()]
    .filter((group) => totalTokens(group) > 0)
    .toSorted((one, other) => totalTokens(other) - totalTokens(one))
}

/** Runs of consecutive days with use. Today isn't over, so a run that ended yesterday still counts as current. */
export function streaks(days: ReadonlySet<string>, today: string) {
  let longestStreak = 0
  for (const day of days) {
    // Measures a run only from its first day, so that no run is walked again from each of its
    // later days.
    if (!days.has(shiftDate(day, -1))) longestStreak = Math.max(longestStreak, streakFrom(days, day, 1))
  }
  const last = days.has(today) ? today : shiftDate(today, -1)
  return { currentStreak: streakFrom(days, last, -1), longestStreak }
}

/**
 * Gives 0 when `first` itself has no use.
 */
function streakFrom(days: ReadonlySet<string>, first: string, step: 1 | -1): number {
  let length = 0
  for (let day = first; days.has(day); day = shiftDate(day, step)) length++
  return length
}

/** Weeks from Sunday to Saturday, the last one with today in it. */
export function usageHeatmap(
  tokens: ReadonlyMap<string, number>,
  today: string,
  weeks = 53,
): HeatmapCell[][] {
  // Goes back to the Sunday of this week, then by the other weeks: on a Wednesday, 52 * 7 + 3 =
  // 367 days.
  const first = shiftDate(today, -((weeks - 1) * 7 + noon(today).getDay()))
  const days = Array.from({ length: weeks * 7 }, (_, index) => shiftDate(first, index))
  // Only days on display with use are ranked, so older use doesn't affect the levels.
  const busy = days
    .filter((date) => date <= today)
    .map((date) => tokens.get(date) ?? 0)
    .filter((count) => count > 0)
    .toSorted((one, other) => one - other)
  const cells = days.map((date): HeatmapCell => {
    const future = date > today
    const count = future ? 0 : (tokens.get(date) ?? 0)
    return { date, tokens: count, level: heatLevel(count, busy), future }
  })
  return Array.from({ length: weeks }, (_, week) => cells.slice(week * 7, week * 7 + 7))
}

/** By rank, so that one huge day doesn't flatten the others. */
function heatLevel(count: number, busy: number[]): number {
  if (count === 0) return 0
  // A lone busy day gets the top level; the division below would otherwise be by zero.
  if (busy.length < 2) return 4
  // The last match gives equal counts the same, highest rank.
  const rank = busy.findLastIndex((each) => each <= count)
  // With five different counts, the middle one has rank 2 and level 1 + 2 = 3. The busiest would
  // reach 5, hence the cap.
  return Math.min(4, 1 + Math.floor((rank / (busy.length - 1)) * 4))
}
