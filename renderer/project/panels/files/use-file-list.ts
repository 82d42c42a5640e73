import { replaceEqualDeep } from '@tanstack/react-query'
import { useMemo, useRef } from 'react'
import { isExcludedDirectory } from '#shared/projects/shown-folders.ts'
import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { ifNotFound } from '../../../client/request.ts'
import { listProjectFiles } from '../../../client/requests/project-files.ts'
import { useRead } from '../../../client/use-read.ts'
import { useReadyGeneration } from '../../../client/use-runtime-state.ts'
import { useKeptState } from '../../../ui/behavior/use-kept-state.ts'
import { useLastWhile } from '../../../ui/behavior/use-last-while.ts'
import { ancestorFolders } from './file-tree.ts'

const NO_FILES: WorkspaceFile[] = []

interface FileListOptions {
  projectId: string
  revision: number
  selectedPath: string | undefined
  /** Lists the whole workspace. */
  searching: boolean
  enabled: boolean
}

/** The entries of the folders on screen and of those on the way to the selected file, as one flat list. */
export function useFileList({ projectId, revision, selectedPath, searching, enabled }: FileListOptions) {
  const [openFolders, setOpenFolders] = useKeptState<ReadonlySet<string>>(`folders:${projectId}`, new Set())
  const generation = useReadyGeneration()
  const listings = useMemo(
    () => new FolderListings(projectId),
    // oxlint-disable-next-line react/exhaustive-deps -- a new revision or service empties the cache
    [projectId, revision, generation],
  )
  const folders = searching ? undefined : foldersToLoad(openFolders, selectedPath)
  const last = useRef<WorkspaceFile[]>(undefined)
  const { data, loading, error } = useRead(
    ['file-tree', projectId, revision, generation, folders],
    async () => {
      const listed = await (folders ? listings.flatten(folders) : listings.list())
      // The tree is built anew for a new list, which takes long for thousands of files.
      return (last.current = replaceEqualDeep(last.current, listed))
    },
    { enabled },
  )
  const toggle = (folder: string, open: boolean) =>
    setOpenFolders((before) => before[open ? 'union' : 'difference'](new Set([folder])))
  const files = useLastWhile(data, !data) // the tree stays while it reloads, and when that fails
  return { files: files ?? NO_FILES, isLoaded: files !== undefined, loading, error, openFolders, toggle }
}

export type FileList = ReturnType<typeof useFileList>

function foldersToLoad(open: ReadonlySet<string>, selectedPath = '') {
  const onScreen = [...open].filter((folder) => ancestorFolders(folder).every((each) => open.has(each)))
  return [...new Set([...onScreen, ...ancestorFolders(selectedPath)])].sort()
}

/** The listings of one revision. Each is requested once, unless it fails. */
class FolderListings {
  readonly #projectId: string
  readonly #requests = new Map<string | undefined, Promise<WorkspaceFile[]>>()

  constructor(projectId: string) {
    this.#projectId = projectId
  }

  /** Without a folder, the whole workspace. */
  list(folder?: string): Promise<WorkspaceFile[]> {
    let request = this.#requests.get(folder)
    if (!request) {
      request = listProjectFiles(this.#projectId, folder)
      this.#requests.set(folder, request)
      request.catch(() => this.#requests.delete(folder))
    }
    return request
  }

  /** The root's entries, each of these folders followed by its own. */
  async flatten(folders: string[]): Promise<WorkspaceFile[]> {
    // The service lists a folder such as `dist` only where it is the game's own, though a link may open a file in it.
    for (const folder of folders) if (!isExcludedDirectory(folder)) void this.list(folder)
    const wanted = new Set(folders)
    const expand = async (entries: WorkspaceFile[]): Promise<WorkspaceFile[]> => {
      const flat: WorkspaceFile[] = []
      for (const entry of entries) {
        flat.push(entry)
        // A failure counts only for a folder that its parent lists: a link may name any path.
        if (!entry.directory || !wanted.has(entry.path)) continue
        const inner = (await this.list(entry.path).catch(ifNotFound)) ?? []
        for (const each of await expand(inner)) flat.push(each)
      }
      return flat
    }
    return expand(await this.list(''))
  }
}
