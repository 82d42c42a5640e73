import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { AUDIO_KINDS, type AudioKind } from '#shared/media/audio/audio-kinds.ts'
import { DOUBAO_SPEECH_PROVIDER_ID } from '#shared/media/audio/audio.ts'
import {
  DOUBAO_SERVICES,
  ELEVENLABS_PROVIDER_ID,
  MINIMAX_PROVIDER_IDS,
  SEED_AUDIO_MODEL_ID,
  SEED_TTS_MODEL_ID,
} from '#shared/media/vendors.ts'
import { SEEDANCE_PROVIDER_IDS } from '#shared/media/video-models.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { readVendorKeys } from '../../models/vendors/keys/index.ts'
import type { KeyFileNeeds } from '../../models/vendors/keys/key-file.ts'

// Which built-in provider becomes which provider of the vendor's official plugin. The lists of models are what the
// reviewed plugins serve: a model that none names stays with the built-in provider, and so does what refers to it.
// Needed for as long as there are built-in providers.

export const MEDIA_VENDOR_IDS = ['minimax', 'seedance', 'elevenlabs', 'doubao'] as const
export type MediaVendorId = (typeof MEDIA_VENDOR_IDS)[number]

export const FORMER_SEED_AUDIO_PROVIDER = 'volcengine-seed-audio'

export interface MovedProvider {
  /** The built-in provider. */
  source: string
  target: string
  /** The plugin's setting that takes the key. Without one, only what refers to the provider moves. */
  field?: string
  imageModels?: readonly string[]
  videoModels?: readonly string[]
  /** `kinds` are those that the model may be the default of. */
  audioModels?: readonly { id: string; kinds: readonly AudioKind[] }[]
}

export interface MediaVendor {
  label: string
  plugin: string
  keyFiles: readonly string[]
  /** The stored keys by built-in provider. Fails for a damaged file. */
  readKeys: (needs: KeyFileNeeds) => Promise<Partial<Record<string, string>>>
  providers: readonly MovedProvider[]
}

const MINIMAX_MODELS = ['MiniMax-H3', 'MiniMax-H3-Max']
const DOUBAO_TARGET = 'plugin.brivalto.doubao-voice.doubao-voice'
const SEED_AUDIO = { id: SEED_AUDIO_MODEL_ID, kinds: AUDIO_KINDS }

export const MEDIA_VENDORS: Record<MediaVendorId, MediaVendor> = {
  minimax: {
    label: 'MiniMax',
    plugin: 'brivalto/minimax',
    keyFiles: ['minimax.json'],
    async readKeys(needs) {
      const keys = await readVendorKeys(needs, 'minimax')
      return Object.fromEntries(MINIMAX_PROVIDER_IDS.map((id) => [id, keys.key(id)]))
    },
    providers: [
      {
        source: 'minimax-video-cn',
        target: 'plugin.brivalto.minimax.cn',
        field: 'cnApiKey',
        videoModels: MINIMAX_MODELS,
      },
      {
        source: 'minimax-video-global',
        target: 'plugin.brivalto.minimax.global',
        field: 'globalApiKey',
        videoModels: MINIMAX_MODELS,
      },
    ],
  },
  seedance: {
    label: 'Seedance',
    plugin: 'brivalto/seedance',
    keyFiles: ['seedance.json'],
    async readKeys(needs) {
      const keys = await readVendorKeys(needs, 'seedance')
      return Object.fromEntries(SEEDANCE_PROVIDER_IDS.map((id) => [id, keys.key(id)]))
    },
    providers: [
      {
        source: 'volcengine-ark',
        target: 'plugin.brivalto.seedance.ark',
        field: 'arkApiKey',
        imageModels: [
          'doubao-seedream-5-0-pro-260628',
          'doubao-seedream-5-0-flash-260915',
          'doubao-seedream-5-0-260128',
        ],
        videoModels: ['doubao-seedance-2-5-260628', 'doubao-seedance-2-0-260128'],
      },
      {
        source: 'byteplus-modelark',
        target: 'plugin.brivalto.seedance.byteplus',
        field: 'byteplusApiKey',
        imageModels: [],
        videoModels: ['dreamina-seedance-2-5-260628', 'dreamina-seedance-2-0-260128'],
      },
    ],
  },
  elevenlabs: {
    label: 'ElevenLabs',
    plugin: 'brivalto/elevenlabs',
    keyFiles: ['elevenlabs.json'],
    readKeys: async (needs) => ({
      [ELEVENLABS_PROVIDER_ID]: (await readVendorKeys(needs, 'elevenlabs')).key(),
    }),
    providers: [
      {
        source: ELEVENLABS_PROVIDER_ID,
        target: 'plugin.brivalto.elevenlabs.elevenlabs',
        field: 'apiKey',
        audioModels: [
          { id: 'eleven_v4', kinds: ['speech'] },
          { id: 'eleven_flash_v2_5', kinds: ['speech'] },
          { id: 'eleven_text_to_sound_v3', kinds: ['sound-effect'] },
          { id: 'eleven_text_to_sound_v2', kinds: ['sound-effect'] },
          { id: 'music_v2_5', kinds: ['music'] },
          { id: 'music_v1', kinds: ['music'] },
          { id: 'scribe_v2', kinds: [] },
        ],
      },
    ],
  },
  doubao: {
    label: 'Doubao',
    plugin: 'brivalto/doubao-voice',
    keyFiles: ['doubao-voice.json', 'volcengine-tts.json', 'volcengine-seed-audio.json'],
    async readKeys(needs) {
      const keys = await readVendorKeys(needs, 'doubao')
      return Object.fromEntries(DOUBAO_SERVICES.map((id) => [id, keys.key(id)]))
    },
    providers: [
      {
        source: DOUBAO_SPEECH_PROVIDER_ID,
        target: DOUBAO_TARGET,
        field: 'apiKey',
        audioModels: [{ id: SEED_TTS_MODEL_ID, kinds: ['speech'] }, SEED_AUDIO],
      },
      // Once a provider of its own, which saved choices still name.
      { source: FORMER_SEED_AUDIO_PROVIDER, target: DOUBAO_TARGET, audioModels: [SEED_AUDIO] },
    ],
  },
}

/** Whether the plugin has the model for this usage; "audio" stands for any kind of sound. */
export function serves(provider: MovedProvider, { id }: ModelRef, usage: MediaModelUsage | 'audio'): boolean {
  const { imageModels = [], videoModels = [], audioModels = [] } = provider
  if (usage === 'image') return imageModels.includes(id)
  if (usage === 'video') return videoModels.includes(id)
  return audioModels.some(
    (model) => model.id === id && model.kinds.some((kind) => usage === 'audio' || kind === usage),
  )
}
