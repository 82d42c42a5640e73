/*
 * Defines the format of the preferences file and reads it for the store. readPreferences parses
 * the text, checks it against the schema, then checks reasoning levels and restores 3D models, and
 * throws at the first problem. The remaining helpers work on preferences already in memory and
 * return new objects or the one they were given, without changing it.
 */
import { readFile } from 'node:fs/promises'
import Type from 'typebox'
import { Compile } from 'typebox/compile'
import {
  RESPONSES_TRANSPORT_MODES,
  type MediaModelUsage,
  type ResponsesTransportMode,
} from '#shared/core/contracts.ts'
import { ownEntry } from '#shared/core/record.ts'
import {
  normalizeNativeModel3D,
  type Native3DProvider,
  type NativeModel3D,
} from '#shared/media/model3d/model3d-presets.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { normalizeThinkingLevelMap } from '../custom-providers/custom-model-capabilities.ts'

/**
 * Used by the schema and by the store when it saves, so the store can't write a list that the next
 * load refuses.
 */
export const MAX_3D_MODELS = 2000

const TextRecord = Type.Record(Type.String(), Type.Unknown())
const DefaultModel = Type.Object({
  provider: Type.String({ minLength: 1 }),
  id: Type.String({ minLength: 1 }),
})
/**
 * The entries are unknown to the schema; restoreModels3D checks them one by one.
 */
const SavedModels3D = Type.Array(Type.Unknown(), { maxItems: MAX_3D_MODELS })

/** What makes a provider a custom one; its language models are in the model runtime's own file. */
const CustomProviderEntry = Type.Object({
  authentication: Type.Enum(['api_key', 'none']),
  preset: Type.Optional(Type.String()),
  modelConfigurationVersion: Type.Optional(Type.Number()),
  /** By model id, as the endpoint reported it; so is the last one. */
  reportedAdaptiveThinking: Type.Optional(Type.Record(Type.String(), Type.Boolean())),
  models: Type.Optional(Type.Array(TextRecord)),
  reasoningCapabilities: Type.Optional(TextRecord),
})
export type CustomProviderEntry = Type.Static<typeof CustomProviderEntry>

/** `model-visibility.json`. Fields and entries that this version doesn't know stay as they are. */
const Preferences = Type.Object({
  version: Type.Literal(1),
  /** Models left out of the pickers. A provider's key, even with an empty list, means that the person chose. */
  hidden: Type.Record(Type.String(), Type.Array(Type.String())),
  disabled: Type.Optional(Type.Array(Type.String())),
  customProviders: Type.Optional(Type.Record(Type.String(), CustomProviderEntry)),
  responsesTransports: Type.Optional(Type.Unknown()),
  nativeModels3D: Type.Optional(
    Type.Object(
      {
        meshy: Type.Optional(SavedModels3D),
        tripo: Type.Optional(SavedModels3D),
        hyper3d: Type.Optional(SavedModels3D),
      },
      { additionalProperties: false },
    ),
  ),
  defaultImageModel: Type.Optional(DefaultModel),
  defaultVideoModel: Type.Optional(DefaultModel),
  defaultModel3D: Type.Optional(DefaultModel),
  defaultSpeechModel: Type.Optional(DefaultModel),
  defaultSoundEffectModel: Type.Optional(DefaultModel),
  defaultMusicModel: Type.Optional(DefaultModel),
  mediaGenerationOff: Type.Optional(Type.Array(Type.Unknown())),
})
export type Preferences = Type.Static<typeof Preferences>

export type SavedModels3D = Partial<Record<Native3DProvider, NativeModel3D[]>>

/**
 * Also serves as the content of a file that doesn't exist yet.
 */
export const NO_PREFERENCES: Preferences = { version: 1, hidden: {} }

/** Where the default model of each kind of media is kept. */
export const DEFAULT_KEYS = {
  image: 'defaultImageModel',
  video: 'defaultVideoModel',
  '3d': 'defaultModel3D',
  speech: 'defaultSpeechModel',
  'sound-effect': 'defaultSoundEffectModel',
  music: 'defaultMusicModel',
} as const satisfies Record<MediaModelUsage, keyof Preferences>

/**
 * The first match wins, so the two patterns for parts of a custom provider must stay above the
 * general one.
 */
const PROBLEMS: [place: RegExp, message: string][] = [
  [/^\/disabled/, 'Invalid disabled providers'],
  [/^\/customProviders\/[^/]+\/reportedAdaptiveThinking/, 'Invalid adaptive thinking capabilities'],
  [/^\/customProviders\/[^/]+\/reasoningCapabilities/, 'Invalid provider reasoning capabilities'],
  [/^\/customProviders/, 'Invalid custom providers'],
  [/^\/nativeModels3D/, 'Invalid native 3D models'],
  [/^\/default/, 'Invalid default media model'],
]

/** Reads and validates the whole file, so that later users can trust its type. */
export async function readPreferences(
  path: string,
): Promise<{ preferences: Preferences; models3D: SavedModels3D }> {
  // Just a missing file gets the defaults. Text that isn't JSON throws in the next line, which
  // keeps the store from writing over it.
  const text = await readFile(path, 'utf8').catch(ifMissing(JSON.stringify(NO_PREFERENCES)))
  const preferences = checked(JSON.parse(text))
  // Called for its error alone: an unknown level such as "turbo" fails the load, and the stored
  // maps stay as written.
  for (const { reasoningCapabilities = {} } of Object.values(preferences.customProviders ?? {}))
    Object.values(reasoningCapabilities).forEach(normalizeThinkingLevelMap)
  return { preferences, models3D: restoreModels3D(preferences) }
}

function checked(value: unknown): Preferences {
  const validator = Compile(Preferences)
  if (validator.Check(value)) return value
  // Reports the first error by its path, such as /disabled. A path that no pattern matches gets
  // the general message.
  const place = validator.Errors(value)[0]?.instancePath ?? ''
  throw new Error(
    PROBLEMS.find(([pattern]) => pattern.test(place))?.[1] ?? 'Invalid model visibility settings',
  )
}

function restoreModels3D({ nativeModels3D = {} }: Preferences): SavedModels3D {
  // The schema allows just the known providers as keys, which is what the cast below relies on.
  const restored = Object.entries(nativeModels3D).map(([provider, definitions]) => {
    const models = definitions.map((definition) =>
      normalizeNativeModel3D(provider as Native3DProvider, definition, 'restore'),
    )
    // Compared after normalizing. Versions are looked up by id, so a second one with the same id
    // could never be reached.
    if (new Set(models.map(({ id }) => id)).size < models.length) throw new Error('Duplicate 3D model IDs')
    return [provider, models]
  })
  return Object.fromEntries(restored) as SavedModels3D
}

/** A newer version may have written a mode that this one doesn't know; it stays in the file and reads as "auto". */
export function savedTransport(
  { responsesTransports }: Preferences,
  provider: string,
): ResponsesTransportMode {
  const mode = ownEntry(transports(responsesTransports), provider)
  return RESPONSES_TRANSPORT_MODES.find((known) => known === mode) ?? 'auto'
}

/**
 * "auto" is the absence of an entry. Setting it where none exists returns the same object, so a
 * caller that compares by identity sees no change.
 */
export function withTransport(
  preferences: Preferences,
  provider: string,
  mode: ResponsesTransportMode,
): Preferences {
  const saved = transports(preferences.responsesTransports)
  if (mode !== 'auto') return { ...preferences, responsesTransports: { ...saved, [provider]: mode } }
  if (!Object.hasOwn(saved, provider)) return preferences
  return { ...preferences, responsesTransports: without(saved, provider) }
}

/**
 * The schema accepts anything here, so a value that isn't a plain record reads as empty. The
 * result is a copy.
 */
function transports(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : {}
}

/**
 * Always returns a new record, empty for undefined; the input stays as it is.
 */
export function without<T>(record: Readonly<Record<string, T>> | undefined, name: string): Record<string, T> {
  return Object.fromEntries(Object.entries(record ?? {}).filter(([key]) => key !== name))
}
