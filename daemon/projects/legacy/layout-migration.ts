import { existsSync } from 'node:fs'
import { readdir, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import {
  AGENT_ATTACHMENTS_DIRECTORY,
  ASSET_PREVIEWS_DIRECTORY,
  NODE_THUMBNAILS_DIRECTORY,
  PROJECT_DATA_DIRECTORY,
  PROJECT_LOCAL_DIRECTORY,
  PROJECT_SETTINGS_FILE,
  STORY_RUNTIME_UPDATES_DIRECTORY,
} from '#shared/projects/project-layout.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { entryStatus, isRealFolder, makeRealFolder } from '../../core/files/real-folder.ts'
import { ignoreLocalFiles } from '../records/folder-settings.ts'
import { migrateLegacyAssetMetadata } from './asset-metadata.ts'

// The moves are for older projects, the .gitignore is for all. Legacy: before beta.5.5.
const OLD_DATA = '.data'
const OLD_THUMBNAILS = '.brivalto/thumbnails'
const OLD_STORY_RUNTIME = '.brivalto/story-runtime'

const DATA_MOVES = [
  ['.data/asset-previews', ASSET_PREVIEWS_DIRECTORY],
  ['.data/agent-attachments', AGENT_ATTACHMENTS_DIRECTORY],
] as const
const CACHE_MOVES = [
  [OLD_THUMBNAILS, NODE_THUMBNAILS_DIRECTORY],
  [OLD_STORY_RUNTIME, STORY_RUNTIME_UPDATES_DIRECTORY],
] as const

/**
 * Moves the application's files in a project to this version's locations. Overwrites nothing, follows no link, and
 * resumes an interrupted run, so it is safe to call on any folder.
 */
export async function migrateProjectLayout(workspace: string) {
  const has = (path: string) => existsSync(join(workspace, path))
  const isOld = [OLD_DATA, OLD_THUMBNAILS, OLD_STORY_RUNTIME].some(has)
  if (isOld && !(await moveOldLayout(workspace))) return

  const dataFolder = join(workspace, PROJECT_DATA_DIRECTORY)
  if (existsSync(join(dataFolder, '.gitignore'))) return
  // A git branch from before the project was opened has no settings, and gets no file that another branch tracks.
  const isProject = isOld || has(PROJECT_SETTINGS_FILE)
  if (isProject && (await isRealFolder(dataFolder))) await ignoreLocalFiles(dataFolder)
}

/** Returns false when the data folder is a link, so that nothing may be moved into it. */
async function moveOldLayout(workspace: string) {
  for (const path of [PROJECT_DATA_DIRECTORY, PROJECT_LOCAL_DIRECTORY])
    if (!(await makeRealFolder(join(workspace, path)))) return false

  // A link leads to what may be another project's.
  const ownsData = await realFolders(workspace, OLD_DATA)
  for (const [from, to] of ownsData ? [...DATA_MOVES, ...CACHE_MOVES] : CACHE_MOVES)
    await moveFolder(join(workspace, from), join(workspace, to))
  if (ownsData) {
    await migrateLegacyAssetMetadata(workspace)
    await removeIfEmpty(join(workspace, OLD_DATA))
  }
  return true
}

/** Moves what the destination doesn't have yet; the rest stays. */
async function moveFolder(from: string, to: string) {
  if (!(await isRealFolder(from))) return
  const destination = await entryStatus(to)
  if (!destination) return replaceFile(from, to)
  if (!destination.isDirectory()) return

  const taken = new Set(await readdir(to))
  for (const name of await readdir(from))
    if (!taken.has(name)) await replaceFile(join(from, name), join(to, name))
  await removeIfEmpty(from)
}

async function removeIfEmpty(folder: string) {
  await rmdir(folder).catch((error) => {
    if (!['ENOTEMPTY', 'EEXIST', 'ENOENT'].includes(error.code)) throw error
  })
}
