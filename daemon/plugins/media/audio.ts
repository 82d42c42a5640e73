import { definedOnly, isRecord } from '#shared/core/record.ts'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { isVoiceId, type AudioRequest } from '#shared/media/audio/audio.ts'
import { isSameModel, modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import type { PluginAudioModel } from '#shared/plugins/manifest/media-schema.ts'
import { localizePluginString } from '#shared/plugins/plugin-package.ts'
import type {
  AudioAdapter,
  AudioTranscript,
  GeneratedAudio,
  TranscriptionRequest,
} from '../../media/audio/audio-generation.ts'
import { AUDIO_REQUEST_TIMEOUT_MS, inspectAudio, MAX_AUDIO_BYTES } from '../../media/audio/audio-media.ts'
import { SPEECH_OPTION_KEYS, validateAudioOutputFormat } from '../../media/audio/audio-options.ts'
import type { MediaTaskJournal } from '../../media/jobs/media-task-journal/index.ts'
import { AudioGenerationError } from '../../media/media-error.ts'
import { accountVoices } from './audio-voices.ts'
import { produce } from './generation/index.ts'
import { outputBytes } from './generation/outputs.ts'
import type { AdapterOutput } from './generation/step-answer.ts'
import { listProviders } from './listings.ts'
import { audioCatalogModel } from './models/catalog-models.ts'
import type { ProviderNeeds } from './needs.ts'
import { MediaInputFiles } from './network/input-files.ts'
import { modelData, providerName, type MediaProviderItem } from './provider-items.ts'

const AUDIO_MAX_BYTES = 100 * 1024 * 1024
const TRANSCRIPT_MAX_CHARACTERS = 1_000_000
const LANGUAGE_MAX_CHARACTERS = 40
const MEDIA_TYPES = { mp3: 'audio/mpeg', wav: 'audio/wav', ogg_opus: 'audio/ogg' } as const

/** One provider as it was listed: adapters are made anew for every request. */
interface Provider {
  item: MediaProviderItem
  declared: PluginAudioModel[]
  models: AudioCatalogModel[]
}

/** Plugins' audio providers, in the shape that built-in ones have too. */
export async function pluginAudioAdapters(
  needs: ProviderNeeds,
  isEnabled: (provider: string) => boolean,
): Promise<AudioAdapter[]> {
  const providers = await listProviders(needs, 'audio', audioCatalogModel)
  return providers.map(({ problem, ...provider }) => {
    const { item, id, name, models, declared } = provider
    const voices = declaredVoices(item, declared)
    // Boards and generation requests refuse any other id: a board with a node that named one couldn't be saved.
    const choices = voices.filter((voice) => isVoiceId(voice.id))
    const listsVoices = item.media.audio!.listVoices === true
    const defaultVoiceId = defaultVoice(needs, item) ?? (listsVoices ? undefined : voices[0]?.id)
    return {
      id,
      name,
      problem,
      configured: () => true,
      enabled: () => isEnabled(id),
      models: () => models,
      defaultVoiceId: () => defaultVoiceId,
      ...(listsVoices && { voices: (query, signal) => accountVoices(needs, item, query, signal) }),
      ...(!listsVoices && voices.length > 0 && { voices: async () => ({ voices: choices }) }),
      ...(declared.some(({ transcribes }) => transcribes) && {
        transcribe: (request, signal) => transcribe(needs, provider, request, signal),
      }),
      generate: (request, signal, journal) => generate(needs, provider, request, signal, journal),
    } satisfies AudioAdapter
  })
}

async function generate(
  needs: ProviderNeeds,
  { item, declared, models }: Provider,
  request: AudioRequest & { model: ModelRef },
  signal?: AbortSignal,
  journal?: MediaTaskJournal,
): Promise<GeneratedAudio> {
  const listed = models.find((each) => isSameModel(each, request.model))
  const model = declared.find(({ id }) => id === request.model.id)
  if (!listed || !model) throw refusal('The selected audio model is unavailable')
  const { output: wanted = {} } = request
  const format = wanted.format ?? listed.capabilities.formats[0]!
  if (!request.prompt.trim()) throw refusal('Audio needs a prompt')
  validateAudioOutputFormat(listed, format)
  checkRequest(model, request, format)
  const voiceId = resolveVoice(needs, item, model, request.voiceId)

  const generation = {
    item,
    kind: 'audio',
    input: startInput(model, { ...request, voiceId }, format),
    Failure: AudioGenerationError,
    signal,
    journal,
    configuration: item.media.audio!.configuration,
  } as const
  return produce(needs, generation, async ([output], stopped) => {
    const details = outputDetails(output!)
    const bytes = await outputBytes(needs.network, item, output!, {
      maxBytes: AUDIO_MAX_BYTES,
      Failure: AudioGenerationError,
      signal: stopped,
      journal,
    })
    const { mediaType, ...metadata } = await checkedAudio(item, bytes, wanted, model)
    return { bytes, mediaType, model: modelRef(listed), metadata: { ...metadata, ...details } }
  })
}

function checkRequest(model: PluginAudioModel, request: AudioRequest, format: keyof typeof MEDIA_TYPES) {
  const { maxTextCharacters, minDurationSeconds, maxDurationSeconds, speedRange, channels } = model
  const { prompt, durationSeconds: seconds, speed, output = {} } = request
  if (maxTextCharacters && prompt.length > maxTextCharacters)
    throw refusal(`The selected audio model takes up to ${maxTextCharacters} characters`)
  const isTooLong = seconds !== undefined && seconds > (maxDurationSeconds ?? Infinity)
  if (isTooLong || (seconds !== undefined && seconds < (minDurationSeconds ?? 0)))
    throw refusal(
      `The selected audio model makes ${minDurationSeconds ?? 1} to ${maxDurationSeconds ?? 'any number of'} seconds`,
    )
  const isSpeed = speed === undefined || !speedRange || isWithin(speed, speedRange)
  if (!isSpeed)
    throw refusal(`The selected audio model takes a speed from ${speedRange[0]} to ${speedRange[1]}`)
  const rates: readonly number[] = model.sampleRatesByFormat?.[format] ?? []
  if (output.sampleRate !== undefined && model.sampleRatesByFormat && !rates.includes(output.sampleRate))
    throw refusal("The selected audio model doesn't support this sample rate")
  if (output.channels !== undefined && !channels?.includes(output.channels))
    throw refusal('The selected audio model does not support this channel count')
}

function isWithin(value: number, [lowest, highest]: readonly [number, number]) {
  return Number.isInteger(value) && value >= lowest && value <= highest
}

/** Only a model that speaks the prompt, or declares a speaker, takes a voice. */
function resolveVoice(
  needs: ProviderNeeds,
  item: MediaProviderItem,
  { readsText, speaker, voices }: PluginAudioModel,
  requested: string | undefined,
): string | undefined {
  if (!readsText && !speaker) return undefined
  const { listVoices } = item.media.audio!
  const providerDefault = readsText ? defaultVoice(needs, item) : undefined
  const voice = requested ?? providerDefault ?? (listVoices ? undefined : voices?.[0]?.id)
  if (listVoices && readsText && !(voice && isVoiceId(voice)))
    throw refusal('Choose an account voice before generating speech')
  if ((speaker || providerDefault) && voice !== undefined && !isVoiceId(voice))
    throw refusal('Invalid speaker ID')
  const isChoice = !listVoices && !speaker && readsText && voices
  if (isChoice && !voices.some(({ id }) => id === voice))
    throw refusal("The selected voice isn't one this model speaks in")
  return voice
}

function startInput(model: PluginAudioModel, request: AudioRequest, format: keyof typeof MEDIA_TYPES) {
  const { kind: wanted, prompt, output = {}, speed } = request
  const kind = wanted && model.kinds.includes(wanted) ? wanted : model.kinds[0]
  const speechOptions = SPEECH_OPTION_KEYS.map((key) => [key, request[key]] as const)
  return definedOnly({
    model: model.id,
    kind,
    prompt,
    format,
    sampleRate: model.sampleRatesByFormat && output.sampleRate,
    channels: output.channels,
    voiceId: request.voiceId,
    durationSeconds: request.durationSeconds,
    instrumental: (request.instrumental && model.instrumental) || undefined,
    loop: (request.loop && model.loop) || undefined,
    language: request.language || undefined,
    pitch: model.pitch ? request.pitch : undefined,
    volume: model.volume ? request.volume : undefined,
    style: model.style ? request.style : undefined,
    ssml: model.ssml ? request.ssml : undefined,
    ...(model.speechOptions && { ...Object.fromEntries(speechOptions), bitRate: output.bitRate }),
    speed: kind === 'speech' || model.speedRange ? speed : undefined,
    ...modelData(model),
  })
}

function outputDetails({ requestId, usageCharacters, originalDurationMs }: AdapterOutput) {
  const isId = typeof requestId === 'string' && requestId.trim() !== '' && requestId.length <= 512
  if (requestId !== undefined && !isId) throw invalid('request ID')
  const isCount = (value: unknown) => value === undefined || (Number.isInteger(value) && Number(value) >= 0)
  if (!isCount(usageCharacters)) throw invalid('character usage')
  if (!isCount(originalDurationMs)) throw invalid('original duration')
  return definedOnly({
    providerRequestId: requestId as string | undefined,
    usageCharacters: usageCharacters as number | undefined,
    originalDurationMs: originalDurationMs as number | undefined,
  })
}

/** Some vendors don't say which format a model makes, so without a requested one any that is kept passes. */
async function checkedAudio(
  item: MediaProviderItem,
  bytes: Buffer,
  { format, sampleRate, channels }: NonNullable<AudioRequest['output']>,
  model: PluginAudioModel,
) {
  const name = providerName(item)
  const { mime, ...metadata } = await inspectAudio(bytes, format, 502).catch((error: unknown) => {
    if (format) throw error
    throw new AudioGenerationError(`${name} returned a file that isn't playable audio`)
  })
  const found = audioFormat(metadata.codec, mime)
  if (!found)
    throw new AudioGenerationError(`${name} returned ${mime} audio, which isn't MP3, WAV or Ogg Opus`)
  if (model.sampleRatesByFormat && sampleRate !== undefined && sampleRate !== metadata.sampleRate)
    throw new AudioGenerationError(`${name} returned a different sample rate than requested`)
  if (channels !== undefined && channels !== metadata.channels)
    throw new AudioGenerationError(`${name} returned a different channel count than requested`)
  return { ...metadata, mediaType: MEDIA_TYPES[found] }
}

function audioFormat(codec: string, mime: string): keyof typeof MEDIA_TYPES | undefined {
  if (codec === 'mp3') return 'mp3'
  if (mime.includes('wav')) return 'wav'
  return mime.includes('ogg') && codec === 'opus' ? 'ogg_opus' : undefined
}

/** One request, which is never repeated by itself. */
async function transcribe(
  needs: ProviderNeeds,
  { item, declared }: Provider,
  request: TranscriptionRequest & { model: ModelRef },
  signal?: AbortSignal,
): Promise<AudioTranscript> {
  const { bytes, mediaType, name, language, model: wanted } = request
  signal?.throwIfAborted()
  if (bytes.length === 0 || bytes.length > MAX_AUDIO_BYTES)
    throw new AudioGenerationError('The audio is empty or too large to transcribe', 413)
  const isType = /^(?:audio|video)\/[A-Za-z\d.+-]{1,100}$/.test(mediaType)
  if (!isType || (language?.length ?? 0) > LANGUAGE_MAX_CHARACTERS)
    throw refusal('Invalid transcription media type or language')
  const model = declared.find(({ id, transcribes }) => id === wanted.id && transcribes)
  if (!model) throw refusal('The selected transcription model is unavailable')

  const files = new MediaInputFiles()
  const safeName = name.replace(/[^\w.-]/g, '_').slice(-200)
  const audio = await files.add(bytes, mediaType, /^\.{0,2}$/.test(safeName) ? 'audio' : safeName)
  const query = {
    kind: 'audio',
    step: 'transcribe',
    input: definedOnly({ model: model.id, audio, language, ...modelData(model) }),
    names: { query: 'transcription', answer: 'transcription' },
    timeoutMs: AUDIO_REQUEST_TIMEOUT_MS,
    files,
    Failure: AudioGenerationError,
  } as const
  const answer = await needs.adapters.ask(item, query, signal)
  if (!isTranscript(answer)) throw invalid('transcript')
  return definedOnly({ text: answer.text.trim(), language: answer.language, model: modelRef(wanted) })
}

function isTranscript(answer: unknown): answer is { text: string; language?: string } {
  if (!isRecord(answer) || typeof answer.text !== 'string') return false
  const { text, language } = answer
  const isLanguage =
    typeof language === 'string' && language.trim() !== '' && language.length <= LANGUAGE_MAX_CHARACTERS
  return text.length <= TRANSCRIPT_MAX_CHARACTERS && (language === undefined || isLanguage)
}

/** The voice that the person set as the plugin's default, where it has such a setting. */
function defaultVoice({ plugins }: ProviderNeeds, { entry, media }: MediaProviderItem): string | undefined {
  const { defaultVoiceSetting, listVoices } = media.audio!
  if (!defaultVoiceSetting || listVoices) return undefined
  const setting = plugins.values.view(entry)[defaultVoiceSetting]
  if (!setting || !('value' in setting) || (setting.type !== 'text' && setting.type !== 'select'))
    return undefined
  return String(setting.value ?? '').trim() || undefined
}

function declaredVoices({ entry }: MediaProviderItem, models: PluginAudioModel[]) {
  const voices = new Map<string, string>()
  for (const { id, name } of models.flatMap((model) => model.voices ?? []))
    if (!voices.has(id)) voices.set(id, localizePluginString(entry, name, 'en'))
  return [...voices].map(([id, name]) => ({ id, name }))
}

function refusal(message: string) {
  return new AudioGenerationError(message, 400)
}

function invalid(what: string) {
  return new AudioGenerationError(`The plugin returned an invalid ${what}`)
}
