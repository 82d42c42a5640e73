import { parentPort } from 'node:worker_threads'
import { countLineChanges } from '#shared/core/line-diff.ts'
import { recordFiles, storeTrees } from './record-files.ts'
import { objectFolders, scanEntries } from './scan-entries.ts'

/** What the threads do; `threads.ts` hands it out. */
const work = {
  scanEntries,
  objectFolders,
  recordFiles,
  storeTrees,
  countLines: ({ before, after }: { before: string; after: string }) => countLineChanges(before, after),
}

export type ThreadWork = typeof work

export interface ThreadReply {
  id: number
  result?: unknown
  /** What is left of an error that crosses threads. */
  error?: { name: string; message: string; code?: string }
}

interface ThreadRequest {
  id: number
  name: keyof ThreadWork
  input: never
}

async function answer({ id, name, input }: ThreadRequest): Promise<ThreadReply> {
  try {
    return { id, result: await work[name](input) }
  } catch (error) {
    const { name, message, code } = error as NodeJS.ErrnoException
    return { id, error: { name, message, code } }
  }
}

parentPort?.on('message', (request: ThreadRequest) => {
  void answer(request).then((reply) => parentPort!.postMessage(reply))
})
