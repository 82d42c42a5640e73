/*
 * Stores one key per vendor in a file named after the provider, through a KeyFile that protects,
 * queues and opens it. A load turns the file into a version and a key, or into the empty content
 * when there is no file or it may be replaced. Saving writes a whole new content, and clearing
 * removes the file.
 */
import { join } from 'node:path'
import { asRecord } from '#shared/core/record.ts'
import type { VendorKeyState } from '#shared/media/vendors-api.ts'
import { ELEVENLABS_PROVIDER_ID, ELEVENLABS_PROVIDER_NAME } from '#shared/media/vendors.ts'
import {
  checkedKey,
  isOptionalText,
  KeyFile,
  mapFields,
  readKeyJson,
  unreadableSettings,
  type KeyFileNeeds,
} from './key-file.ts'

interface Content {
  version: 1
  apiKey?: string
}

/** The one key of a vendor. A file of another version holds no key, and the next save replaces it. */
export class MediaProviderKeyStore {
  /**
   * Read when a load runs, not in the constructor: a subclass sets its own value only after
   * `super` returns, so the constructor would still see `true`.
   */
  protected readonly replacesOtherContent: boolean = true
  #name: string
  #file: KeyFile<Content>

  constructor({ dataDirectory, keyProtection }: KeyFileNeeds, providerId: string, name: string) {
    const path = join(dataDirectory, `${providerId}.json`)
    const invalid = `Invalid ${name} settings`
    this.#name = name
    this.#file = new KeyFile<Content>({
      path,
      keyProtection,
      empty: { version: 1 },
      unreadable: unreadableSettings(name),
      mapKeys: (content, map) => mapFields(content, ['apiKey'], map),
      read: async () => {
        const value = await readKeyJson(path, invalid)
        const { version, apiKey } = asRecord(value)
        // Only these two fields are taken over; others in the file are gone after the next write.
        if (version === 1 && isOptionalText(apiKey)) return { version, apiKey }
        // A missing file counts as empty for every store here. JSON `null` fails for each of them,
        // and another version fails only where it must not be replaced.
        if (value === undefined || (value !== null && this.replacesOtherContent)) return undefined
        throw new Error(invalid)
      },
    })
  }

  load(): Promise<void> {
    return this.#file.load()
  }

  get(): VendorKeyState {
    return { configured: this.key() !== undefined }
  }

  key(): string | undefined {
    return this.#file.key(this.#file.content.apiKey)
  }

  async update(entered: string): Promise<VendorKeyState> {
    const key = checkedKey(entered, `${this.#name} API key is invalid`)
    // The old content is ignored, so a file of another version is replaced as a whole.
    await this.#file.update(async (_content, protect) => ({ version: 1, apiKey: await protect(key) }))
    return this.get()
  }

  clear(): Promise<void> {
    return this.#file.update(() => undefined)
  }
}

/** Counts a file of another version as damaged, and leaves it. */
export class ElevenLabsSettingsStore extends MediaProviderKeyStore {
  protected override readonly replacesOtherContent = false

  constructor(needs: KeyFileNeeds) {
    super(needs, ELEVENLABS_PROVIDER_ID, ELEVENLABS_PROVIDER_NAME)
  }
}
