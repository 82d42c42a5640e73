import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'
import type { MediaCatalogEntry } from '../media-catalog.ts'
import type { AudioKind } from './audio-kinds.ts'
import { currentAudioModel } from './audio-legacy.ts'
import type { AudioOutputFormat } from './audio.ts'

export interface AudioCapabilities {
  /** Empty for a model that only transcribes. */
  produces: readonly AudioKind[]
  /** The prompt is the text to be spoken, not a description. */
  readsText?: boolean
  transcribes?: boolean
  formats: readonly AudioOutputFormat[]
  sampleRatesByFormat?: Partial<Record<AudioOutputFormat, readonly number[]>>
  channels?: readonly number[]
  languages?: readonly string[]
  /** Equal bounds mean one fixed speed. */
  speedRange?: readonly [lowest: number, highest: number]
  maxTextCharacters?: number
  /** A model that declares either bound takes a length. */
  minDurationSeconds?: number
  maxDurationSeconds?: number
  supportsLoop?: boolean
  supportsInstrumental?: boolean
  /** Takes a voice id. */
  supportsSpeaker?: boolean
  supportsPitch?: boolean
  supportsVolume?: boolean
  supportsStyle?: boolean
  supportsSSML?: boolean
  /** Takes the `SPEECH_OPTION_KEYS` and an output bit rate. */
  supportsSpeechOptions?: boolean
  /** Speech needs one of the provider's voices. */
  requiresVoice?: boolean
}

export interface AudioCatalogModel extends MediaCatalogEntry {
  protocol: 'volcengine-tts-v3' | 'volcengine-seed-audio-v3' | 'elevenlabs-v1' | 'plugin'
  capabilities: AudioCapabilities
}

export interface AudioProviderStatus {
  provider: string
  name: string
  defaultVoiceId?: string
  listsVoices?: true
  configured: boolean
  state: 'ready' | 'disabled' | 'not_configured' | 'error'
  message?: string
}

export type AudioDefaults = Partial<Record<AudioKind, ModelRef>>

/** Unlike the other catalogs it lists every provider, connected or not, and has a default for each kind. */
export interface AudioCatalog {
  models: AudioCatalogModel[]
  providers: AudioProviderStatus[]
  defaultModels?: AudioDefaults
}

export interface AudioVoice {
  id: string
  name: string
  previewUrl?: string
  labels?: Record<string, string>
}

export interface AudioVoicePage {
  voices: AudioVoice[]
  nextPageToken?: string
}

/** The model that a request uses. Nothing stands in for a requested model; a default that isn't ready is skipped. */
export function selectAudioModel(
  { models, defaultModels }: Pick<AudioCatalog, 'models' | 'defaultModels'>,
  requested?: ModelRef,
  kind?: AudioKind,
  projectDefaults?: AudioDefaults,
): AudioCatalogModel | undefined {
  const generating = models.filter(({ capabilities }) => capabilities.produces.length > 0)
  if (requested) return findModel(generating, requested)

  const fitting = generating.filter(({ capabilities }) => !kind || capabilities.produces.includes(kind))
  return (
    findModel(fitting, projectDefaults?.[kind ?? 'speech']) ??
    findModel(fitting, defaultModels?.[kind ?? 'speech']) ??
    fitting.find(({ capabilities }) => kind === 'speech' && capabilities.readsText) ??
    fitting[0]
  )
}

function findModel(models: AudioCatalogModel[], choice: ModelRef | undefined) {
  const current = currentAudioModel(choice)
  return models.find((model) => isSameModel(model, current))
}
