/** The public API origin of every built-in vendor. */
export const VENDOR_API_ORIGINS = {
  'volcengine-ark': 'https://ark.cn-beijing.volces.com',
  'byteplus-modelark': 'https://ark.ap-southeast.bytepluses.com',
  'minimax-video-cn': 'https://api.minimaxi.com',
  'minimax-video-global': 'https://api.minimax.io',
  'volcengine-tts': 'https://openspeech.bytedance.com',
  elevenlabs: 'https://api.elevenlabs.io',
  meshy: 'https://api.meshy.ai',
  tripo: 'https://openapi.tripo3d.ai',
  hyper3d: 'https://api.hyper3d.com',
} as const

export const SEEDANCE_PROVIDERS = {
  'volcengine-ark': { name: 'Volcengine Ark', baseUrl: `${VENDOR_API_ORIGINS['volcengine-ark']}/api/v3` },
  'byteplus-modelark': {
    name: 'BytePlus ModelArk',
    baseUrl: `${VENDOR_API_ORIGINS['byteplus-modelark']}/api/v3`,
  },
}
export type SeedanceProviderId = keyof typeof SEEDANCE_PROVIDERS

export const MINIMAX_PROVIDER_IDS = ['minimax-video-cn', 'minimax-video-global'] as const
export type MinimaxProviderId = (typeof MINIMAX_PROVIDER_IDS)[number]
export const MINIMAX_PROVIDERS = {
  'minimax-video-cn': { name: 'MiniMax China', baseUrl: VENDOR_API_ORIGINS['minimax-video-cn'] },
  'minimax-video-global': { name: 'MiniMax Global', baseUrl: VENDOR_API_ORIGINS['minimax-video-global'] },
}

export const ELEVENLABS_PROVIDER_ID = 'elevenlabs'
export const ELEVENLABS_PROVIDER_NAME = 'ElevenLabs'

/** The two services behind Doubao Speech. Older key files hold a key for each. */
export const DOUBAO_SERVICES = ['volcengine-tts', 'volcengine-seed-audio'] as const
export type DoubaoService = (typeof DOUBAO_SERVICES)[number]
export const SEED_TTS_MODEL_ID = 'seed-tts-2.0'
export const SEED_AUDIO_MODEL_ID = 'seed-audio-1.0'
