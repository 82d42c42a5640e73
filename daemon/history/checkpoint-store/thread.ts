import { countLineChanges } from '#shared/core/line-diff.ts'
import { type Threads, serveThread } from '../../core/threads.ts'
import { recordFiles, storeTrees } from './record-files.ts'
import { objectFolders, scanEntries } from './scan-entries.ts'

/** What takes long on the event loop because it touches every file of a workspace. */
const work = {
  scanEntries,
  objectFolders,
  recordFiles,
  storeTrees,
  countLines: ({ before, after }: { before: string; after: string }) => countLineChanges(before, after),
}

export type StoreThreads = Threads<typeof work>
serveThread(work)
