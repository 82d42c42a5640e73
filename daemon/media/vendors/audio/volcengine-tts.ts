import { withCode } from '#shared/core/known-errors.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import {
  DOUBAO_SPEECH_PROVIDER_ID,
  DOUBAO_SPEECH_PROVIDER_NAME,
  type AudioRequest,
} from '#shared/media/audio/audio.ts'
import { SEED_TTS_MODEL_ID } from '#shared/media/vendors.ts'
import { isSameModel, modelRef } from '#shared/models/model-ref.ts'
import type { GeneratedAudio } from '../../audio/audio-generation.ts'
import { inspectAudio } from '../../audio/audio-media.ts'
import { AudioGenerationError } from '../../media-error.ts'
import { ifNoAnswer } from '../../requests/bounded-answer.ts'
import { AUDIO_MEDIA_TYPES, connectDoubao, refused, type DoubaoConnection } from './doubao-api.ts'
import { validateSpeech } from './speech-checks.ts'
import { parseChunkedResponse } from './speech-stream.ts'

/** The vendor raises a lower bit rate to this one unless it is told not to. */
const DEFAULT_BIT_RATE = 64_000
const LANGUAGES =
  `zh-cn en ja es-mx id pt-br pt ko it de fr th vi ru fil ms ar pl tr sv nl no uk fi da cs hu el ro hi
  es-es`.split(/\s+/)

export const VOLCENGINE_TTS_MODEL: AudioCatalogModel = {
  provider: DOUBAO_SPEECH_PROVIDER_ID,
  providerName: DOUBAO_SPEECH_PROVIDER_NAME,
  id: SEED_TTS_MODEL_ID,
  name: 'Doubao Speech Synthesis 2.0',
  protocol: 'volcengine-tts-v3',
  capabilities: {
    produces: ['speech'],
    readsText: true,
    languages: LANGUAGES,
    formats: ['mp3', 'ogg_opus'],
    sampleRatesByFormat: { mp3: [8000, 16_000, 22_050, 24_000, 32_000, 44_100, 48_000], ogg_opus: [48_000] },
    supportsSpeaker: true,
    supportsPitch: true,
    supportsVolume: true,
    supportsStyle: true,
    supportsSSML: true,
    supportsSpeechOptions: true,
    maxTextCharacters: 10_000,
  },
}

/** Reads the prompt aloud in the request's voice. */
export async function synthesizeSpeech(
  connection: DoubaoConnection,
  input: AudioRequest,
  signal?: AbortSignal,
): Promise<GeneratedAudio> {
  if (!isSameModel(VOLCENGINE_TTS_MODEL, input.model))
    throw refused('The selected Doubao Speech model is unavailable')
  const send = connectDoubao(connection)
  validateSpeech(input, VOLCENGINE_TTS_MODEL)

  const format = input.output?.format ?? 'mp3'
  const call = {
    path: '/api/v3/tts/unidirectional',
    headers: {
      'X-Api-Resource-Id': input.voiceKind === 'cloned' ? 'seed-icl-2.0' : SEED_TTS_MODEL_ID,
      'X-Control-Require-Usage-Tokens-Return': '*',
    },
    json: { req_params: speechParams(input, format) },
    read: parseChunkedResponse,
  }
  const { result, providerRequestId } = await send(call, signal).catch(
    ifNoAnswer(({ message }) =>
      withCode('vendor_unreachable', new AudioGenerationError(`Could not reach Doubao Speech: ${message}`), {
        name: 'Doubao',
      }),
    ),
  )
  const { bytes, usageCharacters } = result
  if (bytes.length === 0) throw new AudioGenerationError('Doubao Speech returned no audio')
  const { sampleRate, durationMs, channels } = await inspectAudio(bytes, format, 502)
  return {
    bytes,
    mediaType: AUDIO_MEDIA_TYPES[format],
    model: modelRef(VOLCENGINE_TTS_MODEL),
    metadata: definedOnly({
      sampleRate,
      durationMs,
      channels,
      codec: format,
      providerRequestId,
      usageCharacters,
    }),
  }
}

function speechParams(input: AudioRequest, format: string) {
  const { prompt, voiceId, voiceKind, voiceModel = 'standard', ssml, volume, speed, output = {} } = input
  const additions = JSON.stringify(speechAdditions(input))
  return {
    text: prompt.trim(),
    speaker: voiceId,
    ...(voiceKind === 'cloned' && { model: `${SEED_TTS_MODEL_ID}-${voiceModel}` }),
    ...(ssml && { ssml }),
    audio_params: {
      format,
      sample_rate: output.sampleRate ?? (format === 'ogg_opus' ? 48_000 : 24_000),
      loudness_rate: volume,
      bit_rate: output.bitRate,
      speech_rate: speed,
    },
    ...(additions !== '{}' && { additions }),
  }
}

function speechAdditions(input: AudioRequest) {
  const { pitch, pronunciation = [], output: { bitRate = DEFAULT_BIT_RATE } = {} } = input
  const style = input.style?.trim()
  const tone = pronunciation.map(({ word, replacement }) => `${word}/${replacement}`)
  return {
    explicit_language: input.language,
    ...(style && { context_texts: [style] }),
    ...(input.autoLanguage && { enable_auto_language_recognition: true }),
    explicit_dialect: input.dialect,
    ...(pitch !== undefined && { post_process: { pitch } }),
    silence_duration: input.silenceMs,
    section_id: input.sectionId,
    // Despite its name, `false` keeps the vendor's Markdown filter off, which SSML needs.
    ...(input.ssml && { disable_markdown_filter: false }),
    ...(tone.length > 0 && { pronunciation_dict: { tone } }),
    ...(bitRate < DEFAULT_BIT_RATE && { disable_default_bit_rate: true }),
  }
}
