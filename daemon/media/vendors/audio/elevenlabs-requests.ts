/*
 * Turns an `AudioRequest` into the endpoint path and JSON body for one ElevenLabs model, without
 * sending anything. The first kind a model produces chooses between speech, sound effects and
 * music, and bad input is refused with status 400 before a paid call.
 */
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { AUDIO_VOICE_ID_MAX_LENGTH, type AudioRequest } from '#shared/media/audio/audio.ts'
import { AudioGenerationError } from '../../media-error.ts'
import { FLASH_MODEL_ID } from './elevenlabs-models.ts'

/** The path and body that make a sound with this model. */
export function generationRequest(
  model: AudioCatalogModel,
  input: AudioRequest,
): { path: string; json: object } {
  const [kind] = model.capabilities.produces
  if (kind === 'speech') return speechRequest(model, input)

  const prompt = input.prompt.trim()
  if (!prompt) throw new AudioGenerationError('Add a prompt before generating', 400)
  const seconds = checkedDuration(model, input.durationSeconds)
  if (kind === 'sound-effect') {
    const json = {
      text: prompt,
      model_id: model.id,
      duration_seconds: seconds,
      ...(input.loop && { loop: true }),
    }
    return { path: '/v1/sound-generation', json }
  }
  // An undefined length stays undefined and is omitted when the body becomes JSON; 3.5 seconds
  // become 3500.
  const length = seconds && Math.round(seconds * 1000)
  const json = { prompt, model_id: model.id, force_instrumental: input.instrumental, music_length_ms: length }
  return { path: '/v1/music', json }
}

/** The vendor takes a bare ISO 639 code: "zh" for "zh-cn", none for "english". */
export function languageCode(language = ''): string | undefined {
  // The lookahead demands a separator or the end after two or three letters. 'zh-CN' gives 'zh',
  // while 'english' fails because 'eng' is followed by another letter.
  return /^[a-z]{2,3}(?=[-_]|$)/.exec(language.trim().toLowerCase())?.[0]
}

function speechRequest(
  { id, capabilities }: AudioCatalogModel,
  { prompt, voiceId = '', language, speed }: AudioRequest,
) {
  const text = prompt.trim()
  if (!text || text.length > (capabilities.maxTextCharacters ?? 10_000))
    throw new AudioGenerationError('Speech text is empty or too long', 400)
  const voice = voiceId.trim()
  if (!voice || voice.length > AUDIO_VOICE_ID_MAX_LENGTH)
    throw new AudioGenerationError('Choose an ElevenLabs voice', 400)
  // Encoding keeps a voice id with a slash or question mark inside its own path segment.
  return {
    path: `/v1/text-to-speech/${encodeURIComponent(voice)}`,
    json: {
      text,
      model_id: id,
      language_code: languageCode(language),
      ...(id === FLASH_MODEL_ID && speed !== undefined && { voice_settings: { speed: speechSpeed(speed) } }),
    },
  }
}

/** From our scale, where 0 is normal, to the vendor's factor of 0.7 to 1.2. */
function speechSpeed(speed: number) {
  // Works in hundredths: 10 gives 110 and so 1.1, while -50 gives 50, is raised to 70 and ends as
  // 0.7.
  return Math.round(Math.min(120, Math.max(70, 100 + speed))) / 100
}

function checkedDuration({ name, capabilities }: AudioCatalogModel, seconds: number | undefined) {
  // A model without limits gets 0 for both, so it refuses any duration above zero. An undefined
  // duration passes, and NaN fails both comparisons and is refused.
  const { minDurationSeconds: min = 0, maxDurationSeconds: max = 0 } = capabilities
  if (seconds === undefined || (seconds >= min && seconds <= max)) return seconds
  throw new AudioGenerationError(`${name} makes audio from ${min} to ${max} seconds long`, 400)
}
