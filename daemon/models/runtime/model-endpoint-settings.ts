import { readFile, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { SettingsFileError } from '../../core/settings/settings-file.ts'

const StoredEndpoint = Type.Object({ version: Type.Literal(1), baseUrl: Type.String() })
const checkStored = jsonCheck(StoredEndpoint)

/** Another address that a provider's API-key requests go to; the file exists only while there is one. */
export class ModelEndpointSettingsStore {
  #path: string
  #defaultBaseUrl: string
  #label: string
  #override: string | undefined
  #isUnreadable = false
  #queue = new KeyedQueue()

  constructor(dataDirectory: string, fileName: string, defaultBaseUrl: string, label: string) {
    this.#path = join(dataDirectory, fileName)
    this.#defaultBaseUrl = defaultBaseUrl
    this.#label = label
  }

  /** A damaged file is left as it is: until it is mended, changes and requests with a key are refused. */
  async load(): Promise<void> {
    this.#isUnreadable = true
    const text = await readFile(this.#path, 'utf8').catch(ifMissing(undefined))
    if (text !== undefined) this.#override = this.#stored(text)
    this.#isUnreadable = false
  }

  #stored(text: string) {
    const { value } = checkStored(JSON.parse(text))
    const baseUrl = value && this.#normalized(value.baseUrl)
    if (!baseUrl || baseUrl === this.#defaultBaseUrl)
      throw new Error(`Invalid ${this.#label} endpoint settings: ${this.#path}`)
    return value.baseUrl
  }

  get isUnreadable(): boolean {
    return this.#isUnreadable
  }

  /** The person may have mended the file since it was read. */
  async requireReadable(): Promise<void> {
    if (!this.#isUnreadable) return
    await this.load().catch((cause: unknown) => {
      const sentence = `${this.#label} endpoint settings cannot be read. Fix or remove ${basename(this.#path)} and try again.`
      throw new SettingsFileError(sentence, { cause })
    })
  }

  get(): { baseUrl: string } {
    return { baseUrl: this.#override ?? this.#defaultBaseUrl }
  }

  override(): string | undefined {
    return this.#override
  }

  update(value: string): Promise<{ baseUrl: string }> {
    return this.#queue.run('file', async () => {
      const baseUrl = this.#normalized(value)
      if (!baseUrl) throw new Error(`${this.#label} Base URL is not valid`)
      await this.requireReadable()
      if (baseUrl === this.#defaultBaseUrl) {
        await rm(this.#path, { force: true })
        this.#override = undefined
      } else {
        await writeFileAtomic(this.#path, `${JSON.stringify({ version: 1, baseUrl }, undefined, 2)}\n`)
        this.#override = baseUrl
      }
      return this.get()
    })
  }

  #normalized(value: string): string | undefined {
    const url = URL.parse(value.trim())
    if (!url || !['http:', 'https:'].includes(url.protocol)) return undefined
    if (url.username || url.password || /[?#]/.test(url.href)) return undefined
    return url.href.replace(/\/$/, '')
  }
}
