import { readFile, rm } from 'node:fs/promises'
import { parseJson } from '#shared/core/parse-json.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { isProtected, type KeyProtection } from '../../../core/settings/key-protection.ts'
import { SettingsFileError } from '../../../core/settings/settings-file.ts'
import { SettingsWrites } from '../../../core/settings/settings-writes.ts'

export interface KeyFileNeeds {
  dataDirectory: string
  keyProtection: KeyProtection
}

export type KeyMapper = (stored: string) => Promise<string>

interface KeyFileOptions<Content> {
  path: string
  keyProtection: KeyProtection
  /** Orders the changes with those of other stores. Without it the file has a queue of its own. */
  writes?: SettingsWrites
  empty: Content
  /** Reads and checks what is on disk; `undefined` when that holds nothing. Its errors must not quote the file. */
  read(): Promise<Content | undefined>
  /** The content with each of its keys replaced. */
  mapKeys(content: Content, map: KeyMapper): Promise<Content>
  /** The refusal of every change after a failed load. */
  unreadable: string
}

/** A JSON file with API keys. `content` holds them as they are stored, so one that can't be opened is never lost. */
export class KeyFile<Content> {
  #options: KeyFileOptions<Content>
  #writes: SettingsWrites
  #content: Content
  /** The keys themselves, by their stored form. */
  #opened = new Map<string, string | undefined>()
  #isUnreadable = false

  constructor(options: KeyFileOptions<Content>) {
    this.#options = options
    this.#writes = options.writes ?? new SettingsWrites()
    this.#content = options.empty
  }

  get content(): Content {
    return this.#content
  }

  /** The key behind a field of `content`; `undefined` when it is empty or can't be opened. */
  key(stored: string | null | undefined): string | undefined {
    return (stored && this.#opened.get(stored)) || undefined
  }

  /** Never writes. */
  load(): Promise<void> {
    return this.#writes.run(this, async () => {
      this.#isUnreadable = true
      await this.#take((await this.#options.read()) ?? this.#options.empty)
      this.#isUnreadable = false
    })
  }

  /** Writes what `change` gives, or removes the file for `undefined`. `protect` gives the stored form of a new key. */
  update(
    change: (content: Content, protect: KeyMapper) => Promise<Content | undefined> | Content | undefined,
  ) {
    const { path, keyProtection, empty, unreadable } = this.#options
    const protect: KeyMapper = (key) => keyProtection.protect(key)
    return this.#writes.run(this, async () => {
      if (this.#isUnreadable) throw new SettingsFileError(unreadable)
      const changed = await change(this.#content, protect)
      if (!changed) {
        await rm(path, { force: true })
        return this.#take(empty)
      }
      const next = await this.#options.mapKeys(changed, async (stored) =>
        stored === '' || isProtected(stored) ? stored : protect(stored),
      )
      await writeFileAtomic(path, `${JSON.stringify(next)}\n`, { mode: 0o600 })
      return this.#take(next)
    })
  }

  async #take(content: Content) {
    const opened = new Map<string, string | undefined>()
    await this.#options.mapKeys(content, async (stored) => {
      opened.set(stored, await this.#options.keyProtection.open(stored))
      return stored
    })
    this.#opened = opened
    this.#content = content
  }
}

/** `undefined` for a missing file. Fails with `invalid` for one that isn't JSON: the parser's message can quote a key. */
export async function readKeyJson(path: string, invalid: string): Promise<unknown> {
  const text = await readFile(path, 'utf8').catch(ifMissing(undefined))
  if (text === undefined) return undefined
  const value = parseJson(text)
  if (value === undefined) throw new Error(invalid)
  return value
}

/** An entered key, trimmed. It travels in a header, so only printable ASCII passes. */
export function checkedKey(entered: string, refusal: string): string {
  const key = entered.trim()
  if (!/^[\x21-\x7e]+$/.test(key)) throw new Error(refusal)
  return key
}

/** The record with those of `fields` replaced that hold a text. */
export async function mapFields<Fields extends object>(
  record: Fields,
  fields: readonly string[],
  map: KeyMapper,
) {
  const keys: Record<string, string> = {}
  for (const [field, value] of Object.entries(record))
    if (fields.includes(field) && typeof value === 'string') keys[field] = await map(value)
  return { ...record, ...keys }
}

export function isOptionalText(value: unknown): value is string | undefined {
  return value === undefined || typeof value === 'string'
}

export function unreadableSettings(vendor: string): string {
  return `${vendor} settings are unreadable; fix or update the file before changing settings`
}
