import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import { PROJECT_SETTINGS_VERSION } from '#shared/projects/project-archive.ts'
import { PROJECT_DATA_DIRECTORY, PROJECT_SETTINGS_FILE } from '#shared/projects/project-layout.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { projectFolderKey, readProjectFile, saveProjectFile, withProjectFileWrite } from '../project-file.ts'
import { localizeStoryAssets, type LegacyLibrary } from './story-assets.ts'
import { refreshStoryGuides } from './story-guides.ts'

/**
 * Makes a web game of a project of the former type "interactive-story". Legacy: before beta.5.12.
 * The project file changes last: until then the folder reads as a story, and the next opening goes on.
 */
export async function migrateStoryProjectFile(folder: string, library: LegacyLibrary | undefined) {
  const key = await projectFolderKey(folder)
  await withProjectFileWrite(key, async () => {
    const current = await readProjectFile(key, { acceptLegacyStory: true })
    if (!current?.ok || current.file.type !== 'general')
      throw new Error('The project file changed during Story migration')
    if (!current.legacyStory) return

    const settings = await readStorySettings(key)
    await localizeStoryAssets(key, library)
    await refreshStoryGuides(key)
    if (settings && settings.kind === undefined && (await realFolders(key, PROJECT_DATA_DIRECTORY)))
      await writeFileAtomic(
        join(key, PROJECT_SETTINGS_FILE),
        `${JSON.stringify({ ...settings, kind: 'web-game' }, null, 2)}\n`,
        { mode: 0o666 },
      )
    await saveProjectFile(key, current.file)
  })
}

/** The story's settings, or `undefined` when this version can't safely rewrite the file. */
async function readStorySettings(folder: string): Promise<Record<string, unknown> | undefined> {
  try {
    const settings: unknown = JSON.parse(await readFile(join(folder, PROJECT_SETTINGS_FILE), 'utf8'))
    return isRecord(settings) && settings.version === PROJECT_SETTINGS_VERSION ? settings : undefined
  } catch (error) {
    return isMissing(error) ? { version: PROJECT_SETTINGS_VERSION, name: basename(folder) } : undefined
  }
}
