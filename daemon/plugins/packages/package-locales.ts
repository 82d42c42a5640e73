/*
 * Reads the locale files of a package into string tables, then checks that English covers the
 * texts of the manifest. The first pass keeps each table that is well formed; the second extracts
 * the keys that the manifest's texts refer to and looks them up in English. Issues carry the path
 * of a locale file, not a place in the manifest.
 */
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import {
  localeFileOf,
  localeKeyOf,
  PLUGIN_LOCALES,
  type PluginIndexEntry,
  type PluginPackageIssue,
} from '#shared/plugins/plugin-package.ts'
import type { PackageFiles } from './read-package.ts'

/** The package's locale tables. English is the fallback, so it must define every key that the interface shows. */
export function readLocales(manifest: PluginManifest, files: PackageFiles) {
  const strings: PluginIndexEntry['strings'] = {}
  const issues: PluginPackageIssue[] = []
  for (const locale of PLUGIN_LOCALES) {
    const path = localeFileOf(locale)
    const bytes = files.get(path)
    // A locale without a file is no issue by itself; missing English shows up below once a text
    // uses a key.
    if (!bytes) continue
    const table = parseJson(bytes.toString())
    if (isLocaleTable(table)) strings[locale] = table
    else issues.push({ path, message: 'must be an object of non-empty strings' })
  }
  // The `Set` reports a key once, however many texts use it. A malformed English file leaves no
  // table, so each used key is then reported as missing too.
  for (const key of new Set(shownTexts(manifest).map((text) => text && localeKeyOf(text)))) {
    // Only own entries count, or `%toString%` would be found on the prototype.
    if (key && !ownEntry(strings.en, key))
      issues.push({ path: localeFileOf('en'), message: `missing %${key}%` })
  }
  return { strings, issues }
}

/**
 * One empty or non-string value refuses the whole table, but an empty object passes.
 */
function isLocaleTable(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every((text) => typeof text === 'string' && text !== '')
}

/**
 * A text field that is not gathered here is not checked against English. Absent optional fields
 * stay in the list as `undefined`, which the caller skips.
 */
function shownTexts(manifest: PluginManifest): (string | undefined)[] {
  const { examples = [], screenshots = [], configuration = {}, contributes: added = {} } = manifest
  const titles = (items: { title?: string }[] = []) => items.map(({ title }) => title)
  const described = (items: { title: string; description?: string }[] = []) =>
    items.flatMap(({ title, description }) => [title, description])
  return [
    [manifest.displayName, manifest.description, manifest.longDescription],
    examples,
    screenshots.map(({ caption }) => caption),
    described(Object.values(configuration)),
    described(added.projectTypes),
    titles(added.commands),
    added.settings?.groups.flatMap(({ title, rows }) => [
      title,
      ...described(rows.filter((row) => 'action' in row)),
    ]),
    titles(added.themes),
    added.providers?.flatMap(({ title, models }) => [title, ...titles(models)]),
    titles(added.panels),
    titles(added.previewDevices),
    added.previewFilters?.flatMap(({ title, source }) => [title, source]),
    titles(added.inputMaps),
    titles(added.browserShortcuts),
  ].flat()
}
