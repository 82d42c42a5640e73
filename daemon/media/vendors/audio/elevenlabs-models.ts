/*
 * Holds the fixed ElevenLabs catalogue, built from shared capability presets. These capabilities
 * steer the provider and the request builder: they select the endpoint, bound text and durations,
 * and mark the model that transcribes.
 */
import type { AudioCapabilities, AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { ELEVENLABS_PROVIDER_ID, ELEVENLABS_PROVIDER_NAME } from '#shared/media/vendors.ts'

/**
 * The request builder sends a speed for this model alone. Its range of -30 to 20 corresponds to
 * vendor factors of 0.7 to 1.2.
 */
export const FLASH_MODEL_ID = 'eleven_flash_v2_5'

const SPEECH = { produces: ['speech'], readsText: true, supportsSpeaker: true, requiresVoice: true } as const
const SOUND = {
  produces: ['sound-effect'],
  minDurationSeconds: 0.5,
  maxDurationSeconds: 30,
  supportsLoop: true,
} as const
const MUSIC = {
  produces: ['music'],
  minDurationSeconds: 3,
  maxDurationSeconds: 600,
  supportsInstrumental: true,
} as const

/** What a model produces decides its endpoint. */
export const ELEVENLABS_MODELS: readonly AudioCatalogModel[] = [
  model('eleven_v4', 'Eleven v4', { ...SPEECH, maxTextCharacters: 10_000, speedRange: [0, 0] }),
  model(FLASH_MODEL_ID, 'Eleven Flash v2.5', { ...SPEECH, maxTextCharacters: 40_000, speedRange: [-30, 20] }),
  model('eleven_text_to_sound_v3', 'Eleven Sound Effects v3', SOUND),
  model('eleven_text_to_sound_v2', 'Eleven Sound Effects v2', SOUND),
  model('music_v2_5', 'Eleven Music v2.5', MUSIC),
  model('music_v1', 'Eleven Music v1', MUSIC),
  model('scribe_v2', 'Scribe v2', { produces: [], transcribes: true }),
]

/**
 * Must stay a hoisted function declaration, because the list above calls it while the module
 * loads. The formats are set here for all models and agree with the provider's fixed output
 * format, so change both together.
 */
function model(
  id: string,
  name: string,
  capabilities: Omit<AudioCapabilities, 'formats'>,
): AudioCatalogModel {
  return {
    provider: ELEVENLABS_PROVIDER_ID,
    providerName: ELEVENLABS_PROVIDER_NAME,
    id,
    name,
    protocol: 'elevenlabs-v1',
    capabilities: { ...capabilities, formats: ['mp3'], sampleRatesByFormat: { mp3: [44_100] } },
  }
}
