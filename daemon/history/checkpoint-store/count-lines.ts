import { setImmediate as nextTurn } from 'node:timers/promises'
import { countLineChanges, type LineCounts } from '#shared/core/line-diff.ts'
import { CheckpointFileTooLargeError } from '../checkpoint-objects/object-file.ts'
import { readBlobAtOnce } from '../checkpoint-objects/read.ts'
import { changeText, MAX_CHANGE_BYTES } from '../file-line-changes.ts'

export interface CountRequest {
  store: string
  /** The objects of each file before and after; a side is absent where there is no file. */
  files: { from?: string; to?: string }[]
  /** When to give up, in milliseconds since the epoch. */
  until: number
}

/** The changed lines of each file, `undefined` for one that is binary or too large; nothing when it takes too long. */
export async function countLines({
  store,
  files,
  until,
}: CountRequest): Promise<(LineCounts | undefined)[] | undefined> {
  const counts: (LineCounts | undefined)[] = []
  for (const { from, to } of files) {
    await nextTurn() // a snapshot's requests go first
    if (Date.now() > until) return undefined
    const before = await storedText(store, from)
    const after = before === undefined ? undefined : await storedText(store, to)
    counts.push(after === undefined ? undefined : countLineChanges(before!, after))
  }
  return counts
}

async function storedText(store: string, oid: string | undefined): Promise<string | undefined> {
  if (!oid) return ''
  try {
    return changeText(await readBlobAtOnce(store, oid, MAX_CHANGE_BYTES))
  } catch (error) {
    if (error instanceof CheckpointFileTooLargeError) return undefined
    throw error
  }
}
