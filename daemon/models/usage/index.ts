/*
 * Turns the session files into usage rows by day, project, provider and model, and serves them
 * over HTTP. A collection goes through each project's folder and its archived one, reads each file
 * with the state known from the last collection, and merges the records by key across all files
 * before it sums them. Between calls an index keeps only those states and the collection in
 * progress; the totals are built anew each time.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { addTotals, emptyTotals, type UsageRow, type UsageStats } from '#shared/models/usage-stats.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import { readSessionFile, type FileState } from './session-file.ts'
import { closedTurn, type UsageRecord } from './session-lines.ts'

const FILES_PER_BATCH = 4

/** Token usage and agent time, derived from the session files so that no counter can drift. Each file is read once. */
export class UsageIndex<Project extends { id: string; name: string }> {
  #projects: () => readonly Project[]
  #sessionDirectory: (project: Project) => string
  #files = new Map<string, FileState>()
  #collecting: Promise<UsageStats> | undefined

  constructor(projects: () => readonly Project[], sessionDirectory: (project: Project) => string) {
    this.#projects = projects
    this.#sessionDirectory = sessionDirectory
  }

  /**
   * Calls that come during a collection share its promise. It is cleared on failure too, so the
   * next call tries again.
   */
  stats(): Promise<UsageStats> {
    this.#collecting ??= this.#collect().finally(() => (this.#collecting = undefined))
    return this.#collecting
  }

  async #collect(): Promise<UsageStats> {
    const projects = this.#projects()
    // Starts empty and replaces the old map only at the end: a file that is gone drops out, and a
    // collection that fails leaves the previous states in place.
    const files = new Map<string, FileState>()
    const kept = new Map<string, { record: UsageRecord; projectId: string }>()
    for (const project of projects) {
      const folder = this.#sessionDirectory(project)
      const paths = [...(await sessionFiles(folder)), ...(await sessionFiles(join(folder, 'archived')))]
      for (let index = 0; index < paths.length; index += FILES_PER_BATCH) {
        const batch = paths.slice(index, index + FILES_PER_BATCH)
        const states = await Promise.all(batch.map((path) => readSessionFile(path, this.#files.get(path))))
        for (const [place, state] of states.entries()) {
          // The file vanished after it was listed. The states aren't filtered beforehand, since
          // `place` must still match the batch.
          if (!state) continue
          files.set(batch[place]!, state)
          // A running turn counts with its time so far.
          const running = closedTurn(state.openTurn)
          for (const record of running ? [...state.records, running] : state.records) {
            // The winning copy brings its project along: a turn of 4 minutes in one project and 6
            // in another counts for the second.
            if (!isKnown(kept.get(record.key)?.record, record))
              kept.set(record.key, { record, projectId: project.id })
          }
        }
      }
    }
    this.#files = files
    return { rows: dailyRows(kept.values()), projects: projects.map(({ id, name }) => ({ id, name })) }
  }
}

/** GET /usage: the figures with the names that providers have now. */
export function registerUsageRoutes(
  server: HttpServer,
  index: { stats(): Promise<UsageStats> },
  providerSummaries: () => Promise<ProviderSummary[]>,
) {
  route(server, 'GET /usage', async () => {
    // Usage without provider names is better than no usage.
    const [stats, providers] = await Promise.all([index.stats(), providerSummaries().catch(() => [])])
    return { ...stats, providers: providers.map(({ id, name }) => ({ id, name })) }
  })
}

async function sessionFiles(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(ifMissing([]))
  return names.filter((name) => name.endsWith('.jsonl')).map((name) => join(folder, name))
}

/** A turn that went on in one copy of a conversation counts with its longest time. */
function isKnown(known: UsageRecord | undefined, record: UsageRecord): boolean {
  // With equal times the copy met first stays, and so does its project.
  if (known?.kind === 'turn' && record.kind === 'turn') return known.durationMs >= record.durationMs
  return known !== undefined
}

function dailyRows(kept: Iterable<{ record: UsageRecord; projectId: string }>): UsageRow[] {
  const rows = new Map<string, UsageRow>()
  for (const { record, projectId } of kept) {
    const { date, provider, model } = record
    const key = JSON.stringify([date, projectId, provider, model])
    const row = rows.get(key) ?? { date, projectId, provider, model, ...emptyTotals() }
    // One turn or one set of token counts; zeros fill the fields that the other kind would bring.
    const used = record.kind === 'turn' ? { turns: 1, durationMs: record.durationMs } : record
    rows.set(key, addTotals(row, { ...emptyTotals(), ...used }))
  }
  // Rows of the same date keep the order in which they were first met, as the sort is stable.
  return [...rows.values()].toSorted((one, other) =>
    one.date < other.date ? -1 : one.date > other.date ? 1 : 0,
  )
}
