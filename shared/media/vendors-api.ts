import Type from 'typebox'
import type { Bytes } from '#shared/core/route-content.ts'
import { AUDIO_VOICE_ID_MAX_LENGTH, AUDIO_VOICE_ID_PATTERN } from './audio/audio.ts'
import type { Native3DProvider } from './model3d/model3d-presets.ts'
import { SEED_AUDIO_MODEL_ID, SEED_TTS_MODEL_ID } from './vendors.ts'

const closed = { additionalProperties: false }
const ApiKey = Type.String({ minLength: 1, maxLength: 10_000 })
const VoiceId = Type.String({
  minLength: 1,
  maxLength: AUDIO_VOICE_ID_MAX_LENGTH,
  pattern: AUDIO_VOICE_ID_PATTERN,
})

export const VendorKey = Type.Object({ apiKey: ApiKey }, closed)
export type VendorKey = Type.Static<typeof VendorKey>

/** A `defaultVoiceId` of `null` clears the voice. */
export const DoubaoSpeechUpdate = Type.Object(
  { apiKey: Type.Optional(ApiKey), defaultVoiceId: Type.Optional(Type.Union([VoiceId, Type.Null()])) },
  { ...closed, minProperties: 1 },
)

export const DoubaoSample = Type.Object(
  {
    text: Type.String({ minLength: 1, maxLength: 500 }),
    model: Type.Optional(Type.Enum([SEED_TTS_MODEL_ID, SEED_AUDIO_MODEL_ID])),
    voiceId: Type.Optional(VoiceId),
    language: Type.Optional(Type.String({ minLength: 1, maxLength: 40 })),
    style: Type.Optional(Type.String({ minLength: 1, maxLength: 500 })),
    speed: Type.Optional(Type.Number({ minimum: -50, maximum: 100 })),
  },
  closed,
)
export type DoubaoSample = Type.Static<typeof DoubaoSample>

/** All that the service ever tells about a stored key. */
export interface VendorKeyState {
  configured: boolean
}

export interface DoubaoSpeechSettings extends VendorKeyState {
  /** Whether the vendor's two services have different keys. */
  distinctKeys: boolean
  defaultVoiceId?: string
}

/** The vendors whose one key is read and saved at their own path. */
export type SingleKeyVendor = Native3DProvider | 'elevenlabs'
type RegionKeyPath = `/settings/models/providers/:providerId/${'seedance' | 'minimax'}-key`

type VendorKeyApi = Record<`GET /settings/models/providers/${SingleKeyVendor}`, { answer: VendorKeyState }> &
  Record<
    `PUT /settings/models/providers/${SingleKeyVendor}` | `PUT ${RegionKeyPath}`,
    { body: VendorKey; answer: VendorKeyState }
  > &
  Record<`DELETE ${RegionKeyPath}` | 'DELETE /settings/models/providers/elevenlabs/credential', object>

export interface VendorsApi extends VendorKeyApi {
  'GET /settings/models/providers/volcengine-tts': { answer: DoubaoSpeechSettings }
  'PUT /settings/models/providers/volcengine-tts': {
    body: Type.Static<typeof DoubaoSpeechUpdate>
    answer: DoubaoSpeechSettings
  }
  /** An MP3, which the vendor bills. */
  'POST /settings/models/providers/volcengine-tts/preview': { body: DoubaoSample; answer: Bytes }
}
