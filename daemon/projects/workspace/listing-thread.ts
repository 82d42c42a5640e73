import { serveThread } from '../../core/threads.ts'
import { readOwnBuildFolders } from './own-build-folders.ts'
import { readFolder, type ListedWorkspace, type ShownFolder } from './read-folder.ts'

const work = {
  readOwnBuildFolders,
  /** What shows in some folders of a workspace; a folder that went meanwhile is empty. */
  readFolders: ({ workspace, paths }: { workspace: ListedWorkspace; paths: string[] }): ShownFolder[] =>
    paths.map((path) => readFolder(workspace, path)),
}

export type ListingWork = typeof work

serveThread(work)
