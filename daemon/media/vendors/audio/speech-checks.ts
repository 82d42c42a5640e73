import type { AudioCapabilities, AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { DOUBAO_TTS_DIALECTS, isVoiceId, type AudioRequest } from '#shared/media/audio/audio.ts'
import { findVolcengineTtsVoice } from '#shared/media/audio/doubao-voices.ts'
import { validateControl } from '../../audio/audio-options.ts'
import { refused, validateDelivery } from './doubao-api.ts'

const BIT_RATES = [16_000, 32_000, 64_000, 160_000]
const MAX_PRONUNCIATIONS = 5000
const SSML_LANGUAGES = ['zh-cn', 'en']

/** Refuses what Doubao's speech synthesis can't do, before anything is paid. */
export function validateSpeech(input: AudioRequest, { capabilities }: AudioCatalogModel): void {
  const { prompt, voiceId = '', language } = input
  const { maxTextCharacters: limit = Infinity, languages } = capabilities
  if (!prompt.trim()) throw refused('Speech text must not be empty')
  if (prompt.length > limit)
    throw refused(`Speech text must be ${limit.toLocaleString('en-US')} characters or fewer`)
  if (!isVoiceId(voiceId)) throw refused('Choose a Volcengine Speaker ID or configure a default voice')
  validateDelivery(input)
  validateControl(input.silenceMs, 0, 30_000, 'Trailing silence')
  validateOutput(input, capabilities)
  if (language && !languages?.includes(language)) throw refused('Unsupported speech language')
  validateVoiceOptions(input)
  validatePronunciation(input)
}

function validateOutput({ output = {} }: AudioRequest, { formats, sampleRatesByFormat }: AudioCapabilities) {
  const { format = 'mp3', sampleRate, channels = 1, bitRate } = output
  if (!formats.includes(format)) throw refused('Doubao Speech supports MP3 or Ogg Opus output')
  if (sampleRate !== undefined && !sampleRatesByFormat?.[format]?.includes(sampleRate))
    throw refused('Unsupported Doubao Speech format or sample rate')
  if (channels !== 1) throw refused('Doubao Speech currently returns mono audio')
  if (bitRate !== undefined && !BIT_RATES.includes(bitRate)) throw refused('Unsupported audio bit rate')
}

function validateVoiceOptions({
  voiceId,
  voiceKind,
  voiceModel,
  style,
  dialect,
  ssml,
  pronunciation,
}: AudioRequest) {
  const isCloned = voiceKind === 'cloned'
  const preset = isCloned ? undefined : findVolcengineTtsVoice(voiceId)
  if (style && isCloned) throw refused('Voice instructions are unavailable for cloned voices')
  if (style && preset?.noInstructions) throw refused(`${preset.name} does not follow voice instructions`)
  if (voiceModel && !isCloned) throw refused('A voice model can only be selected for cloned voices')
  if (dialect && !DOUBAO_TTS_DIALECTS.includes(dialect)) throw refused('Unsupported dialect')
  if (dialect && preset && !preset.dialects) throw refused(`${preset.name} does not support dialects`)
  if (ssml && pronunciation?.length) throw refused('Use SSML or a pronunciation dictionary separately')
  if (ssml && preset && !SSML_LANGUAGES.includes(preset.language))
    throw refused('SSML is available for Chinese and English voices only')
}

function validatePronunciation({ pronunciation = [] }: AudioRequest) {
  if (pronunciation.length > MAX_PRONUNCIATIONS) throw refused('Pronunciation dictionary is too large')
  const isValid = pronunciation.every(({ word, replacement }) => /^[^\s/]{1,9}$/.test(word) && replacement)
  if (!isValid || new Set(pronunciation.map(({ word }) => word)).size < pronunciation.length)
    throw refused('Invalid or duplicate pronunciation entry')
}
