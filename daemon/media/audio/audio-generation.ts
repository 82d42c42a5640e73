/*
 * Offers one entry point for generating speech, music and sound effects, listing voices and
 * transcribing, whichever provider does the work. A call reads the current adapters, builds a
 * catalog from those that are configured and switched on, picks a model from it and looks up that
 * model's adapter by provider ID. The request is then trimmed to what the model takes and carries
 * the chosen model's reference. Failures found here are AudioGenerationErrors, with 400 or 404 for
 * a request that can't be met as asked and 503 for a provider or model that isn't available.
 */
import { definedOnly } from '#shared/core/record.ts'
import {
  selectAudioModel,
  type AudioCatalog,
  type AudioCatalogModel,
  type AudioDefaults,
  type AudioProviderStatus,
  type AudioVoicePage,
} from '#shared/media/audio/audio-catalog.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import type { AudioMetadata, AudioRequest } from '#shared/media/audio/audio.ts'
import type { VoiceQuery } from '#shared/media/providers-api.ts'
import { isSameModel, modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import type { MediaTaskJournal } from '../jobs/media-task-journal/index.ts'
import { outlastingShutdown } from '../jobs/submitted-once.ts'
import { AudioGenerationError } from '../media-error.ts'
import { forModel } from './audio-options.ts'

/**
 * What an adapter's generate resolves to, passed on to the caller unchanged.
 */
export interface GeneratedAudio {
  bytes: Uint8Array
  mediaType: 'audio/mpeg' | 'audio/wav' | 'audio/ogg'
  model: ModelRef
  metadata?: AudioMetadata
}

export interface TranscriptionRequest {
  bytes: Uint8Array
  mediaType: string
  /** The file's name. */
  name: string
  language?: string
  model?: ModelRef
}

export interface AudioTranscript {
  text: string
  language?: string
  model: ModelRef
}

/**
 * Callers may leave the model out. Adapters get this form, so they never have to choose a model
 * themselves.
 */
type WithModel<Request> = Request & { model: ModelRef }

/** One audio provider, built in or a plugin's. It refuses what it can't do with an `AudioGenerationError`. */
export interface AudioAdapter {
  /** The `provider` of its models. */
  id: string
  name: string
  /** Whether the provider's credentials are set. */
  configured(): boolean
  /** The person has it switched on. */
  enabled(): boolean
  /** Why its models can't be told; it has none then. */
  problem?: string
  /** Asked only while it is configured and on. */
  models(): readonly AudioCatalogModel[]
  /**
   * Asked for the provider's status even while it is off or has no key, so it has to work then
   * too.
   */
  defaultVoiceId?(): string | undefined
  /**
   * Having this method is what sets `listsVoices` in the catalog. Without it, a request for voices
   * ends in a 404.
   */
  voices?(query: VoiceQuery, signal?: AbortSignal): Promise<AudioVoicePage>
  /**
   * An adapter that lists a model with `transcribes` needs this method, or transcription with that
   * model ends in a 503.
   */
  transcribe?(request: WithModel<TranscriptionRequest>, signal?: AbortSignal): Promise<AudioTranscript>
  /** Paid steps go into the journal, which is kept until the result is stored. */
  generate(
    request: WithModel<AudioRequest>,
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ): Promise<GeneratedAudio>
}

/** Keeps nothing: adapters and defaults are read on every call, since plugins, keys and switches change. */
export class ProviderAudio {
  #adapters: () => Promise<readonly AudioAdapter[]>
  #defaults: () => AudioDefaults

  constructor(adapters: () => Promise<readonly AudioAdapter[]>, defaults: () => AudioDefaults) {
    this.#adapters = adapters
    this.#defaults = defaults
  }

  async catalog(): Promise<AudioCatalog> {
    // The order of the adapters carries over to the models, and it decides which transcriber is
    // used when none is named.
    const adapters = await this.#adapters()
    // Defaults that are undefined are dropped first, so the catalog has no defaultModels field at
    // all when none is set.
    const defaultModels = definedOnly(this.#defaults())
    return {
      models: adapters.flatMap((adapter) =>
        adapter.configured() && adapter.enabled() ? adapter.models() : [],
      ),
      providers: adapters.map(providerStatus),
      ...(Object.keys(defaultModels).length > 0 && { defaultModels }),
    }
  }

  async resolveModel(
    requested?: ModelRef,
    kind?: AudioKind,
    projectDefaults?: AudioDefaults,
  ): Promise<AudioCatalogModel | undefined> {
    // Undefined means that nothing suits. It is left to the caller to say whether a named model is
    // missing or there is none to choose from.
    return selectAudioModel(await this.catalog(), requested, kind, projectDefaults)
  }

  /** A project's defaults don't apply here: the tool runner has set the model with them. */
  async generate(
    request: AudioRequest,
    signal?: AbortSignal,
    journal?: MediaTaskJournal,
  ): Promise<GeneratedAudio> {
    const model = await this.resolveModel(request.model, request.kind)
    // A named model that can't be used is the request's fault, so 400. With no name given there
    // was nothing to choose from, so 503.
    if (!model && request.model)
      throw new AudioGenerationError('The selected audio model is unavailable', 400)
    if (!model) throw new AudioGenerationError(noAudioModelMessage(request.kind), 503)
    // This reads the adapters a second time, and the provider may have gone since the catalog was
    // built, hence the check that follows.
    const adapter = await this.#adapter(model.provider)
    if (!adapter) throw new AudioGenerationError('The selected audio provider is unavailable', 503)
    // forModel carries request.model along, so the chosen reference has to come after it to win.
    const input = { ...forModel(model, request), model: modelRef(model) }
    // A plugin's paid steps are recorded one by one.
    if (model.protocol === 'plugin') return adapter.generate(input, signal, journal)
    // From here on the request runs on `sending.signal` and not on the caller's. An abort that has
    // already happened must therefore stop it before anything is sent.
    signal?.throwIfAborted()
    using sending = outlastingShutdown(signal)
    // The `await` matters: `using` disposes of `sending` when the function is left, and without it
    // that would happen while the request is still running.
    return await adapter.generate(input, sending.signal, journal)
  }

  async voices(provider: string, query: VoiceQuery, signal?: AbortSignal): Promise<AudioVoicePage> {
    const adapter = await this.#adapter(provider)
    // An unknown provider and one without a voice list get the same answer. This comes first, so a
    // switched-off provider without a list gives 404, not 503.
    if (!adapter?.voices) throw new AudioGenerationError('This audio provider has no voice list', 404)
    if (!adapter.enabled()) throw new AudioGenerationError(`${adapter.name} is disabled`, 503)
    if (!adapter.configured())
      throw new AudioGenerationError(`Connect ${adapter.name} before listing its voices`, 503)
    return adapter.voices(query, signal)
  }

  async transcribe(request: TranscriptionRequest, signal?: AbortSignal): Promise<AudioTranscript> {
    // Only ready providers have models in the catalog, so their switch and key need no further
    // check. The person's default models play no part here.
    const model = (await this.catalog()).models.find(
      (model) => model.capabilities.transcribes && (!request.model || isSameModel(model, request.model)),
    )
    if (!model && request.model)
      throw new AudioGenerationError('The selected transcription model is unavailable', 400)
    if (!model)
      throw new AudioGenerationError(
        'No transcription model is available. Connect an audio provider that transcribes speech first.',
        503,
      )
    const adapter = await this.#adapter(model.provider)
    if (!adapter?.transcribe)
      throw new AudioGenerationError('The selected audio provider cannot transcribe', 503)
    // Replaces the requested reference, or the missing one, with that of the model found.
    return adapter.transcribe({ ...request, model: modelRef(model) }, signal)
  }

  /**
   * Finds by ID only, whether or not the adapter is on or configured. voices relies on this to say
   * which of the two is lacking.
   */
  async #adapter(provider: string) {
    return (await this.#adapters()).find(({ id }) => id === provider)
  }
}

export function noAudioModelMessage(kind: AudioKind | undefined): string {
  // 'sound-effect' gives "No sound effect audio model is available", and no kind gives "No audio
  // model is available".
  return `No ${kind ? `${kind.replace('-', ' ')} ` : ''}audio model is available. Connect an audio provider first.`
}

function providerStatus(adapter: AudioAdapter): AudioProviderStatus {
  const { id, name, problem } = adapter
  const configured = adapter.configured()
  const defaultVoiceId = adapter.defaultVoiceId?.()
  // The state shows the first obstacle that holds: disabled, then not_configured, then error. A
  // provider that is off and has no key is therefore 'disabled', though it still carries the
  // message about connecting it.
  const readyState = problem ? 'error' : 'ready'
  const connectedState = configured ? readyState : 'not_configured'
  // Both message entries may apply. The later one wins, so a missing key hides the adapter's own
  // problem.
  return {
    provider: id,
    name,
    ...(defaultVoiceId && { defaultVoiceId }),
    ...(adapter.voices && { listsVoices: true }),
    configured,
    state: adapter.enabled() ? connectedState : 'disabled',
    ...(problem && { message: problem }),
    ...(!configured && { message: `Connect ${name} before generating audio.` }),
  }
}
