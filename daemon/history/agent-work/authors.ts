import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { parentOf, parents } from '../../core/files/slash-path.ts'
import type { FileChange } from '../checkpoint-store/compare.ts'
import { type FileClock, FILE_TIME_ERROR } from '../checkpoint-store/file-clock.ts'
import type { Author, Period, Run, Write } from './run.ts'

/** Others may change something between a call and its mark. In less time than this, that is taken for the agent's. */
const SHORT_PAUSE = 100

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
  clock: FileClock
}

/** The paths of those changes that the agent made, by the files' own times, when it worked in these periods. */
export async function changedDuring(
  worked: Period[],
  { workspace, changes, since, gone, clock }: Changes,
): Promise<string[]> {
  const isSince = (time: number, moment: number) => time + clock.uncertainty >= moment - FILE_TIME_ERROR
  const began = Math.min(...worked.map(({ from }) => from))
  const arrived = new Map(changes.flatMap(({ path, from, to }) => (!from && to ? [[to.oid, path]] : [])))
  const isAgents = async ({ path, from, to }: FileChange) => {
    const place = to ? path : arrived.get(from!.oid)
    // Of a file that may have gone in the agent's time, an undo that brings it back loses nothing.
    if (place === undefined) return isSince(goneAt(path) ?? (await changedAt(path)), began)
    const time = await changedAt(place)
    return worked.some(({ from, to }) => isSince(time, from) && time <= to + FILE_TIME_ERROR)
  }
  /** Of a file that is gone, or that came with its folder, the folder tells. */
  const changedAt = async (path: string): Promise<number> => {
    const time = ((await lstat(join(workspace, path)).catch(() => undefined))?.ctimeMs ?? 0) + clock.offset
    return path === '' || isSince(time, since) ? time : changedAt(parentOf(path))
  }
  const goneAt = (path: string) =>
    [path, ...parents(path)]
      .map((place) => gone.get(place))
      .find((time) => time !== undefined && time >= since)
  const found = await Promise.all(changes.map(isAgents))
  return changes.filter((_, index) => found[index]).map(({ path }) => path)
}
