import { createHash } from 'node:crypto'
import { errorMessage } from '#shared/core/error-message.ts'
import { asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import { pluginMediaModelProblem } from '#shared/plugins/manifest/media-models.ts'
import type {
  MediaModelList,
  MediaModelListRow,
  SavedModel3DDefinition,
} from '#shared/plugins/media-models-api.ts'
import { localizePluginString } from '#shared/plugins/plugin-package.ts'
import type { MediaAdapters } from '../adapters.ts'
import type { AdapterNetwork } from '../network/index.ts'
import {
  offeredProviders,
  processingId,
  providerName,
  type MediaPlugins,
  type MediaProviderItem,
} from '../provider-items.ts'
import { catalogEntry } from './catalog-models.ts'
import {
  PluginMediaModelChoiceError,
  type GenerationModels,
  type PluginMediaModelChoice,
  type PluginMediaModelChoices,
} from './choices.ts'

/** A vendor may list its models over many pages. */
const LIST_CPU_MS = 10_000
const LIST_CALL_MS = 5 * 60_000
const LIST_MAX_MODELS = 2000

interface Listing<Kind extends PluginMediaKind> {
  models: GenerationModels[Kind][]
  at: string
  skipped: number
}

interface Needs {
  plugins: MediaPlugins
  adapters: MediaAdapters
  network: AdapterNetwork
  choices: PluginMediaModelChoices
  log: (pluginId: string, line: string) => void
}

/** Which models a plugin's provider has, and which of them the person has turned on. */
export class PluginMediaModels {
  readonly choices: PluginMediaModelChoices
  #needs: Needs
  /** What vendors last listed, by provider, kind and package. Lost when the service stops. */
  #listings = new Map<string, Listing<PluginMediaKind>>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.choices = needs.choices
  }

  /** The models that a request may use. */
  async usable<Kind extends PluginMediaKind>(
    item: MediaProviderItem,
    kind: Kind,
  ): Promise<GenerationModels[Kind][]> {
    const choice = await this.choices.get(item.id, kind)
    const own = ownModels(item, kind, choice)
    const taken = new Set([processingId(item, kind), ...own.map(({ id }) => id)])
    const added = item.media[kind]?.discoverModels ? choice.added.filter(({ id }) => !taken.has(id)) : []
    return [...own.filter(({ id }) => !choice.hidden.includes(id)), ...added]
  }

  /** The provider that makes this kind. */
  async provider(providerId: string, kind: PluginMediaKind): Promise<MediaProviderItem> {
    const item = (await offeredProviders(this.#needs.plugins)).find(({ id }) => id === providerId)
    if (item?.media[kind]) return item
    const made = kind === '3d' ? '3D models' : kind
    throw new PluginMediaModelChoiceError(`${providerId} doesn't make ${made}, or its key isn't set`, 404)
  }

  async listModels(
    providerId: string,
    kind: PluginMediaKind,
    { refresh = false } = {},
  ): Promise<MediaModelList> {
    const item = await this.provider(providerId, kind)
    const discoverable = item.media[kind]!.discoverModels === true
    if (refresh && discoverable) await this.#discover(item, kind)
    const choice = await this.choices.get(providerId, kind)
    const listing = discoverable ? this.#listings.get(listKey(item, kind)) : undefined
    const editor = kind === '3d' &&
      item.media['3d']?.editableModels && {
        revision: editorRevision(item, choice),
        templates: item.media['3d'].models.map((model) => ({
          ...model,
          ...(model.title && { title: localizePluginString(item.entry, model.title, 'en') }),
        })),
      }
    return {
      kind,
      discoverable,
      ...(editor && { editor }),
      ...(listing && { listedAt: listing.at, ...(listing.skipped > 0 && { skipped: listing.skipped }) }),
      models: modelRows(item, kind, choice, discoverable ? (listing?.models ?? []) : undefined),
    }
  }

  async setModelsShown(
    providerId: string,
    kind: PluginMediaKind,
    ids: readonly string[],
    shown: boolean,
  ): Promise<MediaModelList> {
    const item = await this.provider(providerId, kind)
    if (shown && ids.some((id) => id === processingId(item, kind)))
      throw new PluginMediaModelChoiceError(
        'The processing connection cannot be enabled as a generation model',
        409,
      )
    const listing = item.media[kind]!.discoverModels ? this.#listings.get(listKey(item, kind)) : undefined
    await this.choices.update(providerId, kind, (choice) => {
      const own = new Set(ownModels(item, kind, choice).map(({ id }) => id))
      const changed = new Set(ids)
      if (!shown) {
        const isOff = (id: string) => changed.has(id) && !own.has(id)
        const hidden = [...new Set([...choice.hidden, ...ids.filter((id) => own.has(id))])]
        return { ...choice, hidden, added: choice.added.filter(({ id }) => !isOff(id)) }
      }
      const hidden = choice.hidden.filter((id) => !(changed.has(id) && own.has(id)))
      const isOn = new Set([...own, ...choice.added.map(({ id }) => id)])
      const turnedOn = [...changed]
        .filter((id) => !isOn.has(id))
        .map((id) => {
          const model = listing?.models.find((each) => each.id === id)
          if (model) return model
          throw new PluginMediaModelChoiceError(
            `${id} isn't among the models ${providerName(item)} listed. List them again.`,
            409,
          )
        })
      return { ...choice, hidden, added: [...choice.added, ...turnedOn] }
    })
    return this.listModels(providerId, kind)
  }

  /** Has the adapter list the vendor's models. */
  async #discover(item: MediaProviderItem, kind: PluginMediaKind) {
    const { adapters, network, log } = this.#needs
    const fail = (why: string, cause?: unknown) =>
      new PluginMediaModelChoiceError(`${providerName(item)} couldn't list its models: ${why}`, 502, {
        cause,
      })
    await adapters.source(item, PluginMediaModelChoiceError)
    const answer = await adapters
      .run(item, {
        kind,
        step: 'models',
        args: [],
        fetch: (request, signal) => network.fetch(item, request, { signal }),
        cpuMs: LIST_CPU_MS,
        callMs: LIST_CALL_MS,
        Failure: PluginMediaModelChoiceError,
      })
      .catch((error: unknown) => {
        throw fail(errorMessage(error), error)
      })
    const { models: listed, error } = asRecord(answer)
    if (!Array.isArray(listed)) throw fail(typeof error === 'string' ? error : 'it returned no models')

    const taken = new Set<unknown>([processingId(item, kind)])
    const models = listed.slice(0, LIST_MAX_MODELS).filter((model: unknown) => {
      const id = isRecord(model) && typeof model.id === 'string' ? model.id : undefined
      const problem = pluginMediaModelProblem(kind, model)
      if (problem) log(item.entry.id, `Listed ${kind} model ${id ?? 'without an id'} left out: ${problem}`)
      if (problem || taken.has(id)) return false
      taken.add(id)
      return true
    })
    const skipped = listed.length - models.length
    this.#listings.set(listKey(item, kind), { models, at: new Date().toISOString(), skipped })
  }
}

/** Changes with the package and with the choice, so that an edit of an outdated list is refused. */
export function editorRevision({ entry }: MediaProviderItem, choice: PluginMediaModelChoice): string {
  return createHash('sha256')
    .update(JSON.stringify([entry.digest, choice]))
    .digest('hex')
}

/** The declared models with the person's edits, and the models that they added. */
function ownModels<Kind extends PluginMediaKind>(
  item: MediaProviderItem,
  kind: Kind,
  choice: PluginMediaModelChoice,
): GenerationModels[Kind][] {
  const declared = (item.media[kind]?.models ?? []) as GenerationModels[Kind][]
  const definitions = savedDefinitions(item, kind, choice).map(({ model }) => model as GenerationModels[Kind])
  const isDeclared = ({ id }: { id: string }) => declared.some((model) => model.id === id)
  return [
    ...declared.map((model) => definitions.find(({ id }) => id === model.id) ?? model),
    ...definitions.filter((model) => !isDeclared(model)),
  ]
}

/** Refuses definitions that this version of the plugin can't use, rather than generating with something else. */
function savedDefinitions(
  item: MediaProviderItem,
  kind: PluginMediaKind,
  { definitions = [] }: PluginMediaModelChoice,
): SavedModel3DDefinition[] {
  if (definitions.length > 0 && !(kind === '3d' && item.media['3d']?.editableModels))
    throw new PluginMediaModelChoiceError(
      'This plugin version cannot use the saved model definitions. Update the plugin to continue.',
      409,
    )
  const reserved = processingId(item, kind)
  if (definitions.some(({ model }) => model.id === reserved))
    throw new PluginMediaModelChoiceError(
      "A saved generation model conflicts with the plugin's processing connection.",
      409,
    )
  return definitions
}

/** Each id once: what the plugin and the person declare, then what the vendor lists. */
function modelRows(
  item: MediaProviderItem,
  kind: PluginMediaKind,
  choice: PluginMediaModelChoice,
  /** Undefined when the vendor can't be asked. */
  listed: { id: string }[] | undefined,
): MediaModelListRow[] {
  const isDefault = (id: string) => item.media[kind]!.models.some((model) => model.id === id)
  const editable = kind === '3d' && item.media['3d']?.editableModels
  const own = ownModels(item, kind, choice)
  const candidates = [
    ...own.map((model) => ({ model, shown: !choice.hidden.includes(model.id) })),
    ...(listed ? choice.added : []).map((model) => ({ model, shown: true })),
    ...(listed ?? []).map((model) => ({ model: model as GenerationModels[PluginMediaKind], shown: false })),
  ]
  const taken = new Set([processingId(item, kind)])
  return candidates.flatMap(({ model, shown }) => {
    if (taken.has(model.id)) return []
    taken.add(model.id)
    const saved = choice.definitions?.find((definition) => definition.model.id === model.id)
    const { id, name } = catalogEntry(item, model)
    const row = definedOnly({
      id,
      name,
      description: model.description && localizePluginString(item.entry, model.description, 'en'),
      default: isDefault(id),
      shown,
    })
    if (!editable) return [row]
    const definition = model as GenerationModels['3d']
    return [{ ...row, definition, custom: saved?.custom ?? false, edited: saved !== undefined }]
  })
}

function listKey({ id, entry }: MediaProviderItem, kind: PluginMediaKind) {
  return [id, kind, entry.digest].join('\0')
}
