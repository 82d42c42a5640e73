import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { parentOf, parents } from '../../core/files/slash-path.ts'
import type { FileChange } from '../checkpoint-store/compare.ts'
import type { Author, Period, Run, Write } from './run.ts'

/** Others may change something between a call and its mark. In less time than this, that is taken for the agent's. */
const SHORT_PAUSE = 100
/** How far a file's time may differ from the clock. */
const FILE_TIME_ERROR = 20

/** Who had time to change files, when the agent worked in these periods. */
export function whoseTime(worked: Period[], since: number, until: number): Author | 'both' {
  if (worked.length === 0) return 'other'
  let end = since
  for (const { from, to } of worked.toSorted((a, b) => a.from - b.from)) {
    if (from - end > SHORT_PAUSE) return 'both'
    end = Math.max(end, to)
  }
  return until - end > SHORT_PAUSE ? 'both' : 'agent'
}

/** Returns a function that tells who wrote a path in this time, if that is known. A folder's author is that of all in it. */
export function writers(writes: Write[], since: number, until: number): (path: string) => Author | undefined {
  const known = new Map(
    writes.filter(({ at }) => at >= since && at <= until).map((write) => [write.path, write.author]),
  )
  return (path) => [path, ...parents(path)].map((place) => known.get(place)).find(Boolean)
}

interface Changes {
  workspace: string
  changes: FileChange[]
  /** All of them were made after this. */
  since: number
  /** When files went, as far as a watch has told. */
  gone: Run['gone']
}

/** The paths of those changes that the agent made, by the files' own times, when it worked in these periods. */
export async function changedDuring(
  worked: Period[],
  { workspace, changes, since, gone }: Changes,
): Promise<string[]> {
  const began = Math.min(...worked.map(({ from }) => from)) - FILE_TIME_ERROR
  const arrived = new Map(changes.flatMap(({ path, from, to }) => (!from && to ? [[to.oid, path]] : [])))
  const isAgents = async ({ path, from, to }: FileChange) => {
    const place = to ? path : arrived.get(from!.oid)
    // Of a file that may have gone in the agent's time, an undo that brings it back loses nothing.
    if (place === undefined) return (goneAt(path) ?? (await changedAt(workspace, path, since))) >= began
    const time = await changedAt(workspace, place, since)
    return worked.some(
      (period) => time >= period.from - FILE_TIME_ERROR && time <= period.to + FILE_TIME_ERROR,
    )
  }
  const goneAt = (path: string) =>
    [path, ...parents(path)]
      .map((place) => gone.get(place))
      .find((time) => time !== undefined && time >= since)
  const found = await Promise.all(changes.map(isAgents))
  return changes.filter((_, index) => found[index]).map(({ path }) => path)
}

/** Of a file that is gone, or that came with its folder, the folder tells. */
async function changedAt(workspace: string, path: string, since: number): Promise<number> {
  const time = (await lstat(join(workspace, path)).catch(() => undefined))?.ctimeMs ?? 0
  return path === '' || time >= since - FILE_TIME_ERROR ? time : changedAt(workspace, parentOf(path), since)
}
