/*
 * Sorts a plugin listing onto the shelves of the table and works out what is shown for a search
 * and a chosen shelf or section. A listing is shelved once and kept, and each query then only
 * filters that result. The page and the detail dialog start from the same filled shelves, but the
 * page cuts them to previews when everything is shown without a query. The rest gives labels and
 * facts for single plugins.
 */
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { isGatewayPlugin, pluginRoles, PROVIDER_KINDS } from '#shared/plugins/plugin-roles.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { isOfficialPlugin, pluginSearchText, publisherHandle } from '../catalog/plugin-facts.ts'
import '../catalog/texts.ts'
import { PLUGIN_SHELVES, type ShelfSection } from './shelf-table.ts'
import './texts.ts'

export const SHELF_IDS = PLUGIN_SHELVES.map(({ id }) => id)
const SHELF_PREVIEW_SIZE = 8

export interface FilledSection {
  id: string
  plugins: ListedPlugin[]
}

export interface FilledShelf extends FilledSection {
  sections: FilledSection[]
}

/** Every shelf with the plugins that the query finds on it, by name. `query` is trimmed and in lower case. */
export function shelvesFor(plugins: readonly ListedPlugin[], query: string): FilledShelf[] {
  // The filled shelves and their sections stand in the order of the table, so the indexes below
  // can pair them with their words. Sections that lose all plugins are therefore kept as empty
  // ones.
  const shelves = shelve(plugins)
  if (!query) return shelves

  const found = new Set(plugins.filter((plugin) => searchTextOf(plugin).includes(query)))
  return PLUGIN_SHELVES.map((shelf, at) => {
    const full = shelves[at]!
    // A word of the shelf finds it whole, whatever its plugins say of themselves.
    if (matchesWords(query, shelf.words)) return full
    const sections = full.sections.map((section, place) =>
      matchesWords(query, shelf.sections[place]!.words) ? section : keep(section, found),
    )
    // A shelf with sections keeps what is left in any of them, including plugins found only by a
    // section's word. One without sections is filtered by the plugins' own text.
    const kept = sections.length > 0 ? new Set(sections.flatMap((section) => section.plugins)) : found
    return { ...keep(full, kept), sections }
  })
}

/** What Discover shows for the current choice: "all", a shelf or a section. */
export function visibleSections(shelves: FilledShelf[], current: string, query: string): FilledSection[] {
  if (query) return searchOrder(shelves, current, query)
  return current === 'all' ? previewShelves(shelves) : shelfSections(shelves, current)
}

/** The ids that the detail dialog steps through: whole shelves, not only their previews. */
export function discoverOrder(plugins: readonly ListedPlugin[], query: string, current: string): string[] {
  const shelves = shelvesFor(plugins, query)
  return searchOrder(shelves, current, query).flatMap((section) => section.plugins.map(({ id }) => id))
}

/** What the query names comes first: it may also be one of the words that find a whole shelf. */
function searchOrder(shelves: FilledShelf[], current: string, query: string): FilledSection[] {
  const sections = current === 'all' ? dedupeSections(shelves) : shelfSections(shelves, current)
  if (!query) return sections
  // 0 if the name contains the query, 1 if only the search text does, 2 if a word of the shelf or
  // section found it. The query contains itself, so the result is never -1.
  const rank = (plugin: ListedPlugin) =>
    [plugin.displayName.toLowerCase(), searchTextOf(plugin), query].findIndex((text) => text.includes(query))
  return sections
    .map(({ id, plugins }) => {
      // Grouping keeps the order inside each rank, so equal matches stay as they were on the
      // shelf.
      const byRank = Map.groupBy(plugins, rank)
      const ranks = [0, 1, 2].filter((each) => byRank.has(each))
      // A section is placed by its best plugin, and an empty one gets 3 and goes last. Sections
      // with equal ranks keep the table's order because the sort is stable.
      return { id, first: ranks[0] ?? 3, plugins: ranks.flatMap((each) => byRank.get(each)!) }
    })
    .sort((a, b) => a.first - b.first)
}

/**
 * Takes the id of a shelf or of one of its sections, and gives the shelf in both cases.
 */
export function findShelf(id: string) {
  return PLUGIN_SHELVES.find(
    (shelf) => shelf.id === id || shelf.sections.some((section) => section.id === id),
  )
}

export function sectionLabel(id: string): string {
  return t(`pluginCatalog.sections.${id}`)
}

/**
 * "models-image" gives the labels of both shelf and section, "models" only its own.
 */
export function shelfTitle(id: string): string {
  const shelf = findShelf(id)
  return shelf && shelf.id !== id ? `${sectionLabel(shelf.id)} · ${sectionLabel(id)}` : sectionLabel(id)
}

/** The one shelf that an installed plugin is listed under. */
export function installedShelf(counts: Parameters<typeof pluginRoles>[0]): string {
  // Only the first role counts, so a plugin with several is still listed once.
  const [role = 'tools'] = pluginRoles(counts)
  const hasCategory = ({ holds }: ShelfSection) =>
    'category' in holds && counts.categories?.includes(holds.category)
  // Tool shelves need a matching category as well: ["art", "testing"] gives "create", which stands
  // before "ship". Without a match the plugin goes to "more".
  const shelf = PLUGIN_SHELVES.find(
    (each) => each.role === role && (role !== 'tools' || each.sections.some(hasCategory)),
  )
  return shelf?.id ?? 'more'
}

export function pluginFactLine({ id, categories, providerKinds = [] }: ListedPlugin): string | undefined {
  // Filtering the full list puts the kinds in its order, not in the order the plugin names them.
  const kinds = PROVIDER_KINDS.filter((kind) => providerKinds.includes(kind))
  const isGateway = isGatewayPlugin(categories) && kinds.length > 0
  const parts = [
    ...(isOfficialPlugin(id) ? [] : [t('pluginCatalog.community'), publisherHandle(id)]),
    ...(isGateway ? [t('pluginCatalog.gateway')] : []),
    ...(isGateway || kinds.length > 1 ? kinds.map((kind) => t(`capability.${kind}`)) : []),
  ]
  // An official plugin with a single kind that is no gateway has nothing to say, and gets
  // undefined instead of an empty line.
  return parts.join(' · ') || undefined
}

/**
 * Keyed by the plugin object, so a text can be freed together with its listing.
 */
const searchTexts = new WeakMap<ListedPlugin, string>()

function searchTextOf(plugin: ListedPlugin): string {
  const text = searchTexts.get(plugin) ?? pluginSearchText(plugin)
  searchTexts.set(plugin, text)
  return text
}

/** A listing is sorted and shelved once, so that a keystroke only filters. */
const shelved = new WeakMap<readonly ListedPlugin[], FilledShelf[]>()

function shelve(plugins: readonly ListedPlugin[]): FilledShelf[] {
  // Recognized by the array itself, not by its content: pass the same array again to profit from
  // this, and don't change it in place.
  const known = shelved.get(plugins)
  if (known) return known

  const { compare } = new Intl.Collator(currentLanguage)
  const sorted = plugins.toSorted((a, b) => compare(a.displayName, b.displayName))
  const placed = sorted.flatMap((plugin) => placesOf(plugin).map((place) => ({ place, plugin })))
  const byPlace = Map.groupBy(placed, ({ place }) => place)
  // Makes a new array on each call, so sorting one section in place below leaves the other lists
  // alone.
  const at = (id: string) => (byPlace.get(id) ?? []).map(({ plugin }) => plugin)
  // Puts gateways behind the rest of a provider kind; the stable sort leaves both groups in order
  // of name.
  const gatewaysLast = (a: ListedPlugin, b: ListedPlugin) =>
    Number(isGatewayPlugin(a.categories)) - Number(isGatewayPlugin(b.categories))
  const shelves = PLUGIN_SHELVES.map(({ id, sections }) => ({
    id,
    plugins: at(id),
    sections: sections.map(({ id, holds }) => ({
      id,
      plugins: 'kind' in holds ? at(id).sort(gatewaysLast) : at(id),
    })),
  }))
  shelved.set(plugins, shelves)
  return shelves
}

/** The ids of the shelves and sections that hold a plugin. */
function placesOf(plugin: ListedPlugin): string[] {
  const roles = pluginRoles(plugin)
  const places = PLUGIN_SHELVES.filter(({ role }) => roles.includes(role)).flatMap(({ id, sections }) => {
    const holding = sections.filter((section) => inShelfSection(plugin, section)).map((section) => section.id)
    // A shelf with sections holds a plugin only if one of them does; the role alone isn't enough.
    return sections.length === 0 || holding.length > 0 ? [id, ...holding] : []
  })
  // So that each plugin can be found somewhere, even with an unknown category or none.
  return places.length > 0 ? places : ['more', 'other']
}

/**
 * An `uncategorized` section ends up false here and is filled only by the fallback for plugins
 * without a place.
 */
function inShelfSection({ categories = [], providerKinds = [] }: ListedPlugin, { holds }: ShelfSection) {
  if ('gateway' in holds) return isGatewayPlugin(categories)
  if ('kind' in holds) return providerKinds.includes(holds.kind)
  return 'category' in holds && categories.some((category) => category === holds.category)
}

function matchesWords(query: string, words: string[]) {
  // A word inside the query is enough, as "pixel" in "pixel art". The start of a word counts from
  // two characters on, since a single letter would find too many sections.
  return words.some((word) => query.includes(word) || (query.length >= 2 && word.startsWith(query)))
}

function keep({ id, plugins }: FilledSection, kept: Set<ListedPlugin>): FilledSection {
  return { id, plugins: plugins.filter((plugin) => kept.has(plugin)) }
}

function shelfSections(shelves: FilledShelf[], id: string): FilledSection[] {
  const shelf = shelves.find((each) => each.id === id)
  // Not a shelf, so it is taken as a section's id. An unknown id gives an empty list.
  if (!shelf) return shelves.flatMap(({ sections }) => sections).filter((section) => section.id === id)
  const filled = shelf.sections.filter(({ plugins }) => plugins.length > 0)
  // A single filled section would only repeat the shelf, so the shelf is shown as one block under
  // its own id.
  return filled.length < 2 ? [shelf] : dedupeSections(filled)
}

/** Each plugin stays in the first section that holds it. */
function dedupeSections(sections: FilledSection[]): FilledSection[] {
  // Filled while the sections are filtered in order, which is why the first one wins. `add`
  // returns the set, which is truthy and keeps the plugin.
  const seen = new Set<ListedPlugin>()
  return sections
    .map(({ id, plugins }) => ({
      id,
      plugins: plugins.filter((plugin) => !seen.has(plugin) && seen.add(plugin)),
    }))
    .filter(({ plugins }) => plugins.length > 0)
}

/** A few of each shelf. One that an earlier shelf showed comes again only to fill up. */
function previewShelves(shelves: FilledShelf[]): FilledSection[] {
  const shown = new Set<ListedPlugin>()
  return shelves
    .filter(({ plugins }) => plugins.length > 0)
    .map((shelf) => {
      // Unseen plugins come first when choosing, but `keep` then shows the chosen ones in the
      // shelf's own order.
      const fresh = shelf.plugins.filter((plugin) => !shown.has(plugin))
      const repeated = shelf.plugins.filter((plugin) => shown.has(plugin))
      const chosen = new Set([...fresh, ...repeated].slice(0, SHELF_PREVIEW_SIZE))
      for (const plugin of chosen) shown.add(plugin)
      return keep(shelf, chosen)
    })
}
