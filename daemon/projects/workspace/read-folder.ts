import { lstatSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import {
  isExcludedDirectory,
  isOnTheWay,
  isShownData,
  shownDataFolders,
} from '#shared/projects/shown-folders.ts'
import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { isDenied, isMissing } from '../../core/files/if-missing.ts'

export interface ShownFolder {
  path: string
  files: WorkspaceFile[]
  folders: string[]
}

/** A workspace, and those of its build folders that hold the game's own files. */
export interface ListedWorkspace {
  root: string
  ownBuildFolders: string[]
}

/** Synchronous: for a thread, or for a folder that is known to be small. A folder that can't be read is shown as empty. */
export function readFolder(workspace: ListedWorkspace, path: string): ShownFolder {
  try {
    return readEntries(workspace, path)
  } catch (error) {
    if (path !== '' && (isMissing(error) || isDenied(error))) return { path, files: [], folders: [] }
    throw error
  }
}

function readEntries(workspace: ListedWorkspace, path: string): ShownFolder {
  const { root } = workspace
  const shown: ShownFolder = { path, files: [], folders: [] }
  const isWay = isOnTheWay(path)
  for (const entry of readdirSync(join(root, path), { withFileTypes: true })) {
    const entryPath = path ? `${path}/${entry.name}` : entry.name
    if (entry.name === '.DS_Store') continue // the Finder's notes
    if (entry.isFile() && !isWay) {
      const file = describeFile(root, entryPath, entry.name)
      if (file) shown.files.push(file)
    } else if (entry.isDirectory() && isFolderShown(workspace, entryPath, isWay))
      shown.folders.push(entryPath)
  }
  return shown
}

function describeFile(root: string, path: string, name: string): WorkspaceFile | undefined {
  const status = lstatSync(`${root}/${path}`, { throwIfNoEntry: false })
  if (!status) return undefined // deleted meanwhile
  const media = mediaFileInfo(name)
  if (!media) return { path, size: status.size }
  return { path, size: status.size, mediaType: media.mediaType, modifiedAt: status.mtime.toISOString() }
}

function isFolderShown({ root, ownBuildFolders }: ListedWorkspace, path: string, parentIsWay: boolean) {
  const data = shownDataFolders(path)
  if (!isShownData(path) && data.length > 0) {
    return data.some((folder) => statSync(join(root, folder), { throwIfNoEntry: false })?.isDirectory())
  }
  return (!parentIsWay || isShownData(path)) && !isExcludedDirectory(path, ownBuildFolders)
}
