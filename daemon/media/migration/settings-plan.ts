import { asRecord } from '#shared/core/record.ts'
import type { PluginModel3D } from '#shared/plugins/manifest/media-schema.ts'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import type { SavedModel3DDefinition } from '#shared/plugins/media-models-api.ts'
import type { KeyProtection } from '../../core/settings/key-protection.ts'
import { ProviderModelSettingsStore } from '../../models/provider-settings/index.ts'
import { NO_PREFERENCES, type Preferences } from '../../models/provider-settings/preferences.ts'
import {
  MODEL_PREFERENCES,
  PLUGIN_CONFIGURATION,
  type Changes,
  type Snapshot,
} from './settings-transaction.ts'

/** As long as the plugins' settings accept. The old key files had no limit. */
const KEY = /^[\x21-\x7e]{1,4096}$/

/** What a vendor's move would do. It is worked out anew after the change, and then must change nothing. */
export interface SettingsPlan {
  /** Why the vendor can't move now: fixed codes, never a stored value. */
  blockers: string[]
  /** Whether there is a key on either side. Without one nothing moves. */
  hasKey: boolean
  changes: () => Promise<Changes>
}

/** The plan of a vendor that stays where it is. */
export function blocked(blockers: string[]): SettingsPlan {
  return { blockers, hasKey: false, changes: async () => new Map() }
}

export interface MoveNeeds {
  /** The data folder's real path. */
  directory: string
  keyProtection: KeyProtection
  plugins: PluginStores
}

/** The plugins' side of a move, read from its files: no plugin is loaded yet. */
export interface PluginStores {
  /** Whether the installed plugin is a reviewed release that may do all that it asks for in every project. */
  check: (pluginId: string) => Promise<PackageCheck>
  values: (dataDirectory: string) => Promise<StoredPluginValues>
  /** The person's choices among the models of plugins. Reading them can write the file in a newer form. */
  modelChoices: (dataDirectory: string) => Model3DChoices
}

export type PackageCheck =
  | { issue: string; manifest?: undefined }
  | { issue?: undefined; manifest: PluginManifest; release: { id: string; version: string; digest: string } }

interface StoredPluginValues {
  readOnly: boolean
  storedSecret(pluginId: string, field: string): StoredSecret
}

interface StoredSecret {
  /** A value of any type is stored. */
  occupied: boolean
  value?: string
}

export interface Model3DChoice {
  added: PluginModel3D[]
  hidden: string[]
  definitions?: SavedModel3DDefinition[]
}

interface Model3DChoices {
  get(provider: string, kind: '3d'): Promise<Model3DChoice>
  update(provider: string, kind: '3d', change: (choice: Model3DChoice) => Model3DChoice): Promise<void>
}

/** Opens the two shared files. One that can't be read gives its code in place of a store. */
export async function openStores(directory: string, plugins: PluginStores) {
  const preferences = new ProviderModelSettingsStore(directory, directory)
  const [values, isReadable] = await Promise.all([
    plugins.values(directory),
    preferences.load().then(
      () => true,
      () => false,
    ),
  ])
  const unreadable = [
    ...(values.readOnly ? ['plugin-settings-unreadable'] : []),
    ...(isReadable ? [] : ['model-preferences-unreadable']),
  ]
  return { values, preferences, unreadable }
}

/** A key that can't be opened now would pass for none, and be left behind for good. */
export async function hasLockedKey(bytes: Buffer | undefined, keyProtection: KeyProtection) {
  const stored = bytes?.toString().match(/protected:v1:[^"]*/g) ?? []
  const keys = await Promise.all(stored.map((text) => keyProtection.open(text)))
  return keys.includes(undefined)
}

export type KeyAction = 'absent' | 'target-only' | 'copy' | 'same' | 'conflict' | 'invalid'

export function keyAction(source: string | undefined, { occupied, value }: StoredSecret): KeyAction {
  if ((source && !KEY.test(source)) || (occupied && !KEY.test(value ?? ''))) return 'invalid'
  if (!source) return value ? 'target-only' : 'absent'
  if (!value) return 'copy'
  return value === source ? 'same' : 'conflict'
}

export function isKeyPresent(action: KeyAction): boolean {
  return action === 'copy' || action === 'same' || action === 'target-only'
}

/** A value as the plugins' settings store it. */
export type PluginValue = { type: 'secret' | 'text'; value: string }

/** The configuration file with these values of one plugin; `undefined` when there are none to add. */
export function withPluginValues(
  snapshot: Snapshot,
  pluginId: string,
  values: Record<string, PluginValue>,
): Buffer | undefined {
  if (Object.keys(values).length === 0) return undefined
  const file = asRecord(JSON.parse(snapshot.get(PLUGIN_CONFIGURATION)?.toString() ?? '{"version":1}'))
  const plugins = asRecord(file.plugins)
  const plugin = { ...asRecord(plugins[pluginId]), ...values }
  return formatted({ ...file, plugins: { ...plugins, [pluginId]: plugin } })
}

/** The preferences file after `edit`; `undefined` when that changed nothing. Unknown members stay, in their order. */
export function withPreferences(
  snapshot: Snapshot,
  edit: (preferences: Preferences) => Preferences,
): Buffer | undefined {
  const text = snapshot.get(MODEL_PREFERENCES)?.toString() ?? JSON.stringify(NO_PREFERENCES)
  const preferences: Preferences = JSON.parse(text)
  const edited = edit(preferences)
  return JSON.stringify(edited) === JSON.stringify(preferences) ? undefined : formatted(edited)
}

export function withDisabled(preferences: Preferences, provider: string): Preferences {
  return { ...preferences, disabled: [...new Set([...(preferences.disabled ?? []), provider])] }
}

/** The files that have new bytes. */
export function changesOf(files: Record<string, Buffer | undefined>): Changes {
  return new Map(Object.entries(files).filter((entry): entry is [string, Buffer] => entry[1] !== undefined))
}

export function formatted(value: object): Buffer {
  return Buffer.from(`${JSON.stringify(value, null, 2)}\n`)
}
