import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { ownEntry } from '#shared/core/record.ts'
import { manifestHooks, type PluginHook } from './host/plugin-hooks.ts'
import { pluginDisplayNameIssue, type ManifestIssue } from './manifest/index.ts'
import type { PluginManifest } from './manifest/schema.ts'
import { isPluginSettingsCommand } from './plugin-settings.ts'

/** From the package's root. */
export const PLUGIN_MANIFEST_PATH = '.brivalto-plugin/plugin.json'
/** Files and folders of one package or archive. */
export const PLUGIN_ARCHIVE_MAX_ENTRIES = 5000
export const PLUGIN_ARCHIVE_MAX_BYTES = 50 * 1024 * 1024
export const PLUGIN_SKILL_CONTENT_MAX_BYTES = 512 * 1024
/** Small, since a tool's schema goes to the model with every request. */
export const PLUGIN_TOOL_SCHEMA_MAX_BYTES = 32 * 1024
export const PLUGIN_ICON_MAX_BYTES = 1024 * 1024
/** In pixels; for an SVG's view box, in user units. */
export const PLUGIN_ICON_MAX_DIMENSION = 2048
export const PLUGIN_LOCALES = ['en', 'zh-CN'] as const satisfies InterfaceLocale[]

/** What a valid package offers. A file of the package is named "./" and its path, with "/" between folders. */
export interface PluginIndexEntry {
  id: string
  version: string
  /** The package's folder, absolute. */
  root: string
  /** SHA-256 of all its file names and bytes, in hexadecimal. */
  digest: string
  manifest: PluginManifest
  strings: Partial<Record<InterfaceLocale, Record<string, string>>>
  /** Sorted by name. */
  skills: PluginSkill[]
  /** By file name. */
  toolSchemas: Record<string, Record<string, unknown>>
  /** Set for the copy that one project carries. */
  source?: 'project'
}

export interface PluginSkill {
  name: string
  description: string
  /** The file name of its `SKILL.md`. */
  path: string
}

/** `path` points into the manifest, names a file of the package, or is empty for the package as a whole. */
export interface PluginPackageIssue extends ManifestIssue {
  fix?: 'update-app' | 'update-plugin'
}

/** `ignored` says what of the manifest this version leaves aside. */
export type PluginPackageResult =
  | { ok: true; entry: PluginIndexEntry; ignored?: ManifestIssue[] }
  | { ok: false; issues: PluginPackageIssue[]; ignored?: ManifestIssue[] }

/** The key that a text of the form "%key%" names. */
export function localeKeyOf(text: string): string | undefined {
  return /^%([\w.-]+)%$/.exec(text)?.[1]
}

export function localeFileOf(locale: InterfaceLocale): string {
  return `./locales/${locale}.json`
}

/** A manifest's text as it is shown: "%key%" is looked up in the locale, then in English. */
export function localizePluginString(
  { strings }: Pick<PluginIndexEntry, 'strings'>,
  text: string,
  locale: InterfaceLocale,
): string {
  const key = localeKeyOf(text)
  if (key === undefined) return text
  return ownEntry(strings[locale], key) ?? ownEntry(strings.en, key) ?? text
}

/** What a package adds; the lists hold titles. */
export interface PluginAdds {
  projectTypes: string[]
  panels: string[]
  commands: string[]
  mcpServers: string[]
  modelProviders: string[]
  agents: string[]
  tools: number
  skills: number
  hooks?: PluginHook[]
  instructions?: string
}

export function pluginAdds(
  { manifest, skills }: Pick<PluginIndexEntry, 'manifest' | 'skills'>,
  localize: (text: string) => string,
): PluginAdds {
  const { contributes = {} } = manifest
  const titles = (items: { title: string }[] = []) => items.map(({ title }) => localize(title))
  const hooks = manifestHooks(manifest)
  return {
    projectTypes: titles(contributes.projectTypes),
    panels: titles(contributes.panels),
    commands: titles(contributes.commands?.filter(({ id }) => !isPluginSettingsCommand(manifest, id))),
    mcpServers: titles(contributes.mcpServers),
    modelProviders: titles(contributes.providers),
    agents: titles(contributes.agents),
    tools: contributes.tools?.length ?? 0,
    skills: skills.length,
    ...(hooks.length > 0 && { hooks }),
    ...(contributes.instructions && { instructions: contributes.instructions }),
  }
}

/** For a package being written or packed. Installing doesn't ask this, so that earlier releases still load. */
export function pluginDisplayNameIssues({
  manifest,
  strings,
}: Pick<PluginIndexEntry, 'manifest' | 'strings'>): PluginPackageIssue[] {
  const judge = (path: string, name: string | undefined) => {
    const message = name !== undefined && pluginDisplayNameIssue(name)
    return message ? [{ path, message }] : []
  }
  const key = localeKeyOf(manifest.displayName)
  if (key === undefined) return judge('/displayName', manifest.displayName)
  return PLUGIN_LOCALES.flatMap((locale) =>
    judge(`${localeFileOf(locale)}: ${key}`, ownEntry(strings[locale], key)),
  )
}
