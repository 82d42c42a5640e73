/*
 * Keeps the age at which file history is cleared in one small JSON file in the data folder.
 * Reading and saving share a single `SettingsFile`, which holds the current value and any problem
 * met while loading it.
 */
import { join } from 'node:path'
import { Type } from 'typebox'
import { FILE_HISTORY_AUTO_CLEAR_DAYS, type FileHistorySettings } from '#shared/history/api.ts'
import { SettingsFile } from '../core/settings/settings-file.ts'

const StoredSettings = Type.Object(
  { version: Type.Literal(1), autoClearDays: Type.Enum([...FILE_HISTORY_AUTO_CLEAR_DAYS]) },
  { additionalProperties: false },
)

export class FileHistorySettingsStore {
  #file: SettingsFile<typeof StoredSettings>

  constructor(dataFolder: string) {
    this.#file = new SettingsFile({
      path: join(dataFolder, 'file-history-settings.json'),
      schema: StoredSettings,
      initial: { version: 1, autoClearDays: 0 },
      label: 'File history settings',
      compact: true,
    })
  }

  async get(): Promise<FileHistorySettings> {
    await this.#file.load()
    const { problem, value } = this.#file
    // The `problem` key is absent, not undefined, when the file could be read.
    return { autoClearDays: value.autoClearDays, ...(problem !== undefined && { problem }) }
  }

  async set(autoClearDays: number): Promise<{ autoClearDays: number }> {
    const saved = await this.#file.update(() => {
      // Narrows the number to one of the allowed ages. Throwing inside the update keeps a refused
      // age from being saved.
      const days = FILE_HISTORY_AUTO_CLEAR_DAYS.find((allowed) => allowed === autoClearDays)
      if (days === undefined) throw new Error('Invalid file history age')
      return { version: 1, autoClearDays: days }
    })
    return { autoClearDays: saved.autoClearDays }
  }
}
