import { definedOnly } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { AudioKind } from './audio-kinds.ts'
import type { AudioSettings } from './audio-schema.ts'

export const AUDIO_OUTPUT_FORMATS = ['mp3', 'wav', 'ogg_opus'] as const
export type AudioOutputFormat = (typeof AUDIO_OUTPUT_FORMATS)[number]
export const AUDIO_SAMPLE_RATES = [8000, 16_000, 22_050, 24_000, 32_000, 40_000, 44_100, 48_000] as const

export const AUDIO_VOICE_ID_MAX_LENGTH = 256
export const AUDIO_VOICE_ID_PATTERN = '^[A-Za-z0-9_-]+$'
/** Laid over settings that get a model of another provider, which doesn't have the voice. */
export const NO_VOICE = { voiceId: undefined, voiceKind: undefined, voiceModel: undefined }
/** What a node or tool accepts. Each model declares its own, usually lower, `maxTextCharacters`. */
export const AUDIO_PROMPT_MAX_LENGTH = 40_000

/** The id of the vendor's speech service, kept so that saved choices still match. */
export const DOUBAO_SPEECH_PROVIDER_ID = 'volcengine-tts'
export const DOUBAO_SPEECH_PROVIDER_NAME = 'Doubao Speech'
export const DOUBAO_TTS_DIALECTS = [
  'beijing',
  'dongbei',
  'henan',
  'shaanxi',
  'shanghai',
  'sichuan',
  'tianjin',
  'yue',
] as const

/** The order is part of a request's identity: the canvas compares hashes of the request's JSON. */
export const AUDIO_SETTING_KEYS = [
  'voiceId',
  'voiceKind',
  'voiceModel',
  'language',
  'autoLanguage',
  'dialect',
  'style',
  'speed',
  'pitch',
  'volume',
  'ssml',
  'pronunciation',
  'silenceMs',
  'sectionId',
  'output',
] as const satisfies readonly (keyof AudioSettings)[]

export interface AudioRequest extends AudioSettings {
  prompt: string
  kind?: AudioKind
  model?: ModelRef
  durationSeconds?: number
  loop?: boolean
  instrumental?: boolean
}

export interface AudioMetadata {
  durationMs: number
  sampleRate: number
  channels: number
  codec: string
  providerRequestId?: string
  /** The characters that the vendor billed. */
  usageCharacters?: number
  originalDurationMs?: number
}

/** The content of the `.audio.json` file beside a generated sound. */
export interface AudioCompanion {
  metadata?: AudioMetadata
  request?: AudioRequest
}

export function isVoiceId(text: string): boolean {
  return text.length <= AUDIO_VOICE_ID_MAX_LENGTH && new RegExp(AUDIO_VOICE_ID_PATTERN).test(text)
}

/** The audio settings among a node's or a request's data. */
export function audioSettings(data: AudioSettings): AudioSettings {
  return definedOnly(Object.fromEntries(AUDIO_SETTING_KEYS.map((key) => [key, data[key]])))
}

export function audioExtension(mediaType: string): 'wav' | 'ogg' | 'mp3' {
  if (mediaType === 'audio/wav') return 'wav'
  return mediaType === 'audio/ogg' ? 'ogg' : 'mp3'
}

/** The files to write beside an audio file of this name. */
export function audioCompanionFiles(audioName: string, { metadata, request }: AudioCompanion) {
  const text = `${JSON.stringify({ metadata, request }, null, 2)}\n`
  return [{ name: `${audioName}.audio.json`, mediaType: 'application/json', role: 'metadata', text } as const]
}
