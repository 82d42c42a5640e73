import { join } from 'node:path'
import { ownEntry } from '#shared/core/record.ts'
import type { ProjectFile } from '#shared/projects/project-file.ts'
import { PROJECT_PLUGINS_DIRECTORY } from '#shared/projects/project-layout.ts'
import { entryStatus } from '../core/files/real-folder.ts'
import { readProjectFile, writeProjectFile } from '../projects/project-file.ts'

/**
 * Plugins whose Skills come with the application now, and the collections that they became.
 * Legacy: before 0.1.0. All that serves them may go from 0.4.0 and 2027-03-01 on.
 */
export const RETIRED_SKILL_PLUGINS: ReadonlyMap<string, string> = new Map([
  ['brivalto/web-game-studio', 'web-game-studio'],
  ['brivalto/game-studio', 'game-studio'],
])

export interface ProjectStart {
  folder: string
  /** What its project file starts from when it has none. */
  initial: ProjectFile
}

/** Writes down "off" where a project only followed the plugin's switch for every project, which goes with the plugin. */
export async function keepRetiredPluginOff(plugin: string, projects: readonly ProjectStart[]): Promise<void> {
  for (const { folder, initial } of projects) {
    const keepOff = async () => {
      if (await entryStatus(join(folder, PROJECT_PLUGINS_DIRECTORY, plugin))) return // its own copy stays as it is
      const current = await readProjectFile(folder)
      if (current && (!current.ok || names(current.file, plugin))) return
      await writeProjectFile(
        folder,
        (file) => (names(file, plugin) ? file : { ...file, plugins: { ...file.plugins, [plugin]: false } }),
        initial,
      )
    }
    await keepOff().catch(() => {}) // a folder that is gone must not stop the others
  }
}

function names(file: ProjectFile, plugin: string) {
  return ownEntry(file.plugins, plugin) !== undefined
}
