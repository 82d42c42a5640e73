/*
 * Defines the limits on audio settings once, as a map of optional properties, and derives the
 * static type from that map. The runtime import from `audio.ts` goes one way, since that module
 * takes back only the type.
 */
import Type from 'typebox'
import {
  AUDIO_OUTPUT_FORMATS,
  AUDIO_SAMPLE_RATES,
  AUDIO_VOICE_ID_MAX_LENGTH,
  AUDIO_VOICE_ID_PATTERN,
  DOUBAO_TTS_DIALECTS,
} from './audio.ts'

/**
 * A word has 1 to 9 characters, without whitespace or a slash, so `a/b` is refused.
 */
const Pronunciation = Type.Object(
  {
    word: Type.String({ minLength: 1, maxLength: 9, pattern: '^[^\\s/]+$' }),
    replacement: Type.String({ minLength: 1, maxLength: 200 }),
  },
  { additionalProperties: false },
)

/**
 * An empty object is valid, but an unknown field isn't. Numbers must match a listed value: 44_100
 * passes as a sample rate, 44_000 doesn't.
 */
const Output = Type.Object(
  {
    format: Type.Optional(Type.Enum(AUDIO_OUTPUT_FORMATS)),
    sampleRate: Type.Optional(Type.Enum(AUDIO_SAMPLE_RATES)),
    channels: Type.Optional(Type.Enum([1, 2])),
    bitRate: Type.Optional(Type.Enum([16_000, 32_000, 64_000, 160_000])),
  },
  { additionalProperties: false },
)

/** Spread into the schemas of the audio node, the agent's tool and plugins' requests. */
export const AUDIO_SETTINGS_PROPERTIES = {
  voiceId: Type.Optional(
    Type.String({ minLength: 1, maxLength: AUDIO_VOICE_ID_MAX_LENGTH, pattern: AUDIO_VOICE_ID_PATTERN }),
  ),
  voiceKind: Type.Optional(Type.Enum(['preset', 'cloned'])),
  voiceModel: Type.Optional(Type.Enum(['standard', 'expressive'])),
  language: Type.Optional(Type.String({ minLength: 1, maxLength: 40 })),
  autoLanguage: Type.Optional(Type.Boolean()),
  dialect: Type.Optional(Type.Enum(DOUBAO_TTS_DIALECTS)),
  style: Type.Optional(Type.String({ maxLength: 2000 })),
  /** One scale for all vendors, as for `volume`: 0 is normal. */
  speed: Type.Optional(Type.Integer({ minimum: -50, maximum: 100 })),
  pitch: Type.Optional(Type.Integer({ minimum: -12, maximum: 12 })),
  volume: Type.Optional(Type.Integer({ minimum: -50, maximum: 100 })),
  ssml: Type.Optional(Type.String({ maxLength: 10_000 })),
  pronunciation: Type.Optional(Type.Array(Pronunciation, { maxItems: 5000 })),
  /** Silence added at the end. */
  silenceMs: Type.Optional(Type.Integer({ minimum: 0, maximum: 30_000 })),
  /** The vendor's id of an earlier context to continue. */
  sectionId: Type.Optional(Type.String({ minLength: 1, maxLength: 120 })),
  output: Type.Optional(Output),
}
/**
 * A property added above also needs its key in `AUDIO_SETTING_KEYS`. The check there catches an
 * unknown key but not a missing one, and `audioSettings` drops what isn't listed.
 */
export type AudioSettings = Type.Static<Type.TObject<typeof AUDIO_SETTINGS_PROPERTIES>>
