import { PREVIEW_SETTING_KEYS, type PreviewSettings } from '#shared/preview/preview-settings.ts'
import type { LocalFields, PortableSettings } from './project-record.ts'

export const PROJECT_SETTINGS_VERSION = 1

/** In the order in which they are written. A setting that is forgotten here wouldn't be stored. */
const SETTINGS = {
  name: true,
  webPreviewEnabled: true,
  startupDirectory: true,
  startupScript: true,
  packageManager: true,
  previewPath: true,
  previewViewport: true,
  mediaModelDefaults: true,
  mediaGenerationOff: true,
  appearance: true,
} satisfies Record<Exclude<keyof PortableSettings, keyof PreviewSettings>, true>

/** The settings that a project's folder carries. */
export const PROJECT_SETTING_KEYS = [
  ...(Object.keys(SETTINGS) as (keyof typeof SETTINGS)[]),
  ...PREVIEW_SETTING_KEYS,
]

/** Kinds of project that the project file doesn't tell apart. */
export const PROJECT_SETTING_KINDS = ['web-game', 'asset-canvas', 'godot-game', 'plugin'] as const
export type ProjectSettingKind = (typeof PROJECT_SETTING_KINDS)[number]

/** The content of a project folder's settings file, without its version. */
export type FolderSettings = PortableSettings & { kind?: ProjectSettingKind }

export function projectSettingKind({
  type,
  pluginType,
}: Pick<LocalFields, 'type' | 'pluginType'>): ProjectSettingKind | undefined {
  return pluginType ? undefined : PROJECT_SETTING_KINDS.find((kind) => kind === type)
}

export function projectSettings(
  project: PortableSettings & Pick<LocalFields, 'type' | 'pluginType'>,
): FolderSettings {
  const kind = projectSettingKind(project)
  return { ...structuredClone(portableSettings(project)), ...(kind && { kind }) }
}

/** The settings that travel with a project's folder, as far as they are set. */
export function portableSettings(source: PortableSettings): PortableSettings {
  const set = PROJECT_SETTING_KEYS.filter((key) => source[key] !== undefined)
  return { name: source.name, ...Object.fromEntries(set.map((key) => [key, source[key]])) }
}

export function projectSettingsFileText(settings: object): string {
  return `${JSON.stringify({ version: PROJECT_SETTINGS_VERSION, ...settings }, null, 2)}\n`
}

// A project archive is a ZIP file of the project's folder. Those of the first version held a manifest instead.
export const PROJECT_ARCHIVE_CONTENT_TYPE = 'application/vnd.brivalto.project-archive'
export const PROJECT_ARCHIVE_MAX_BYTES = 10 * 1024 ** 3
export const PROJECT_ARCHIVE_MAX_ENTRIES = 200_000
export const PROJECT_ARCHIVE_MANIFEST = 'brivalto-project.json'
export const PROJECT_ARCHIVE_FORMAT = 'brivalto-project'
export const PROJECT_ARCHIVE_VERSION = 1
export const PROJECT_ARCHIVE_WORKSPACE = 'workspace/'
export const PROJECT_ARCHIVE_COVER = 'cover.webp'
export const PROJECT_ARCHIVE_LOGO = 'logo.webp'
export const PROJECT_ARCHIVE_SETTING_KEYS = [...PROJECT_SETTING_KEYS, 'type', 'pluginType'] as const
