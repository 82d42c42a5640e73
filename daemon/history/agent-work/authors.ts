import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { parentOf, parents } from '../../core/files/slash-path.ts'
import type { FileChange } from '../checkpoint-store/compare.ts'
import type { Author, Period, Write } from './run.ts'

/** Others may change something between a call and its mark. In less time than this, that is taken for the agent's. */
const SHORT_PAUSE = 200
/** How far a file's time may lie behind the clock. */
const FILE_TIME_STEP = 20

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

/** The paths that changed in these periods, by the files' own times. All have changed since the given time. */
export async function changedDuring(
  periods: Period[],
  { workspace, changes, since }: { workspace: string; changes: FileChange[]; since: number },
): Promise<string[]> {
  const arrived = new Map(changes.flatMap(({ path, from, to }) => (!from && to ? [[to.oid, path]] : [])))
  const isDuring = async ({ path, from, to }: FileChange) => {
    const movedTo = !to && from ? arrived.get(from.oid) : undefined
    const time = await changedAt(workspace, movedTo ?? path, since)
    return periods.some((period) => time >= period.from - FILE_TIME_STEP && time <= period.to)
  }
  const found = await Promise.all(changes.map(isDuring))
  return changes.filter((_, index) => found[index]).map(({ path }) => path)
}

/** Of a file that is gone, or that came with its folder, the folder tells. */
async function changedAt(workspace: string, path: string, since: number): Promise<number> {
  const time = (await lstat(join(workspace, path)).catch(() => undefined))?.ctimeMs ?? 0
  return path === '' || time >= since - FILE_TIME_STEP ? time : changedAt(workspace, parentOf(path), since)
}
