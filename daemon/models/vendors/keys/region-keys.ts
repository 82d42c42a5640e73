/*
 * Stores the keys of a vendor with two regions as two fields of one JSON file, and names those
 * fields for two vendors. A region is turned into its field name, and the KeyFile does the
 * reading, protecting and queued writing. Load a store before changing it, because each change
 * copies the content in memory, including fields unknown here. Stores given the same `writes`
 * share one order of changes.
 */
import { join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import type { VendorKeyState } from '#shared/media/vendors-api.ts'
import type { MinimaxProviderId, SeedanceProviderId } from '#shared/media/vendors.ts'
import type { SettingsWrites } from '../../../core/settings/settings-writes.ts'
import {
  checkedKey,
  isOptionalText,
  KeyFile,
  mapFields,
  readKeyJson,
  unreadableSettings,
  type KeyFileNeeds,
} from './key-file.ts'

interface RegionFile<Region extends string> {
  vendor: string
  fileName: string
  /** The field that holds each region's key. */
  fields: Record<Region, string>
}

/** The keys of a vendor with two regions. Fields that it doesn't know are kept. */
export class RegionKeyStore<Region extends string> {
  #fields: Record<Region, string>
  #file: KeyFile<Record<string, unknown>>

  constructor(
    { dataDirectory, keyProtection }: KeyFileNeeds,
    writes: SettingsWrites | undefined,
    file: RegionFile<Region>,
  ) {
    const path = join(dataDirectory, file.fileName)
    const keyFields = Object.values<string>(file.fields)
    // Names the path and nothing from the content, as this message can be shown while the file
    // holds plain keys.
    const invalid = `Invalid ${file.vendor} settings: ${path}`
    this.#fields = file.fields
    this.#file = new KeyFile<Record<string, unknown>>({
      path,
      keyProtection,
      writes,
      empty: { version: 1 },
      unreadable: unreadableSettings(file.vendor),
      mapKeys: (content, map) => mapFields(content, keyFields, map),
      async read() {
        const value = await readKeyJson(path, invalid)
        if (value === undefined) return undefined
        // One key field that isn't a text refuses the whole file, so the other region's key isn't
        // available either. An absent field is fine.
        if (
          isRecord(value) &&
          value.version === 1 &&
          keyFields.every((field) => isOptionalText(value[field]))
        )
          return value
        throw new Error(invalid)
      },
    })
  }

  load(): Promise<void> {
    return this.#file.load()
  }

  get(region: Region): VendorKeyState {
    return { configured: this.key(region) !== undefined }
  }

  key(region: Region): string | undefined {
    // The cast holds because `read` lets only a text or nothing into a key field, and `update`
    // puts in a text.
    return this.#file.key(this.#file.content[this.#fields[region]] as string | undefined)
  }

  async update(region: Region, entered: string): Promise<VendorKeyState> {
    const key = checkedKey(entered, 'API key must contain only printable ASCII characters')
    // Spreads the content passed in by the queue, not one read earlier, so saves of both regions
    // at once are both kept.
    await this.#file.update(async (content, protect) => ({
      ...content,
      [this.#fields[region]]: await protect(key),
    }))
    return this.get(region)
  }

  clear(region: Region): Promise<void> {
    return this.#file.update((content) => {
      const rest = Object.entries(content).filter(([field]) => field !== this.#fields[region])
      // `version` is always among what is left of a loaded file. `version` and `cnApiKey` without
      // `cnApiKey` leave one entry, so the file is removed; with the other key or an unknown field
      // there are two, and it is written.
      return rest.length > 1 ? Object.fromEntries(rest) : undefined
    })
  }
}

/** The key of Volcengine Ark serves Seedream's pictures too. */
export class SeedanceSettingsStore extends RegionKeyStore<SeedanceProviderId> {
  constructor(needs: KeyFileNeeds, writes?: SettingsWrites) {
    const fields = { 'volcengine-ark': 'volcengineApiKey', 'byteplus-modelark': 'byteplusApiKey' }
    super(needs, writes, { vendor: 'Seedance', fileName: 'seedance.json', fields })
  }
}

export class MinimaxSettingsStore extends RegionKeyStore<MinimaxProviderId> {
  constructor(needs: KeyFileNeeds, writes?: SettingsWrites) {
    const fields = { 'minimax-video-cn': 'cnApiKey', 'minimax-video-global': 'globalApiKey' }
    super(needs, writes, { vendor: 'MiniMax', fileName: 'minimax.json', fields })
  }
}
