import { definedOnly } from '#shared/core/record.ts'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import {
  DOUBAO_SPEECH_PROVIDER_ID,
  DOUBAO_SPEECH_PROVIDER_NAME,
  isVoiceId,
  type AudioRequest,
} from '#shared/media/audio/audio.ts'
import { SEED_AUDIO_MODEL_ID } from '#shared/media/vendors.ts'
import { isSameModel, modelRef } from '#shared/models/model-ref.ts'
import type { GeneratedAudio } from '../../audio/audio-generation.ts'
import { decodeAudioBase64, inspectAudio, readAudioJson } from '../../audio/audio-media.ts'
import { AudioGenerationError } from '../../media-error.ts'
import { ifNoAnswer, type NoAnswerError } from '../../requests/bounded-answer.ts'
import {
  AUDIO_MEDIA_TYPES,
  connectDoubao,
  refused,
  requireSuccess,
  validateDelivery,
  type DoubaoConnection,
} from './doubao-api.ts'

const MAX_PROMPT_CHARACTERS = 3000
/** Kept free for the sentences about length, language and delivery. */
const INSTRUCTION_BUDGET = 256
const MAX_TEXT_CHARACTERS = MAX_PROMPT_CHARACTERS - INSTRUCTION_BUDGET
const MAX_DURATION_SECONDS = 120
const SAMPLE_RATES = [8000, 16_000, 24_000, 32_000, 40_000, 44_100, 48_000]
const DEFAULT_SAMPLE_RATE = 48_000

export const SEED_AUDIO_MODEL: AudioCatalogModel = {
  provider: DOUBAO_SPEECH_PROVIDER_ID,
  providerName: DOUBAO_SPEECH_PROVIDER_NAME,
  id: SEED_AUDIO_MODEL_ID,
  name: 'Seed Audio 1.0',
  protocol: 'volcengine-seed-audio-v3',
  capabilities: {
    produces: AUDIO_KINDS,
    languages: 'zh-cn en ja ko es-mx es-es de fr pt-br th vi ms fil it ru nl pl tr'.split(' '),
    formats: ['mp3', 'wav', 'ogg_opus'],
    sampleRatesByFormat: {
      wav: SAMPLE_RATES,
      mp3: SAMPLE_RATES.filter((rate) => rate !== 40_000),
      ogg_opus: [48_000],
    },
    maxTextCharacters: MAX_TEXT_CHARACTERS,
    maxDurationSeconds: MAX_DURATION_SECONDS,
    supportsLoop: false,
    supportsInstrumental: false,
    supportsSpeaker: true,
    supportsPitch: true,
    supportsVolume: true,
    supportsStyle: true,
  },
}

/** Speech, sound or music, or a mix of them: the prompt alone says which. */
export async function generateSeedAudio(
  connection: DoubaoConnection,
  input: AudioRequest,
  signal?: AbortSignal,
): Promise<GeneratedAudio> {
  if (!isSameModel(SEED_AUDIO_MODEL, input.model))
    throw refused('The selected Seed Audio model is unavailable')
  const send = connectDoubao(connection)
  validateRequest(input)

  const { voiceId, pitch = 0, speed = 0, volume = 0 } = input
  const { format = 'mp3', sampleRate: rate = DEFAULT_SAMPLE_RATE } = input.output ?? {}
  const json = {
    model: SEED_AUDIO_MODEL_ID,
    text_prompt: composedPrompt(input),
    ...(voiceId && { references: [{ speaker: voiceId }] }),
    audio_config: { format, sample_rate: rate, pitch_rate: pitch, speech_rate: speed, loudness_rate: volume },
    watermark: { aigc_watermark: false, aigc_metadata: { enable: true } },
  }
  const { result, providerRequestId } = await send(
    { path: '/api/v3/tts/create', json, read: readResult },
    signal,
  ).catch(ifNoAnswer(unanswered))
  const { bytes, originalDurationMs } = result
  const { durationMs: measuredMs, sampleRate, channels } = await inspectAudio(bytes, format, 502)
  const durationMs = result.durationMs ?? measuredMs
  return {
    bytes,
    mediaType: AUDIO_MEDIA_TYPES[format],
    model: modelRef(SEED_AUDIO_MODEL),
    metadata: definedOnly({
      durationMs,
      originalDurationMs,
      sampleRate,
      channels,
      codec: format,
      providerRequestId,
    }),
  }
}

function validateRequest(input: AudioRequest) {
  const { prompt, durationSeconds: seconds, voiceId, output = {} } = input
  if (!prompt.trim()) throw refused('Audio prompt must not be empty')
  if (prompt.length > MAX_TEXT_CHARACTERS)
    throw refused(
      `Seed Audio prompt must be ${MAX_TEXT_CHARACTERS} characters or fewer, including linked text`,
    )
  if (seconds !== undefined && !(seconds > 0 && seconds <= MAX_DURATION_SECONDS))
    throw refused(
      `Seed Audio target duration must be greater than 0 and no more than ${MAX_DURATION_SECONDS} seconds`,
    )
  if (input.loop) throw refused('Seed Audio does not create guaranteed seamless loops')
  if (output.channels !== undefined) throw refused('Seed Audio does not expose channel selection')
  const { ssml, pronunciation, dialect, autoLanguage, silenceMs, sectionId, voiceModel } = input
  if (
    [
      ssml,
      pronunciation?.length,
      dialect,
      autoLanguage,
      silenceMs,
      sectionId,
      voiceModel,
      output.bitRate,
    ].some(Boolean)
  )
    throw refused('The selected Seed Audio model does not support these TTS-specific options')
  validateDelivery(input)
  const rates = SEED_AUDIO_MODEL.capabilities.sampleRatesByFormat?.[output.format ?? 'mp3']
  if (!rates?.includes(output.sampleRate ?? DEFAULT_SAMPLE_RATE))
    throw refused('Unsupported Seed Audio format or sample rate')
  if (voiceId && !isVoiceId(voiceId)) throw refused('Invalid Speaker ID')
}

function composedPrompt({ prompt, durationSeconds, language, style = '' }: AudioRequest) {
  const text = [
    durationSeconds && `Create audio approximately ${durationSeconds} seconds long.`,
    language && `Language: ${language}.`,
    style.trim() && `Delivery: ${style.trim()}.`,
    prompt.trim(),
  ]
    .filter(Boolean)
    .join(' ')
  if (text.length > MAX_PROMPT_CHARACTERS)
    throw refused(`The combined prompt, style and instructions exceed ${MAX_PROMPT_CHARACTERS} characters`)
  return text
}

async function readResult(response: Response) {
  const answer = await readAudioJson(response)
  requireSuccess(answer, 'Seed Audio request failed')
  if (typeof answer.audio !== 'string') throw new AudioGenerationError('Seed Audio returned no audio')
  return {
    bytes: decodeAudioBase64(answer.audio),
    durationMs: milliseconds(answer.duration),
    originalDurationMs: milliseconds(answer.original_duration),
  }
}

function milliseconds(seconds: unknown) {
  return typeof seconds === 'number' && Number.isFinite(seconds) && seconds >= 0
    ? Math.round(seconds * 1000)
    : undefined
}

function unanswered({ timedOut, message }: NoAnswerError) {
  return new AudioGenerationError(
    timedOut
      ? 'Audio generation timed out after five minutes'
      : `Could not complete Seed Audio generation: ${message}`,
  )
}
