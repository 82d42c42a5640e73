/*
 * Answers which media models a project's generation would use, which others are connected, and
 * what voices and animation actions they offer. Images and videos are resolved through the media
 * requests, audio through its catalogue, and 3D models through the tool runner; shared helpers
 * then describe, search and page the lists. Kinds turned off for the agent are handled in two
 * ways: the inspecting methods answer with a note, while the asserting ones throw the same
 * message. Settings are read through functions at each call, so their order doesn't matter.
 */
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { definedOnly } from '#shared/core/record.ts'
import { selectAudioModel, type AudioVoice } from '#shared/media/audio/audio-catalog.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import type { AudioRequest } from '#shared/media/audio/audio.ts'
import type { MediaCatalogEntry } from '#shared/media/media-catalog.ts'
import type { Model3DRig } from '#shared/media/model3d/model3d-catalog.ts'
import type { Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import { isSameModel, modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import type { ProviderAudio } from '../../media/audio/audio-generation.ts'
import { ignoredAudioOptions } from '../../media/audio/audio-options.ts'
import { ToolRunError } from '../../media/media-error.ts'
import { ignoredImageOptions, type ImageChoices, type MediaRequests } from '../../media/media-requests.ts'
import type { ProviderModels3D } from '../../media/model3d/provider-models3d.ts'
import type { MovedSelections, ToolRunner } from '../runner/index.ts'
import {
  describe3DModel,
  describeAudioModel,
  describeImageModel,
  describeVideoModel,
} from './model-descriptions.ts'

export const MEDIA_MODEL_QUERY = 'inspect_media_models'
/**
 * Page sizes bound how much one answer puts before the agent. Actions get a larger page, since
 * each is just an id, a name and perhaps a category, while a model comes with a whole description.
 */
const PAGE_SIZE = 12
const ACTION_PAGE_SIZE = 60
const MAX_VOICES = 40
const OFF_NAMES: Record<MediaModelUsage, string> = {
  image: 'images',
  video: 'videos',
  '3d': '3D models',
  speech: 'speech',
  'sound-effect': 'sound effects',
  music: 'music',
}

export interface MediaModelNeeds {
  projectId: string
  requests: Pick<MediaRequests, 'effective'>
  audio: Pick<ProviderAudio, 'catalog' | 'voices'>
  models3D: Pick<ProviderModels3D, 'catalog' | 'operationModels'>
  runner: Pick<ToolRunner, 'model3D' | 'animationActions'>
  /** The project's own. */
  defaults: () => Partial<Record<MediaModelUsage, ModelRef>>
  /** Whether the person turned this kind off for the agent. */
  off: (usage: MediaModelUsage) => boolean
  migrateAudio: MovedSelections['migratedAudioSelection']
}

type Media = 'image' | 'video' | 'audio'

/**
 * `search` and `offset` apply to the models, except for the operation 'animate', where they apply
 * to the actions.
 */
interface Query {
  model?: ModelRef
  search?: string
  offset?: number
  alternatives?: boolean
}

/** A connected model, with what the agent is told of it. */
interface Listed extends MediaCatalogEntry {
  description: object
}

/** Tells which models generation would use in one project. It keeps nothing, so a new setting holds at once. */
export class AgentMediaModels {
  #needs: MediaModelNeeds

  constructor(needs: MediaModelNeeds) {
    this.#needs = needs
  }

  assertOn(usage: MediaModelUsage) {
    if (this.#needs.off(usage)) throw new Error(generationOffMessage(usage))
  }

  /** Audio without a kind that its model makes could become any kind of that model, so each must be on. */
  async assertAudioOn({ model, kind }: { model?: ModelRef; kind?: AudioKind }) {
    // Example: a model makes sound effects and music, no kind is given and music is off. Both
    // kinds are checked, music is found, and the message advises to set the kind, because sound
    // effects would still be allowed.
    const usages = await this.#audioKinds(model, kind)
    const off = usages.find((each) => this.#needs.off(each))
    if (!off) return
    const advice = usages.length > 1 ? ' To make another kind this model makes, set kind.' : ''
    throw new Error(generationOffMessage(off) + advice)
  }

  async inspect(media: Media, query: Query & { kind?: AudioKind; voices?: string }, signal?: AbortSignal) {
    // Audio without a kind counts as speech for this check only. `#selection` still gets the
    // missing kind and lists models of every kind.
    const usage = media === 'audio' ? (query.kind ?? 'speech') : media
    if (this.#needs.off(usage)) return offAnswer(usage)

    const { models, ref } = await this.#selection(media, query.kind, signal)
    const describe = (wanted: ModelRef | undefined) =>
      models.find((each) => isSameModel(each, wanted))?.description
    // `effective` is null when nothing is selected, and a ref marked unavailable when the selected
    // model isn't connected. `model` is null when the one asked about isn't connected. An empty
    // `voices` string still asks for voices, hence the comparison with `undefined`.
    return {
      effective: describe(ref) ?? unavailable(ref),
      ...(query.model && { model: describe(query.model) ?? null }),
      ...alternatives(models, query),
      ...(query.voices !== undefined && (await this.#voices(query.model ?? ref, query.voices, signal))),
    }
  }

  async inspect3D(operation: Model3DOperation, query: Query & { rig?: Model3DRig }, signal?: AbortSignal) {
    if (this.#needs.off('3d')) return offAnswer('3d')

    // Without `query.model` the third entry is `undefined`, which `Promise.all` passes through, so
    // `named` tells whether a model was asked about.
    const [models, effective, named] = await Promise.all([
      this.#models3D(operation),
      this.#resolve3D(operation, undefined),
      query.model && this.#resolve3D(operation, query.model),
    ])
    const describe = ({ ref, model }: typeof effective) =>
      model ? describe3DModel(model, operation) : unavailable(ref)
    const answer = { effective: describe(effective), ...(named && { model: describe(named) }) }
    if (operation !== 'animate') return { ...answer, ...alternatives(models, query) }
    // Here `search` and `offset` belong to the actions, so the models can't be paged and are cut
    // at the first 12. Actions are left out when the model in question isn't connected; a named
    // model decides this even if the effective one is connected.
    return {
      ...answer,
      ...(query.alternatives && { models: models.slice(0, PAGE_SIZE).map(({ description }) => description) }),
      ...((named ?? effective).model && (await this.#actions(query, signal))),
    }
  }

  /** Every connected model, also of a kind that is off for the agent. For plugins that use the person's models. */
  async list(media: Media, kind?: AudioKind, signal?: AbortSignal) {
    const { models, ref } = await this.#selection(media, kind, signal)
    // A selected model that isn't connected is left out, so `default`, when present, is also among
    // `models`.
    const isConnected = models.some((model) => isSameModel(model, ref))
    return { ...(isConnected && { default: ref }), models: models.map(({ description }) => description) }
  }

  /** `undefined` when it isn't connected. */
  async videoModel(ref: ModelRef) {
    return (await this.#needs.requests.effective('video', ref)).model
  }

  /** Also true for a model that isn't connected, since what it makes isn't known. */
  async makesAudio(model: ModelRef, kind: AudioKind) {
    // The kind isn't passed to the lookup, so it can't sway which model is found before that model
    // is tested for it.
    return (await this.#audioModel(model, undefined))?.capabilities.produces.includes(kind) ?? true
  }

  /** The names of the request's dimensions that its model chooses itself. */
  async ignoredImageOptions(request: ImageChoices, signal?: AbortSignal): Promise<string[]> {
    // Without any dimension there is nothing to ignore, which saves resolving the model.
    if (!request.size && !request.resolution && !request.aspectRatio) return []
    const { requests, defaults } = this.#needs
    const { model } = await requests.effective('image', request.imageModel ?? defaults().image, signal)
    return model ? ignoredImageOptions(model, request) : []
  }

  async ignoredAudioOptions(request: Partial<AudioRequest>): Promise<string[]> {
    const model = await this.#audioModel(request.model, request.kind)
    return model ? ignoredAudioOptions(model, request) : []
  }

  async #selection(media: Media, kind: AudioKind | undefined, signal: AbortSignal | undefined) {
    const { requests, audio, defaults } = this.#needs
    if (media === 'image') {
      const { models, ref } = await requests.effective(media, defaults().image, signal)
      return { models: listed(models, describeImageModel), ref }
    }
    if (media === 'video') {
      const { models, ref } = await requests.effective(media, defaults().video, signal)
      return { models: listed(models, describeVideoModel), ref }
    }
    const catalog = await audio.catalog()
    // Without a kind, every model that makes at least one kind stays in the list.
    const models = catalog.models.filter(({ capabilities }) =>
      capabilities.produces.some((each) => !kind || each === kind),
    )
    const effective = await this.#audioModel(undefined, kind)
    return {
      models: listed(models, (model) => describeAudioModel(model, catalog)),
      ref: effective && modelRef(effective),
    }
  }

  async #voices(model: ModelRef | undefined, search: string, signal: AbortSignal | undefined) {
    // Voices are fetched from the model's provider, so without a model there is nobody to ask.
    if (!model) return { voices: [] }
    const { voices, nextPageToken } = await this.#needs.audio.voices(model.provider, { search }, signal)
    const isMatch = ({ name, labels = {} }: AudioVoice) => mentions([name, ...Object.values(labels)], search)
    // Not every provider searches, and one that does may know more of a voice than it tells.
    const [matches, others] = [voices.filter(isMatch), voices.filter((voice) => !isMatch(voice))]
    const found = [...matches, ...others].map(({ id, name, labels }) => definedOnly({ id, name, labels }))
    // Matches come first, so the cut at 40 drops other voices before them. With 45 found, 40 are
    // returned along with the hint; the hint also appears when the provider has a further page.
    const hasMore = nextPageToken !== undefined || found.length > MAX_VOICES
    return { voices: found.slice(0, MAX_VOICES), ...(hasMore && { moreVoices: 'Search for fewer.' }) }
  }

  async #audioModel(model: ModelRef | undefined, kind: AudioKind | undefined) {
    const { audio, defaults, migrateAudio } = this.#needs
    // A ref goes through `migrateAudio` first, so the selection works with the moved one. The
    // project's defaults are passed along for a request that names no model.
    return selectAudioModel(await audio.catalog(), migrateAudio(model, kind), kind, defaults())
  }

  /**
   * The kinds a request could turn into. An unknown model gives the requested kind, or speech. A
   * kind the model doesn't make narrows nothing: asking for music from a model that makes only
   * speech gives ['speech'].
   */
  async #audioKinds(model: ModelRef | undefined, kind: AudioKind | undefined): Promise<readonly AudioKind[]> {
    const produces = (await this.#audioModel(model, kind))?.capabilities.produces
    if (!produces) return [kind ?? 'speech']
    return kind && produces.includes(kind) ? [kind] : produces
  }

  async #models3D(operation: Model3DOperation) {
    const { models3D } = this.#needs
    const isGeneration = operation === 'image' || operation === 'text'
    const models = isGeneration ? (await models3D.catalog()).models : await models3D.operationModels()
    // A model that doesn't list its operations counts as one that only makes models from images.
    const able = models.filter(({ operations = ['image'] }) => operations.includes(operation))
    return listed(able, (model) => describe3DModel(model, operation))
  }

  #resolve3D(operation: Model3DOperation, model: ModelRef | undefined) {
    const { runner, projectId } = this.#needs
    // Status 503 is taken as nothing being connected and becomes an empty selection, which
    // `inspect3D` shows as null. Other errors go on to the caller.
    return runner.model3D(operation, model, projectId).catch((error: unknown) => {
      const isNothingConnected = error instanceof ToolRunError && error.statusCode === 503
      if (isNothingConnected) return { ref: undefined, model: undefined }
      throw error
    })
  }

  async #actions(
    { model, rig, search, offset }: Query & { rig?: Model3DRig },
    signal: AbortSignal | undefined,
  ) {
    const library = await this.#needs.runner.animationActions(model, rig, signal)
    const matches = library.filter(({ name, category, subCategory }) =>
      mentions([name, category, subCategory], search),
    )
    const { items, ...next } = page(matches, ACTION_PAGE_SIZE, offset)
    const actions = items.map(({ id, name, category }) =>
      definedOnly({ id, name, category: category || undefined }),
    )
    // `actionCount` is the number of all matches, not of this page. `next` holds `nextOffset` or
    // nothing.
    return { actionCount: matches.length, actions, ...next }
  }
}

export function generationOffMessage(usage: MediaModelUsage): string {
  return `Generating ${OFF_NAMES[usage]} is turned off in this project's settings, so nothing was generated. Don't retry or switch models: use files already in the project, asset_search when available, or placeholders made in code, and tell the user it is off.`
}

function offAnswer(usage: MediaModelUsage) {
  return { effective: null, generationOff: true, note: generationOffMessage(usage) }
}

function unavailable(ref: ModelRef | undefined) {
  return ref ? { ...modelRef(ref), unavailable: true } : null
}

/**
 * Keeps the catalogue fields beside the description, because `alternatives` searches names, ids
 * and providers. Only the description goes into answers.
 */
function listed<Model extends MediaCatalogEntry>(
  models: Model[],
  describe: (model: Model) => object,
): Listed[] {
  return models.map((model) => ({ ...model, description: describe(model) }))
}

function alternatives(models: Listed[], { search, offset, alternatives: isAsked }: Query) {
  // An offset of 0 counts as asking for the list, while a blank search doesn't.
  if (!isAsked && !search?.trim() && offset === undefined) return {}
  const matches = models.filter(({ name, id, provider, providerName }) =>
    mentions([name, id, provider, providerName], search),
  )
  const { items, ...next } = page(matches, PAGE_SIZE, offset)
  return { models: items.map(({ description }) => description), ...next }
}

/**
 * A missing or blank search matches any text, so callers can filter without checking for it first.
 * ' Walk ' finds 'Walking'.
 */
function mentions(texts: string[], search = '') {
  const wanted = search.trim().toLowerCase()
  return texts.some((text) => text.toLowerCase().includes(wanted))
}

/**
 * With 30 entries and a size of 12, offset 12 gives 12 entries and `nextOffset` 24; offset 24
 * gives the last 6 and no `nextOffset`. An offset past the end gives an empty page.
 */
function page<Item>(all: Item[], size: number, offset = 0) {
  const nextOffset = offset + size
  return { items: all.slice(offset, nextOffset), ...(nextOffset < all.length && { nextOffset }) }
}
