import { readdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { BUILD_FOLDERS } from '#shared/projects/project-layout.ts'
import { isExcludedDirectory } from '#shared/projects/shown-folders.ts'
import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { Threads } from '../../core/threads.ts'
import { readProjectAssets } from '../asset-registry/index.ts'
import type { ListingWork } from './listing-thread.ts'
import { presentBuildFolders, readOwnBuildFolders } from './own-build-folders.ts'
import { readFolder, type ListedWorkspace, type ShownFolder } from './read-folder.ts'
import { resolveWorkspaceDirectory, WorkspaceError } from './resolve.ts'

/** Folders that a thread reads at a time. */
const BATCH = 16
/** Entries of a folder that are read in about a millisecond. Starting a thread for them would take 200. */
const SMALL_FOLDER = 200
/** The same for the list of what git tracks, in bytes: about 5,000 files. */
const SMALL_GIT_INDEX = 500_000
const threads = new Threads<ListingWork>(new URL('listing-thread.ts', import.meta.url))
const { compare } = new Intl.Collator()

/**
 * The files that the file browser shows, by path: those of one folder with its folders ("" is the workspace),
 * or all files of the workspace with the folders that hold none.
 */
export async function listWorkspaceFiles(workspace: string, directory?: string): Promise<WorkspaceFile[]> {
  const path = directory?.replaceAll('\\', '/')
  const isElsewhere = path && !BUILD_FOLDERS.some((folder) => isUnder(path, folder))
  const own = isElsewhere ? [] : await ownBuildFolders(workspace)
  const listed = { root: await realpath(workspace), ownBuildFolders: own }
  const files = path === undefined ? await listAll(listed) : await listFolder(listed, path)
  await addRecords(workspace, files)
  return files.sort((a, b) => compare(a.path, b.path))
}

/**
 * Which of the folders that are named like a build's output hold the game's own files. The rule for the file history, for
 * archives and for whatever lists or watches a game's files.
 */
export async function ownBuildFolders(workspace: string): Promise<string[]> {
  if ((await presentBuildFolders(workspace)).length === 0) return []
  const isLarge = ((await entryStatus(join(workspace, '.git/index')))?.size ?? 0) > SMALL_GIT_INDEX
  return isLarge ? threads.run('readOwnBuildFolders', workspace) : readOwnBuildFolders(workspace)
}

async function listFolder(workspace: ListedWorkspace, path: string): Promise<WorkspaceFile[]> {
  const { root } = workspace
  if (path && isExcludedDirectory(path.replace(/^(?:\.\/)+/, ''), workspace.ownBuildFolders))
    throw new WorkspaceError('Directory is excluded from the file browser')
  const folder = await resolveWorkspaceDirectory(root, path)
  const relativePath = folder.slice(root.length + 1).replaceAll('\\', '/')
  const isSmall = (await readdir(folder).catch(ifMissing([]))).length <= SMALL_FOLDER
  const [shown] = isSmall
    ? [readFolder(workspace, relativePath)]
    : await threads.run('readFolders', { workspace, paths: [relativePath] })
  for (const file of shown!.files) delete file.modifiedAt
  return [...shown!.files, ...shown!.folders.map(folderEntry)]
}

async function listAll(workspace: ListedWorkspace): Promise<WorkspaceFile[]> {
  const listed: WorkspaceFile[] = []
  for (let level = ['']; level.length > 0;) {
    const folders = await readFolders(workspace, level)
    level = []
    for (const { path, files, folders: inner } of folders) {
      for (const file of files) listed.push(file)
      level.push(...inner)
      if (path && files.length === 0 && inner.length === 0) listed.push(folderEntry(path))
    }
  }
  return listed
}

async function readFolders(workspace: ListedWorkspace, paths: string[]): Promise<ShownFolder[]> {
  const batches = Array.from({ length: Math.ceil(paths.length / BATCH) }, (_, index) =>
    paths.slice(index * BATCH, (index + 1) * BATCH),
  )
  const read = batches.map((batch) => threads.run('readFolders', { workspace, paths: batch }))
  return (await Promise.all(read)).flat()
}

function folderEntry(path: string): WorkspaceFile {
  return { path, size: 0, directory: true }
}

/** Adds the media records. Without a readable registry the files are listed without them. */
async function addRecords(workspace: string, files: WorkspaceFile[]) {
  const registry = await readProjectAssets(workspace).catch(() => undefined)
  // Where several records name a path, the first one counts.
  const assets = Object.values(registry?.assets ?? {}).reverse()
  const records = new Map(assets.map((asset) => [asset.path, asset]))
  if (records.size === 0) return
  for (const file of files) {
    const { prompt, preview, origin, purpose, source } = (!file.directory && records.get(file.path)) || {}
    if (prompt) file.prompt = prompt
    if (preview) file.previewPath = preview
    if (origin) file.origin = origin
    if (purpose) file.purpose = purpose
    if (source) file.fromSource = true
  }
}
