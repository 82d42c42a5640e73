import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { JsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'

/** An uploaded image that a request names. */
export interface UsedFile {
  /** The path of the file's record. */
  path: string
  id: string
}

const EXPIRY_MARGIN_SECONDS = 60

/** Whether a file may be gone before a request has used it; in seconds, as providers count. */
export function isExpiring(expiresAt: number): boolean {
  return expiresAt <= Date.now() / 1000 + EXPIRY_MARGIN_SECONDS
}

/** Records which images a provider already has as files, one small file each. Changes to a record are serialized. */
export class FileRecords<Record extends { id: string }> {
  readonly #check: JsonCheck<Record>
  readonly #changes = new KeyedQueue()

  constructor(check: JsonCheck<Record>) {
    this.#check = check
  }

  /** `undefined` when there is no record, or none that can be understood. */
  async read(path: string): Promise<Record | undefined> {
    const text = await readFile(path, 'utf8').catch(ifMissing(undefined))
    return text === undefined ? undefined : this.#check(parseJson(text)).value
  }

  /** Stores what `change` returns for the current record; `undefined` leaves it unchanged. */
  async update(path: string, change: (current: Record | undefined) => Record | undefined): Promise<void> {
    await this.#changes.run(path, async () => {
      const next = change(await this.read(path))
      if (!next) return
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      await writeFileAtomic(path, JSON.stringify(next))
    })
  }

  /** A record that by now names another file stays. */
  async remove(path: string, id: string): Promise<void> {
    await this.#changes.run(path, async () => {
      if ((await this.read(path))?.id === id) await rm(path, { force: true })
    })
  }
}
