import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { IMAGE_OUTPUT_FORMATS } from '#shared/core/contracts.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { countText } from '#shared/core/limit-text.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import {
  OPENAI_DEFAULT_BASE_URL,
  normalizeOpenAIImageModel,
  OPENAI_IMAGE_MODES,
  type OpenAIImageInput,
  type OpenAIImageModel,
  type OpenAIImageView,
} from '#shared/media/openai-images.ts'
import { normalizeEndpoint } from '#shared/models/custom-models/normalize.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { isProtected, type KeyProtection } from '../../core/settings/key-protection.ts'
import { SettingsFileError } from '../../core/settings/settings-file.ts'

const FILE_NAME = 'openai-images.json'
const MAX_MODELS = 2000
const PRINTABLE = /^[!-~]*$/
const INVALID = 'Invalid OpenAI image settings'

/** `apiKey` is protected in the file, or plain text in one that an older version wrote. */
interface OpenAIImageSettings extends OpenAIImageInput {
  version: 1
}

const DEFAULTS: OpenAIImageSettings = {
  version: 1,
  mode: 'connection',
  baseUrl: OPENAI_DEFAULT_BASE_URL,
  models: [],
}
const DISABLED: OpenAIImageSettings = { ...DEFAULTS, mode: 'disabled' }

/** The connection that OpenAI's images use, apart from that of chat. */
export class OpenAIImageSettingsStore {
  #path: string
  #keys: Pick<KeyProtection, 'protect' | 'open'>
  #settings: OpenAIImageSettings | undefined
  #isUnreadable = false
  /** The stored key, when it couldn't be opened at the last try. */
  #lockedKey: string | undefined
  #queue = new KeyedQueue()

  constructor(dataDirectory: string, keys: Pick<KeyProtection, 'protect' | 'open'>) {
    this.#path = join(dataDirectory, FILE_NAME)
    this.#keys = keys
  }

  /** A damaged or newer file is left as it is, and nothing falls back to the chat key, which it may rule out. */
  async load(): Promise<void> {
    this.#isUnreadable = true
    const text = await readFile(this.#path, 'utf8').catch(ifMissing(undefined))
    if (text !== undefined) {
      // The parser's own message could quote the key.
      const value = parseJson(text)
      if (asRecord(value).version !== 1) throw new Error(INVALID)
      this.#settings = checkedSettings(value)
    }
    this.#isUnreadable = false
  }

  /** The person may have mended or removed the file since it was read. */
  async requireReadable(): Promise<void> {
    if (this.#isUnreadable) await this.#change(async () => {})
  }

  get(): Omit<OpenAIImageView, 'connectionAvailable' | 'connectionBaseUrl'> {
    const settings = this.#isUnreadable ? DISABLED : (this.#settings ?? DEFAULTS)
    const { mode, baseUrl, apiKey, models, outputFormat = 'webp' } = settings
    const configured = apiKey !== undefined && apiKey !== this.#lockedKey
    return { mode, baseUrl, configured, models: structuredClone(models), outputFormat }
  }

  /** The enabled models; `undefined` while nothing was ever saved, for the endpoint's own list to stand in. */
  models(): OpenAIImageModel[] | undefined {
    return this.#settings?.models.filter(({ enabled }) => enabled)
  }

  /** A separate connection. The stored key never goes to another address than its own. */
  async source(address?: unknown, givenKey?: string): Promise<{ baseUrl: string; apiKey: string }> {
    const baseUrl = normalizeEndpoint(address ?? this.get().baseUrl)
    const apiKey = trimmedText(givenKey) || (await this.#openKey(baseUrl))
    if (!apiKey) throw new Error('Enter an image API key for this Base URL')
    if (!PRINTABLE.test(apiKey))
      throw withCode(
        'api_key_invalid',
        new Error('Image API key must contain only printable ASCII characters'),
      )
    return { baseUrl, apiKey }
  }

  update(value: unknown): Promise<void> {
    return this.#change(async () => {
      const { version, mode, baseUrl, apiKey: givenKey, models, outputFormat } = checkedSettings(value)
      if (mode === 'separate') await this.source(baseUrl, givenKey)
      const apiKey = givenKey ? await this.#keys.protect(givenKey) : await this.#keptKey(baseUrl)
      await this.#write({ version, mode, baseUrl, apiKey, models, outputFormat })
    })
  }

  /** Forgets the key and the models. Images are off afterwards, rather than falling back to the chat key. */
  disable(): Promise<void> {
    return this.#change(() => this.#write(DISABLED))
  }

  /** Deletes the file, and gives the step that puts it back. */
  clear(): Promise<() => Promise<void>> {
    return this.#change(async () => {
      const before = this.#settings
      await rm(this.#path, { force: true })
      this.#settings = undefined
      return () => this.#change(async () => before && this.#write(before))
    })
  }

  #change<Result>(change: () => Promise<Result>) {
    return this.#queue.run(FILE_NAME, async () => {
      if (this.#isUnreadable) {
        await this.load().catch((cause: unknown) => {
          const sentence = `OpenAI image settings cannot be read. Fix or remove ${FILE_NAME} and try again.`
          throw new SettingsFileError(sentence, { cause })
        })
      }
      return change()
    })
  }

  async #write(settings: OpenAIImageSettings) {
    await writeFileAtomic(this.#path, `${JSON.stringify(settings, undefined, 2)}\n`, { mode: 0o600 })
    this.#settings = settings
  }

  #storedKey(baseUrl: string) {
    return this.#settings?.baseUrl === baseUrl ? this.#settings.apiKey : undefined
  }

  async #openKey(baseUrl: string) {
    const stored = this.#storedKey(baseUrl)
    if (!stored) return undefined
    const key = await this.#keys.open(stored)
    this.#lockedKey = key === undefined ? stored : undefined
    return key
  }

  async #keptKey(baseUrl: string) {
    const stored = this.#storedKey(baseUrl)
    return stored && !isProtected(stored) ? this.#keys.protect(stored) : stored
  }
}

function checkedSettings(value: unknown): OpenAIImageSettings {
  if (!isRecord(value)) throw new Error(INVALID)
  const { mode, apiKey = '', outputFormat = 'webp' } = value
  if (!isOneOf(OPENAI_IMAGE_MODES, mode)) throw new Error('Choose an image connection')
  const baseUrl = normalizeEndpoint(value.baseUrl)
  if (typeof apiKey !== 'string' || !PRINTABLE.test(apiKey.trim())) throw new Error('Invalid image API key')
  if (!Array.isArray(value.models) || value.models.length > MAX_MODELS)
    throw new Error(`Provide up to ${countText(MAX_MODELS)} image models`)
  const models = value.models.map(normalizeOpenAIImageModel)
  if (new Set(models.map(({ id }) => id)).size < models.length)
    throw new Error('Image model IDs must be unique')
  if (!isOneOf(IMAGE_OUTPUT_FORMATS, outputFormat)) throw new Error('Choose an image format')
  return {
    version: 1,
    mode,
    baseUrl,
    apiKey: apiKey.trim() || undefined,
    models,
    outputFormat: outputFormat === 'endpoint' ? outputFormat : undefined,
  }
}
