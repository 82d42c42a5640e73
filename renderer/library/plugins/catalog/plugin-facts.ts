/*
 * Derives labels, search text and dates from the raw fields of a listed plugin. The functions keep
 * no state and don't depend on one another; what they return follows from their input and the
 * current language.
 */
import { PLUGIN_CATEGORIES } from '#shared/plugins/manifest/index.ts'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { BRIVALTO_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { PLUGIN_PROJECT_KINDS } from '#shared/projects/project-runtime.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { plainText } from '../../../widgets/plugins/plain-text.ts'
import { isBuiltInProjectType, projectTypeLabel } from '../../../widgets/project-list/project-types.ts'
import './texts.ts'

export function isOfficialPlugin(id: string): boolean {
  // The slash is part of the test, so a publisher whose name merely starts the same way doesn't
  // count.
  return id.startsWith(`${BRIVALTO_PUBLISHER}/`)
}

export function publisherHandle(id: string): string {
  return `@${id.split('/')[0]}`
}

export function pluginCategoryLabel(category: string): string {
  return t(`pluginCatalog.categories.${category}`)
}

export function knownPluginCategories({ categories = [] }: { categories?: readonly string[] }): string[] {
  // Can come out empty, so callers need a fallback label.
  return categories.filter((category) => PLUGIN_CATEGORIES.some((known) => known === category))
}

export function pluginSearchText(plugin: ListedPlugin): string {
  const { displayName, description, id, keywords = [], names = [] } = plugin
  return [displayName, description, id, ...keywords, ...names].join(' ').toLowerCase()
}

/** The project types that a plugin works with. A plugin's type that backs a built-in one counts as that one. */
export function appliesToLabels(appliesTo: readonly string[] = []): string[] {
  // Searches the table backwards, from the backing type to its built-in one; other entries stay as
  // they are.
  const builtIn = (entry: string) =>
    Object.keys(PLUGIN_PROJECT_KINDS).find((type) => PLUGIN_PROJECT_KINDS[type] === entry) ?? entry
  // The set merges a built-in type and its backing type when both are listed. For other types the
  // part after the colon is shown: "acme/tool:board" gives "board", and without a colon the whole
  // text stays.
  return [...new Set(appliesTo.map(builtIn))].map((type) =>
    isBuiltInProjectType(type) ? projectTypeLabel(type) : plainText(type.slice(type.indexOf(':') + 1)),
  )
}

export function formatDay(time = ''): string | undefined {
  // An empty string makes an invalid date too, so a missing time and an unreadable one both give
  // undefined.
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return undefined
  return date.toLocaleDateString(currentLanguage, { day: 'numeric', month: 'short', year: 'numeric' })
}
