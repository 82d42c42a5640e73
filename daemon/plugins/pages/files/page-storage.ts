import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asRecord } from '#shared/core/record.ts'
import { PLUGIN_UI_STORAGE_MAX_BYTES } from '#shared/plugins/pages/protocol.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'

export class PluginPageStorageError extends Error {
  readonly statusCode = 400
}

/** The values that a plugin's pages keep in a project. They lie outside the workspace, so no checkpoint or build has them. */
export class PluginPageStorage {
  #queue = new KeyedQueue()

  /** `null` for a key that isn't set. */
  async get(project: ProjectRecord, plugin: string, key: string): Promise<unknown> {
    return (await readValues(storageFile(project, plugin))).get(key) ?? null
  }

  /** `null` removes the key. */
  set(project: ProjectRecord, plugin: string, key: string, value: unknown): Promise<void> {
    const file = storageFile(project, plugin)
    return this.#queue.run(file, async () => {
      const values = await readValues(file)
      if (value === null) values.delete(key)
      else values.set(key, value)
      const text = JSON.stringify(Object.fromEntries(values))
      if (Buffer.byteLength(text) > PLUGIN_UI_STORAGE_MAX_BYTES)
        throw new PluginPageStorageError(
          `A plugin keeps at most ${PLUGIN_UI_STORAGE_MAX_BYTES / 1024} KB in a project`,
        )
      await writeFileAtomic(file, text)
    })
  }
}

function storageFile({ storagePath }: ProjectRecord, plugin: string) {
  return join(storagePath, 'plugin-storage', `${plugin.replace('/', '__')}.json`)
}

/** A map, so that "__proto__" and "constructor" are keys like any other. */
async function readValues(file: string) {
  const text = await readFile(file, 'utf8').catch(ifMissing('{}'))
  return new Map(Object.entries(asRecord(JSON.parse(text))))
}
