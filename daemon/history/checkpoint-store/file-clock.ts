import { randomUUID } from 'node:crypto'
import { lstat, mkdir, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { PROJECT_DATA_DIRECTORY } from '#shared/projects/project-layout.ts'
import { TEMPORARY_PREFIX, TEMPORARY_SUFFIX } from './coverage.ts'

/** How far a file's time may differ from the clock that it comes from. */
export const FILE_TIME_ERROR = 20
const FAT_STEP = 2_000

/** What a file's time says about when it changed by the service's clock. */
export interface FileClock {
  /** From the file's time to the earliest moment. */
  offset: number
  /** From the earliest moment to the latest. */
  uncertainty: number
}

export const SAME_CLOCK: FileClock = { offset: 0, uncertainty: 0 }

/** Files on a network drive get their times from its server's clock, and those on many USB sticks in steps of 2 s. */
export async function readFileClock(workspace: string): Promise<FileClock> {
  // A folder, since `git add` fails when a file goes that it has just listed.
  const name = `${TEMPORARY_PREFIX}${randomUUID()}${TEMPORARY_SUFFIX}`
  const path = join(workspace, PROJECT_DATA_DIRECTORY, name)
  try {
    const before = Date.now()
    await mkdir(path)
    const { ctimeMs: time } = await lstat(path)
    const after = Date.now()
    const step = time % 1_000 === 0 ? FAT_STEP : 0
    const isSame = time + step >= before - FILE_TIME_ERROR && time <= after + FILE_TIME_ERROR
    if (isSame) return { offset: 0, uncertainty: step }
    return { offset: before - time - step, uncertainty: after - before + 2 * step }
  } catch {
    return SAME_CLOCK // the folder may be read-only
  } finally {
    await rmdir(path).catch(() => {})
  }
}
