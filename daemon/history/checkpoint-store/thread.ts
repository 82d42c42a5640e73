import { type Threads, serveThread } from '../../core/threads.ts'
import { readGitIndex } from '../../projects/workspace/git-index.ts'
import { readOwnBuildFolders } from '../../projects/workspace/own-build-folders.ts'
import { countLines } from './count-lines.ts'
import { recordFiles, storeTrees } from './record-files.ts'
import { objectFolders, scanEntries } from './scan-entries.ts'

/** Work that touches every file of a workspace and would block the event loop. */
const work = {
  scanEntries,
  objectFolders,
  recordFiles,
  storeTrees,
  countLines,
  readGitIndex,
  readOwnBuildFolders,
}

export type StoreThreads = Threads<typeof work>
serveThread(work)
