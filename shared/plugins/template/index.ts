/*
 * Builds the files of a new plugin as texts by path, without writing anything to disk.
 * `pluginTemplate` first refuses unusable names, then takes the package files from
 * `pluginPackageFiles` and adds the publishing files, which are given the package's top-level
 * entries. `pluginPackageFiles` merges what each part from `templateParts` brings into one
 * manifest and one table of strings; it makes no check of the names itself.
 */
import type { PluginContributes } from '../manifest/contributions-schema.ts'
import {
  PLUGIN_HOST_API_VERSION,
  PLUGIN_MANIFEST_SCHEMA_URL,
  pluginDisplayNameIssue,
} from '../manifest/index.ts'
import type { PluginCapabilities, PluginManifest } from '../manifest/schema.ts'
import { PERSONAL_PUBLISHER, SLUG_SOURCE } from '../plugin-id.ts'
import { PLUGIN_MANIFEST_PATH } from '../plugin-package.ts'
import { NATIVE_ENTRY, templateParts, type PluginTemplateOptions } from './parts.ts'
import { pluginPublishingFiles } from './publishing-files.ts'

/** Texts by path, with "/" between folders. */
export type TemplateFiles = Record<string, string>

const ID_PART = new RegExp(`^${SLUG_SOURCE}$`)
const FIRST_VERSION = '0.1.0'

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">
  <rect x="3" y="3" width="18" height="18" rx="5" fill="#5b6cff" />
  <path d="M8 12h8M12 8v8" stroke="#fff" stroke-width="2" stroke-linecap="round" />
</svg>
`

/** A whole new package, with what its release needs. Throws a sentence when a name can't be used. */
export function pluginTemplate(options: PluginTemplateOptions): TemplateFiles {
  // The first problem wins: publisher, then name, then display name.
  const issue = pluginTemplateIssue(options) ?? pluginDisplayNameIssue(options.displayName)
  if (issue) throw new Error(issue)
  const files = pluginPackageFiles(options)
  // "panel/index.html" becomes "panel". A name repeats when its folder holds several files, as
  // `locales` does.
  const published = Object.keys(files).map((path) => path.split('/')[0]!)
  return { ...files, ...pluginPublishingFiles(options, FIRST_VERSION, published) }
}

/** Why a plugin can't be published under these names. */
export function pluginTemplateIssue({
  publisher,
  name,
}: Pick<PluginTemplateOptions, 'publisher' | 'name'>): string | undefined {
  if (!ID_PART.test(publisher))
    return `${publisher} isn't a publisher: use lowercase letters, digits and hyphens, as in your GitHub name, lowercased`
  if (publisher === PERSONAL_PUBLISHER)
    return `The publisher ${PERSONAL_PUBLISHER} is kept for Brivalto; use your GitHub name, lowercased`
  if (!ID_PART.test(name)) return `${name} isn't a plugin name: use lowercase letters, digits and hyphens`
  return undefined
}

/** The plugin's own files, which work for any publisher. */
export function pluginPackageFiles(options: PluginTemplateOptions): TemplateFiles {
  const { publisher, name, displayName, description } = options
  const parts = templateParts(options)
  // Collected apart from `contributes` because the panel and native parts both bring commands, and
  // `Object.assign` would keep only the last list.
  const commands = parts.flatMap((part) => part.commands ?? [])
  const capabilities: PluginCapabilities = Object.assign({}, ...parts.map((part) => part.capabilities))
  // `Object.assign` skips `false`, so a plugin without commands gets no `commands` key. The merge
  // is shallow: of two parts with the same key, the later would replace the earlier.
  const contributes: PluginContributes = Object.assign(
    {},
    ...parts.map((part) => part.contributes),
    commands.length > 0 && { commands },
  )
  // Fields that are `undefined` here, such as `entrypoints` without a native part, are left out by
  // `JSON.stringify`. The texts between percent signs are keys in the locale files.
  const manifest: PluginManifest = {
    $schema: PLUGIN_MANIFEST_SCHEMA_URL,
    id: `${publisher}/${name}`,
    version: FIRST_VERSION,
    engines: { 'brivalto-api': `^${PLUGIN_HOST_API_VERSION}` },
    displayName: '%plugin.name%',
    description: '%plugin.description%',
    icon: './assets/icon.svg',
    ui: contributes.panels && { major: 1 },
    entrypoints: capabilities.native ? { native: NATIVE_ENTRY } : undefined,
    capabilities: Object.keys(capabilities).length > 0 ? capabilities : undefined,
    contributes,
  }
  const strings = jsonFile(
    Object.assign(
      { 'plugin.name': displayName, 'plugin.description': description },
      ...parts.map((part) => part.strings),
    ),
  )
  // The fixed files come last, so they win over a part's file with the same path.
  return {
    ...Object.assign({}, ...parts.map((part) => part.files)),
    [PLUGIN_MANIFEST_PATH]: jsonFile(manifest),
    'assets/icon.svg': ICON,
    'locales/en.json': strings,
    'locales/zh-CN.json': strings, // for the author to translate
  }
}

function jsonFile(value: unknown) {
  return `${JSON.stringify(value, null, 2)}\n`
}
