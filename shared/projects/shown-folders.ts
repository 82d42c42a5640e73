import {
  CONVERSATION_REFERENCES_DIRECTORY,
  PROJECT_MEDIA_DIRECTORY,
  PROJECT_PLUGINS_DIRECTORY,
} from './project-layout.ts'

/** The parts of the application's data folder that the file browser shows. */
export const SHOWN_DATA_FOLDERS = [
  PROJECT_PLUGINS_DIRECTORY,
  PROJECT_MEDIA_DIRECTORY,
  CONVERSATION_REFERENCES_DIRECTORY,
]

/** Folders that the file browser leaves out at any depth. */
const IGNORED_DIRECTORIES = new Set(['.git', '.brivalto', 'build', 'dist', 'node_modules', 'out'])

/** The shown data folders at or below a path. */
export function shownDataFolders(path: string): string[] {
  return SHOWN_DATA_FOLDERS.filter((shown) => shown === path || shown.startsWith(`${path}/`))
}

/** Whether a folder is only an ancestor of a data folder that is shown. */
export function isOnTheWay(path: string): boolean {
  return path !== '' && !isShownData(path) && shownDataFolders(path).length > 0
}

export function isShownData(path: string): boolean {
  return (SHOWN_DATA_FOLDERS as readonly string[]).includes(path)
}

/** `ownBuildFolders` hold the game's own files. */
export function isExcludedDirectory(path: string, ownBuildFolders: readonly string[] = []): boolean {
  if (ownBuildFolders.includes(path)) return false
  const parent = [...SHOWN_DATA_FOLDERS, ...ownBuildFolders].find((folder) => path.startsWith(`${folder}/`))
  if (!parent && shownDataFolders(path).length > 0) return false
  const looked = parent ? path.slice(parent.length + 1) : path
  return looked.split('/').some((segment) => IGNORED_DIRECTORIES.has(segment))
}
