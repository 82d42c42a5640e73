import { readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { isDesignCanvasFile } from '#shared/canvas/design-canvas-file.ts'
import { GAME_TUNING_FILES } from '#shared/preview/game-tuning.ts'
import { PROJECT_FILE_NAME } from '#shared/projects/project-file.ts'

/** Folders of packages and of what is built from the game. */
const MADE_FOLDERS = ['node_modules', 'dist', 'build']
const PASSING_FILE = /\.(?:pid|log|tmp|swp)$/i

export function isGameTuningFile(path: string): boolean {
  return GAME_TUNING_FILES.some((file) => file === path.replaceAll('\\', '/'))
}

/** Whether a change of this workspace path can change the running game, whose own files `ownBuildFolders` hold. */
export function isPreviewSourceChange(path: string, ownBuildFolders: readonly string[] = []): boolean {
  if (isGameTuningFile(path)) return false
  const names = path.split(/[\\/]/)
  const last = names.at(-1)!
  const below = ownBuildFolders.includes(names[0]!) ? names.slice(1) : names
  return (
    !isDesignCanvasFile(names) && !below.some(isNoSource) && last.includes('.') && !PASSING_FILE.test(last)
  )
}

/** Whether a startup folder holds anything but what the application itself puts there. */
export async function hasProjectFiles(folder: string): Promise<boolean> {
  const names = await readdir(folder).catch(() => [])
  for (const name of names) {
    if (isNoSource(name) || name === PROJECT_FILE_NAME) continue
    if (name !== 'canvas' || (await hasGameCanvasFiles(join(folder, name)))) return true
  }
  return false
}

async function hasGameCanvasFiles(folder: string) {
  try {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true })
    return entries.some((entry) => {
      const path = relative(folder, join(entry.parentPath, entry.name))
      return !entry.isDirectory() && !isDesignCanvasFile(['canvas', ...path.split(sep)])
    })
  } catch {
    return true // not a folder, so a file of the game
  }
}

function isNoSource(name: string) {
  return name.startsWith('.') || MADE_FOLDERS.includes(name)
}
