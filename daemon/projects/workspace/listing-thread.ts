import { serveThread } from '../../core/threads.ts'
import { readFolder, type ShownFolder } from './read-folder.ts'

const work = {
  /** What shows in some folders of a workspace; a folder that went meanwhile is empty. */
  readFolders: ({ root, paths }: { root: string; paths: string[] }): ShownFolder[] =>
    paths.map((path) => readFolder(root, path)),
}

export type ListingWork = typeof work

serveThread(work)
