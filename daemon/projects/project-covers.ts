import { constants, readdirSync } from 'node:fs'
import { copyFile, readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import type { CoverMode } from '#shared/projects/api.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { ifMissing } from '../core/files/if-missing.ts'
import { entryStatus, makeRealFolder } from '../core/files/real-folder.ts'
import { KeyedQueue } from '../core/keyed-queue.ts'

export const MAX_PROJECT_LOGO_BYTES = 1024 * 1024

const CUSTOM_COVER = 'cover.webp'
const AUTOMATIC_COVER = 'local/cover-auto.webp'
/** The automatic cover, frozen when the mode became "custom" without an upload. */
const FROZEN_COVER = 'cover-frozen.webp'
const COVER_STATE = 'cover-state.json'
const LOGO = 'logo.webp'

/** The covers and logos in projects' data folders. All operations on one folder are serialized, reads too. */
export class ProjectCovers {
  #queue = new KeyedQueue()

  state(folder: string): Promise<CoverMode> {
    return this.#queue.run(folder, () => readMode(folder))
  }

  read(folder: string): Promise<Buffer | undefined> {
    return this.#queue.run(folder, async () => {
      if ((await readMode(folder)) === 'auto') return readOptional(folder, AUTOMATIC_COVER)
      return (await readOptional(folder, CUSTOM_COVER)) ?? readOptional(folder, FROZEN_COVER)
    })
  }

  /** An automatic cover that comes after the person chose one is dropped. */
  set(folder: string, image: Uint8Array, source: CoverMode): Promise<void> {
    return this.#queue.run(folder, async () => {
      if (source === 'custom') {
        await write(folder, CUSTOM_COVER, image)
        await writeMode(folder, 'custom')
        await remove(folder, FROZEN_COVER)
      } else if ((await readMode(folder)) === 'auto') await write(folder, AUTOMATIC_COVER, image)
    })
  }

  setMode(folder: string, mode: CoverMode): Promise<void> {
    return this.#queue.run(folder, async () => {
      if ((await readMode(folder)) === mode) return
      if (mode === 'auto') await remove(folder, FROZEN_COVER)
      else if (!(await readOptional(folder, CUSTOM_COVER))) {
        const shown = await readOptional(folder, AUTOMATIC_COVER)
        if (shown) await write(folder, FROZEN_COVER, shown)
      }
      await writeMode(folder, mode)
    })
  }

  readLogo(folder: string): Promise<Buffer | undefined> {
    return this.#queue.run(folder, () => readOptional(folder, LOGO))
  }

  setLogo(folder: string, image: Uint8Array | undefined): Promise<void> {
    return this.#queue.run(folder, () => (image ? write(folder, LOGO, image) : remove(folder, LOGO)))
  }

  /** Takes over the files that stood beside the project's record. Legacy: before beta.5.5. */
  migrate(storagePath: string, folder: string): Promise<void> {
    return this.#queue.run(folder, async () => {
      const old = new Set(readdirSync(storagePath))
      for (const file of [CUSTOM_COVER, AUTOMATIC_COVER, FROZEN_COVER, COVER_STATE, LOGO])
        if (old.has(basename(file))) await takeOver(join(storagePath, basename(file)), folder, file)
    })
  }
}

async function readMode(folder: string): Promise<CoverMode> {
  const text = (await readOptional(folder, COVER_STATE))?.toString('utf8')
  const mode = text === undefined ? undefined : storedMode(text)
  return mode ?? ((await entryStatus(join(folder, CUSTOM_COVER))) ? 'custom' : 'auto')
}

function storedMode(text: string): CoverMode | undefined {
  const state = parseJson(text)
  return isRecord(state) && (state.mode === 'auto' || state.mode === 'custom') ? state.mode : undefined
}

function writeMode(folder: string, mode: CoverMode) {
  return write(folder, COVER_STATE, `${JSON.stringify({ mode })}\n`)
}

async function write(folder: string, file: string, data: Uint8Array | string) {
  await ensureFolders(folder, file)
  await writeFileAtomic(join(folder, file), data, { mode: 0o666 })
}

async function remove(folder: string, file: string) {
  await ensureFolders(folder, file)
  await rm(join(folder, file), { force: true })
}

async function takeOver(source: string, folder: string, file: string) {
  await ensureFolders(folder, file)
  try {
    // Copied, since the data directory and the workspace may lie on different volumes.
    await copyFile(source, join(folder, file), constants.COPYFILE_EXCL)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return
    throw error
  }
  await rm(source)
}

async function ensureFolders(folder: string, file: string) {
  for (const path of [folder, dirname(join(folder, file))])
    if (!(await makeRealFolder(path))) throw new Error(`Unsafe project cover path: ${path}`)
}

async function readOptional(folder: string, file: string): Promise<Buffer | undefined> {
  return readFile(join(folder, file)).catch(ifMissing(undefined))
}
