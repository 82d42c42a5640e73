/*
 * Turns the indexes that were read into the list of plugins the market shows, in the language
 * asked for. `survey` groups an index's versions by plugin in one pass, `listed` picks the version
 * to show for each and adds texts and repository facts, and `listedPlugins` merges the indexes and
 * sorts the result. Nothing is kept between calls: the caches live for one run over one index, and
 * the current time comes in as an argument. Blocked versions are collected separately.
 */
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { ownEntry } from '#shared/core/record.ts'
import { pluginApiIssue } from '#shared/plugins/manifest/compatibility.ts'
import {
  PLUGIN_CATEGORIES,
  PLUGIN_HOST_API_VERSION,
  PLUGIN_KEYWORDS_MAX,
  type PluginCategory,
} from '#shared/plugins/manifest/index.ts'
import type { BlockedVersion, ListedPlugin } from '#shared/plugins/market/listing.ts'
import { PROVIDER_KINDS } from '#shared/plugins/plugin-roles.ts'
import { isNewerPluginVersion, satisfiesVersionRange } from '#shared/plugins/plugin-version.ts'
import { avatarAccount, repositoryPage } from '../sources/github.ts'
import {
  blockReason,
  isInstallable,
  type IndexedPlugin,
  type InstallableVersion,
  type Localized,
  type MarketIndex,
} from './market-index.ts'
import { isIndexImagePath } from './market-source.ts'

const DAY_MS = 24 * 60 * 60_000
const CATEGORIES: ReadonlySet<string> = new Set(PLUGIN_CATEGORIES)

export interface ReadIndex {
  url: string
  index: MarketIndex
  /**
   * Only a main index supplies featured places, stars and other repository facts, and its plugins
   * alone are marked `sourceVerified`.
   */
  main: boolean
}

/** The plugins of all indexes in the recommended order. An earlier index wins a plugin that several list. */
export function listedPlugins(indexes: ReadIndex[], language: InterfaceLocale, now: number): ListedPlugin[] {
  const plugins = new Map<string, ListedPlugin>()
  for (const index of indexes)
    for (const plugin of listed(index, language)) if (!plugins.has(plugin.id)) plugins.set(plugin.id, plugin)

  const featured = indexes.find(({ main }) => main)?.index.featured ?? []
  const releases = releasedVersions(indexes)
  // The highest star count in the merged list, used to scale all scores. It is 0 if no plugin has
  // stars.
  const most = plugins.values().reduce((highest, { stars = 0 }) => Math.max(highest, stars), 0)
  const { compare } = new Intl.Collator()
  // Sorting goes by featured, then place, score, number of releases and name. Two plugins that the
  // featured list does not name both have place -1, so the comparison moves on to their scores.
  return Array.from(plugins.values(), (plugin) => ({
    plugin,
    place: featured.indexOf(plugin.id),
    score: marketScore(plugin, most, now),
    releases: releases.get(plugin.id)!.size,
  }))
    .sort(
      (a, b) =>
        Number(b.plugin.featured) - Number(a.plugin.featured) ||
        a.place - b.place ||
        b.score - a.score ||
        b.releases - a.releases ||
        compare(a.plugin.displayName, b.plugin.displayName),
    )
    .map(({ plugin }) => plugin)
}

export function blockedVersions({ versions }: MarketIndex): BlockedVersion[] {
  const blocked: BlockedVersion[] = []
  for (const { repository, plugin, version, rejected } of versions) {
    const reason = blockReason(rejected)
    // The id is left out when the entry names no plugin, so such a block can be matched only by
    // repository and version.
    if (reason !== undefined) blocked.push({ repository, ...(plugin && { id: plugin.id }), version, reason })
  }
  return blocked
}

/** From 0 to 1. Stars weigh most, yet a recent release with a complete page can outrank many old stars. */
export function marketScore(plugin: ListedPlugin, most: number, now: number): number {
  // On a logarithmic scale, so 99 stars against a top of 9999 give 0.5, not 0.01. The check for 0
  // avoids dividing 0 by 0.
  const stars = most === 0 ? 0 : Math.log1p(plugin.stars ?? 0) / Math.log1p(most)
  // A missing or unreadable date gives NaN, which counts as no recency below.
  const age = (now - Date.parse(plugin.publishedAt ?? '')) / DAY_MS
  // Full for the first 30 days, then falling evenly to 0 at 365 days: 164 days give 201 / 335 =
  // 0.6. The limits also hold a date in the future at 1.
  const recency = Number.isNaN(age) ? 0 : Math.min(1, Math.max(0, (365 - age) / (365 - 30)))
  const page = [plugin.sourceVerified, plugin.longDescription, plugin.screenshots, plugin.categories]
  // With 0.5 for stars, 0.6 for recency and two of the four page parts present, the score is 0.2 +
  // 0.18 + 0.15 = 0.53. A beta would get 0.4505.
  const score = 0.4 * stars + 0.3 * recency + (0.3 * page.filter(Boolean).length) / page.length
  return plugin.beta ? score * 0.85 : score
}

function listed({ url, index, main }: ReadIndex, language: InterfaceLocale): ListedPlugin[] {
  const { installable, firstPublished, sharedRepositories } = survey(index, main)
  const featured = new Set(main ? index.featured : [])
  // Tens of thousands of versions share a few API ranges and version numbers.
  const fitOf = remembered(apiFit)
  const fit = ({ api }: IndexedPlugin) => (api === undefined ? 'runs' : fitOf(api)) // older indexes don't say
  // A cache of caches: the outer one holds an inner one per candidate, so each ordered pair of
  // version numbers is compared once.
  const beats = remembered((candidate) => remembered((current) => isNewerListing(candidate, current)))
  // Gives undefined for an empty list. Of entries that are equally new, the first in index order
  // stays.
  const newest = (entries: InstallableVersion[]) =>
    entries.length === 0
      ? undefined
      : entries.reduce((best, entry) => (beats(entry.version)(best.version) ? entry : best))
  return Array.from(installable, ([id, entries]) => {
    // Prefers the newest version that runs here, and falls back to the newest of all so the plugin
    // stays visible. The fallback cannot be empty, as `survey` creates a list only together with
    // its first entry.
    const shown = newest(entries.filter(({ plugin }) => fit(plugin) === 'runs')) ?? newest(entries)!
    const waiting = newest(entries.filter(({ plugin }) => fit(plugin) === 'needs-app'))
    // If 1.0.0 runs and 2.0.0 needs a newer application, 1.0.0 is shown with 2.0.0 as `needsApp`.
    // A waiting 0.9.0 would not be mentioned. The identity check covers the case where the shown
    // version is itself the waiting one.
    const needsApp = waiting && (waiting === shown || isNewerListing(waiting.version, shown.version))
    const facts = main ? ownEntry(index.repositories, shown.repository) : undefined
    // Stars and age are the repository's, so they say nothing about one of several plugins in it.
    const ownFacts = sharedRepositories.has(shown.repository) ? undefined : facts
    return {
      id,
      version: shown.version,
      avatar: avatarAccount(facts?.avatar),
      publishedAt: shown.publishedAt,
      createdAt: ownFacts?.createdAt ?? firstPublished.get(id),
      size: shown.release.size,
      needsApp: needsApp ? waiting.version : undefined,
      repository: repositoryPage(shown.repository),
      sourceVerified: main,
      stars: ownFacts?.stars,
      featured: featured.has(id),
      source: main ? undefined : url,
      ...description(shown.plugin, language),
    }
  })
}

/** One pass over the index, which can hold tens of thousands of versions. */
function survey({ versions }: MarketIndex, main: boolean) {
  const installable = new Map<string, InstallableVersion[]>()
  const firstPublished = new Map<string, string>()
  const pluginIn = new Map<string, string>()
  const sharedRepositories = new Set<string>()
  for (const entry of versions) {
    const { plugin, repository, publishedAt } = entry
    if (!plugin) continue
    const { id } = plugin
    const other = pluginIn.get(repository)
    // Remembers the first plugin seen in a repository; a different id later marks the repository
    // as shared for good.
    if (other === undefined) pluginIn.set(repository, id)
    else if (other !== id) sharedRepositories.add(repository)

    const first = firstPublished.get(id)
    // Compared as text, which matches the order in time as long as the dates share one ISO format
    // and time zone.
    if (publishedAt && (!first || publishedAt < first)) firstPublished.set(id, publishedAt)
    // Stands after the bookkeeping above, so versions that cannot be installed still count for the
    // first publication and for shared repositories.
    if (!isInstallable(entry, main)) continue
    const entries = installable.get(id)
    if (entries) entries.push(entry)
    else installable.set(id, [entry])
  }
  return { installable, firstPublished, sharedRepositories }
}

/**
 * Counts distinct version numbers across all indexes, so a version listed twice counts once.
 * `listedPlugins` reads the size without a check, which works because a listed version has a
 * release and is therefore counted here.
 */
function releasedVersions(indexes: ReadIndex[]) {
  const released = new Map<string, Set<string>>()
  for (const { index } of indexes) {
    for (const { plugin, release, version } of index.versions) {
      if (!plugin || !release) continue
      if (!released.has(plugin.id)) released.set(plugin.id, new Set())
      released.get(plugin.id)!.add(version)
    }
  }
  return released
}

function apiFit(range: string) {
  if (satisfiesVersionRange(PLUGIN_HOST_API_VERSION, range)) return 'runs'
  return pluginApiIssue({ engines: { 'brivalto-api': range } })?.fix === 'update-app'
    ? 'needs-app'
    : 'neither'
}

function remembered<Result>(compute: (key: string) => Result) {
  const known = new Map<string, Result>()
  return (key: string) => {
    // Asks `has` and not the value, so a cached false is not computed again.
    if (!known.has(key)) known.set(key, compute(key))
    return known.get(key)!
  }
}

/** A release beats any prerelease, whatever the numbers say. */
function isNewerListing(candidate: string, current: string) {
  // Looks for a hyphen before any plus sign: 1.0.0-beta is a prerelease, while 1.0.0+build-5 is a
  // release because its hyphen belongs to the build part.
  const isRelease = (version: string) => !/^[^+]*-/.test(version)
  // If just one of the two is a release, it wins: 1.0.0 beats 2.0.0-beta.1, but not the other way
  // round.
  if (isRelease(candidate) !== isRelease(current)) return isRelease(candidate)
  return isNewerPluginVersion(candidate, current)
}

function description(plugin: IndexedPlugin, language: InterfaceLocale) {
  // Falls back to English, then to an empty text. An empty text in the chosen language counts as
  // present and is not replaced by the English one.
  const localized = (text: Localized | undefined) => text?.[language] ?? text?.en ?? ''
  // Duplicates are removed after translation, since different entries can read the same in one
  // language.
  const distinct = (texts?: Localized[]) => (texts ? [...new Set(texts.map(localized))].filter(Boolean) : [])
  // Unknown categories and images with unsuitable paths are dropped without losing the plugin.
  // Keywords are cut to the maximum only after duplicates are gone, so repeats do not use up
  // places.
  return {
    displayName: localized(plugin.displayName) || plugin.id,
    description: localized(plugin.description),
    asks: plugin.grants,
    adds: plugin.adds,
    categories: ifAny(plugin.categories?.filter((name): name is PluginCategory => CATEGORIES.has(name))),
    keywords: ifAny(distinct(plugin.keywords).slice(0, PLUGIN_KEYWORDS_MAX)),
    names: ifAny(distinct(plugin.names)),
    providerKinds: ifAny(PROVIDER_KINDS.filter((kind) => plugin.providerKinds?.includes(kind))),
    appliesTo: ifAny(plugin.appliesTo),
    beta: plugin.beta || undefined,
    longDescription: localized(plugin.longDescription) || undefined,
    icon: plugin.icon && isIndexImagePath(plugin.icon) ? plugin.icon : undefined,
    screenshots: ifAny(
      plugin.screenshots
        ?.filter(({ path }) => isIndexImagePath(path))
        .map(({ path, caption }) => ({ path, caption: localized(caption) || undefined })),
    ),
  }
}

/**
 * An empty list becomes undefined, so callers need to handle only one form of "nothing".
 */
function ifAny<Item>(items: Item[] | undefined) {
  return items?.length ? items : undefined
}
