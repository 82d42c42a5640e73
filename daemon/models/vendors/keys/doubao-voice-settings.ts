/*
 * Keeps the keys of two speech services and one default voice in a single JSON file, and folds the
 * older file of each service into it. A load checks the new file, then the older ones, and hands
 * one merged content to the KeyFile, which opens the keys and later answers lookups from memory.
 * Changes are built from that content in the KeyFile's queue, so a load has to come first: a
 * change without one would start from the empty content and write over the file.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isOneOf } from '#shared/core/outside-values.ts'
import { definedOnly, isRecord } from '#shared/core/record.ts'
import { isVoiceId } from '#shared/media/audio/audio.ts'
import type { DoubaoSpeechSettings } from '#shared/media/vendors-api.ts'
import { DOUBAO_SERVICES, type DoubaoService } from '#shared/media/vendors.ts'
import { checkedKey, isOptionalText, KeyFile, mapFields, readKeyJson, type KeyFileNeeds } from './key-file.ts'

const INVALID = 'Invalid Doubao Voice settings'
/** What each service's own file could hold beside its version, before the two became one connection. */
const LEGACY_FIELDS = { 'volcengine-tts': ['apiKey', 'defaultVoiceId'], 'volcengine-seed-audio': ['apiKey'] }

/** Fields that it doesn't know are kept. */
interface Content {
  version: 1
  /** A service's own key; `null` for none, whatever `apiKey` holds. */
  services: Partial<Record<DoubaoService, string | null>>
  /** The key of every service without an entry. */
  apiKey?: string
  defaultVoiceId?: string
}

type LegacyContent = Pick<Content, 'apiKey' | 'defaultVoiceId'>

/** The key and the default voice of Doubao Speech. */
export class DoubaoVoiceSettingsStore {
  #dataDirectory: string
  #file: KeyFile<Content>
  /**
   * Set by each read of the disk, so `load` knows afterwards whether there is anything to merge
   * and remove.
   */
  #hasLegacyFiles = false

  constructor({ dataDirectory, keyProtection }: KeyFileNeeds) {
    const path = join(dataDirectory, 'doubao-voice.json')
    this.#dataDirectory = dataDirectory
    this.#file = new KeyFile<Content>({
      path,
      keyProtection,
      empty: { version: 1, services: {} },
      unreadable: 'Doubao Voice settings cannot be overwritten after an unreadable load',
      read: () => this.#readMerged(path),
      // `mapFields` maps texts only, so a `null` entry passes through unchanged and still means
      // "no key".
      mapKeys: async (content, map) => ({
        ...(await mapFields(content, ['apiKey'], map)),
        services: await mapFields(content.services, DOUBAO_SERVICES, map),
      }),
    })
  }

  /** Also merges the older files, and removes them last, so a kill loses nothing. Legacy: before beta.5.0. */
  async load(): Promise<void> {
    await this.loadReadOnly()
    if (!this.#hasLegacyFiles) return
    // A change that changes nothing still protects plain keys and writes the merged content. When
    // the write fails, the rejection ends `load` here and the older files stay.
    await this.#file.update((content) => content)
    await Promise.all(DOUBAO_SERVICES.map((service) => rm(this.#legacyPath(service), { force: true })))
  }

  /** Gives the same keys and voice as `load`, and changes nothing on disk. */
  loadReadOnly(): Promise<void> {
    return this.#file.load()
  }

  get(): DoubaoSpeechSettings {
    // Keys are compared once opened, and one that can't be opened drops out. Two services on "a"
    // give a set of 1, so configured but not distinct; "a" and "b" give 2, so both.
    const keys = new Set(DOUBAO_SERVICES.flatMap((service) => this.key(service) ?? []))
    const defaultVoiceId = this.defaultVoiceId()
    return {
      configured: keys.size > 0,
      distinctKeys: keys.size > 1,
      ...(defaultVoiceId && { defaultVoiceId }),
    }
  }

  key(service: DoubaoService): string | undefined {
    const { services, apiKey } = this.#file.content
    // Only a missing entry falls back to the shared key. With `apiKey` "x" and `null` for one
    // service, that service has no key and the other has "x". An entry that can't be opened
    // doesn't fall back either.
    return this.#file.key(services[service] === undefined ? apiKey : services[service])
  }

  defaultVoiceId(): string | undefined {
    return this.#file.content.defaultVoiceId
  }

  /** Makes it the key of both services. */
  async update(entered: string): Promise<DoubaoSpeechSettings> {
    const key = checkedKey(entered, 'Doubao API key must contain printable ASCII characters only')
    // The entries have to go, because a service's own entry, even `null`, would win over the new
    // shared key.
    await this.#file.update(async (content, protect) => ({
      ...content,
      apiKey: await protect(key),
      services: {},
    }))
    return this.get()
  }

  /** The default voice stays. */
  clear(): Promise<void> {
    // `JSON.stringify` leaves out a field that is undefined, so the file stays but no longer holds
    // a key.
    return this.#file.update((content) => ({ ...content, apiKey: undefined, services: {} }))
  }

  setDefaultVoice(entered: string | null): Promise<void> {
    const defaultVoiceId = entered?.trim()
    // The checks run inside the queued change, so they see a key whose saving was queued just
    // before. Run outside, they would refuse a voice chosen right after the key.
    return this.#file.update((content) => {
      if (defaultVoiceId !== undefined && !isVoiceId(defaultVoiceId))
        throw new Error('Doubao Speaker ID is invalid')
      // Removing the voice passes `null`, which arrives here as undefined and needs no key.
      if (defaultVoiceId && !this.key('volcengine-tts'))
        throw new Error('Connect Doubao speech synthesis before choosing a voice')
      return { ...content, defaultVoiceId }
    })
  }

  async #readMerged(path: string): Promise<Content | undefined> {
    const current = await readObject(path)
    if (current !== undefined && !isContent(current)) throw new Error(INVALID)
    const speech = await this.#readLegacy('volcengine-tts')
    const seedAudio = await this.#readLegacy('volcengine-seed-audio')
    this.#hasLegacyFiles = speech !== undefined || seedAudio !== undefined
    if (!this.#hasLegacyFiles) return current
    // Keys in the new file win as a whole over the older ones, which may be left from a load that
    // was cut short after its write. An empty older key counts as none.
    const content = current ?? mergedKeys(speech?.apiKey || undefined, seedAudio?.apiKey || undefined)
    // The voice is filled in separately: the older one is used only where the new file names none.
    return { ...content, defaultVoiceId: content.defaultVoiceId ?? (speech?.defaultVoiceId || undefined) }
  }

  async #readLegacy(service: DoubaoService): Promise<LegacyContent | undefined> {
    const value = await readObject(this.#legacyPath(service))
    if (!value) return undefined
    const { version, ...fields } = value
    // An unexpected field refuses the file instead of being dropped, since `load` removes the file
    // once it is merged.
    const isKnown = ([field, text]: [string, unknown]) =>
      LEGACY_FIELDS[service].includes(field) && isOptionalText(text)
    if (version !== 1 || !Object.entries(fields).every(isKnown))
      throw new Error('Unsupported legacy Doubao Voice settings')
    return fields
  }

  #legacyPath(service: DoubaoService) {
    return join(this.#dataDirectory, `${service}.json`)
  }
}

async function readObject(path: string) {
  const value = await readKeyJson(path, INVALID)
  if (value === undefined || isRecord(value)) return value
  throw new Error(`${INVALID}: ${path}`)
}

function isContent(value: Record<string, unknown>): value is Record<string, unknown> & Content {
  const { version, services, apiKey, defaultVoiceId } = value
  // An entry for an unknown service makes the whole content invalid, while unknown fields beside
  // `services` pass.
  const isEntry = ([service, key]: [string, unknown]) =>
    isOneOf(DOUBAO_SERVICES, service) && (key === null || isOptionalText(key))
  return (
    version === 1 &&
    isRecord(services) &&
    Object.entries(services).every(isEntry) &&
    isOptionalText(apiKey) &&
    isOptionalText(defaultVoiceId)
  )
}

/**
 * Equal keys become one shared key without entries; "a" and "b" become two entries and no shared
 * key. The comparison is of the stored texts, unopened.
 */
function mergedKeys(speechKey: string | undefined, seedAudioKey: string | undefined): Content {
  if (speechKey && speechKey === seedAudioKey) return { version: 1, apiKey: speechKey, services: {} }
  return {
    version: 1,
    services: definedOnly({ 'volcengine-tts': speechKey, 'volcengine-seed-audio': seedAudioKey }),
  }
}
