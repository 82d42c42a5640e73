import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { PLUGIN_MEDIA_KINDS, type PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import { pluginMediaModelProblem } from '#shared/plugins/manifest/media-models.ts'
import type {
  PluginAudioModel,
  PluginImageModel,
  PluginModel3D,
  PluginVideoModel,
} from '#shared/plugins/manifest/media-schema.ts'
import type { SavedModel3DDefinition } from '#shared/plugins/media-models-api.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { isMissing } from '../../../core/files/if-missing.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'

const MAX_DEFINITIONS = 2000
const MEND = ' Fix or remove the file to change which models are on.'

/** What generates, by kind. */
export interface GenerationModels {
  image: PluginImageModel
  video: PluginVideoModel
  audio: PluginAudioModel
  '3d': PluginModel3D
}

/** The person's choice among the models of one provider and kind. */
export interface PluginMediaModelChoice<Kind extends PluginMediaKind = PluginMediaKind> {
  /** Discovered models that are on. */
  added: GenerationModels[Kind][]
  /** Ids of declared or saved models that are off. */
  hidden: string[]
  /** Only 3D models have definitions. */
  definitions?: SavedModel3DDefinition[]
}

/** A refused change of a provider's models, with the status to answer it with. */
export class PluginMediaModelChoiceError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 400, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

/** The file's content. Members that this version doesn't know are kept. */
interface Stored {
  version: 2
  providers: Record<string, Record<string, unknown>>
}

/** `plugin-media-models.json` in the data folder. What can't be read is never written over. */
export class PluginMediaModelChoices {
  #path: string
  #queue = new KeyedQueue()
  #stored: Stored = { version: 2, providers: {} }
  #loading: Promise<void> | undefined
  /** Why the file can't be used. */
  #problem: string | undefined

  constructor(dataDirectory: string) {
    this.#path = join(dataDirectory, 'plugin-media-models.json')
  }

  async get<Kind extends PluginMediaKind>(
    providerId: string,
    kind: Kind,
  ): Promise<PluginMediaModelChoice<Kind>> {
    await this.#load()
    if (this.#problem) throw new PluginMediaModelChoiceError(this.#problem, 409)
    return this.#choice(providerId, kind)
  }

  /** Changes run one after another, each on the outcome of the one before it. */
  update<Kind extends PluginMediaKind>(
    providerId: string,
    kind: Kind,
    change: (choice: PluginMediaModelChoice<Kind>) => PluginMediaModelChoice<Kind>,
  ): Promise<void> {
    return this.#queue.run('choices', async () => {
      await this.#load()
      if (this.#problem) throw new PluginMediaModelChoiceError(this.#problem + MEND, 409)
      const { added, hidden, definitions } = change(this.#choice(providerId, kind))
      const provider = this.#stored.providers[providerId]
      const choice = { ...asRecord(provider?.[kind]), added, hidden, ...(definitions && { definitions }) }
      const providers = { ...this.#stored.providers, [providerId]: { ...provider, [kind]: choice } }
      const text = JSON.stringify({ ...this.#stored, providers }, null, 2)
      const next = parseStored(text)
      if (!next) throw new PluginMediaModelChoiceError('The updated model choices are invalid.')
      await this.#write(text)
      this.#stored = next
    })
  }

  #choice<Kind extends PluginMediaKind>(providerId: string, kind: Kind): PluginMediaModelChoice<Kind> {
    const stored = this.#stored.providers[providerId]?.[kind] as PluginMediaModelChoice<Kind> | undefined
    const { added = [], hidden = [], definitions } = structuredClone(stored) ?? {}
    return { added, hidden, ...(kind === '3d' && definitions && { definitions }) }
  }

  #load(): Promise<void> {
    return (this.#loading ??= this.#read())
  }

  async #read() {
    const text = await readFile(this.#path, 'utf8').catch((error: unknown) => {
      if (!isMissing(error)) this.#problem = `${this.#path} can't be read.`
      return undefined
    })
    if (text === undefined) return
    const stored = parseStored(text)
    if (!stored) {
      this.#problem = `${this.#path} isn't a file this version of Brivalto can read.`
      return
    }
    // Version 1 had no saved definitions. Legacy: before beta.5.7.
    if (asRecord(parseJson(text)).version === 1) await this.#write(JSON.stringify(stored, null, 2))
    this.#stored = stored
  }

  #write(text: string) {
    return writeFileAtomic(this.#path, `${text}\n`, { mode: 0o644 }) // it holds no secret
  }
}

/** Refuses the file as a whole: a choice that was dropped would be lost with the next change. */
function parseStored(text: string): Stored | undefined {
  const value = parseJson(text)
  if (!isRecord(value) || !isRecord(value.providers)) return undefined
  const { version, providers } = value
  if (version !== 1 && version !== 2) return undefined
  const isValid = Object.values(providers).every(
    (provider) =>
      isRecord(provider) &&
      PLUGIN_MEDIA_KINDS.every((kind) => !(kind in provider) || isChoice(kind, provider[kind], version)),
  )
  return isValid ? ({ ...value, version: 2 } as unknown as Stored) : undefined
}

function isChoice(kind: PluginMediaKind, choice: unknown, version: 1 | 2) {
  if (!isRecord(choice)) return false
  const { added, hidden } = choice
  return (
    Array.isArray(added) &&
    added.every((model) => !pluginMediaModelProblem(kind, model)) &&
    Array.isArray(hidden) &&
    hidden.every((id) => typeof id === 'string') &&
    (kind !== '3d' || !('definitions' in choice) || (version === 2 && areDefinitions(choice.definitions)))
  )
}

function areDefinitions(value: unknown): boolean {
  if (!Array.isArray(value) || value.length > MAX_DEFINITIONS) return false
  const ids = value.map((definition) => asRecord(asRecord(definition).model).id)
  return new Set(ids).size === ids.length && value.every(isDefinition)
}

function isDefinition(value: unknown) {
  if (!isRecord(value) || Object.keys(value).length !== 2 || typeof value.custom !== 'boolean') return false
  return !pluginMediaModelProblem('3d', value.model)
}
