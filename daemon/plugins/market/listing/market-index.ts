import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { BRIVALTO_PUBLISHER, RESERVED_PUBLISHERS } from '#shared/plugins/plugin-id.ts'
import { isOfficialRepository } from '#shared/plugins/plugin-sources.ts'
import { isPluginVersion } from '#shared/plugins/plugin-version.ts'
import { publisherOf } from '../../runtime/store/installation.ts'
import { Release } from '../releases/plugin-releases.ts'

/**
 * The default main index, a setting of the build: HTTPS, with the path "/plugins/v2/index.json". While it is empty, the
 * market is off until the person names an index.
 */
export const PLUGIN_INDEX_URL: string = ''

const BLOCKED = 'blocked: '

const { Optional } = Type
const text = (maxLength: number) => Type.String({ maxLength })
const list = <Item extends Type.TSchema>(item: Item, maxItems: number) =>
  Optional(Type.Array(item, { maxItems }))
/** Unlike `Type.Record`, this tests no key against a pattern: a large index has a hundred thousand of them. */
const map = <Value extends Type.TSchema>(value: Value) =>
  Type.Unsafe<Record<string, Type.Static<Value>>>(Type.Object({}, { additionalProperties: value }))

/** By language. */
const Localized = map(Type.String())
export type Localized = Type.Static<typeof Localized>

const IndexedPlugin = Type.Object({
  id: text(256),
  displayName: Localized,
  description: Localized,
  grants: Type.Array(text(1024)),
  adds: map(Type.Number()),
  categories: list(text(64), 10),
  keywords: list(Localized, 10),
  names: list(Localized, 100),
  providerKinds: list(text(32), 10),
  appliesTo: list(text(200), 20),
  beta: Optional(Type.Boolean()),
  /** The range of the plugin API that it needs. */
  api: Optional(text(64)),
  longDescription: Optional(Localized),
  icon: Optional(text(500)),
  screenshots: list(Type.Object({ path: text(500), caption: Optional(Localized) }), 10),
})
export type IndexedPlugin = Type.Static<typeof IndexedPlugin>

const IndexedVersion = Type.Object({
  repository: Type.String({ maxLength: 200, pattern: '^[A-Za-z0-9_.-]+/[A-Za-z0-9_.-]+$' }),
  tag: text(256),
  commit: text(64),
  version: text(256),
  publishedAt: Optional(text(64)),
  rejected: Optional(Type.Array(text(4096))),
  /** Open, unlike `Release`, so that a field which the market adds later doesn't invalidate the index. */
  release: Optional(Type.Object(Release.properties)),
  /** The same archive, attached to the GitHub release. */
  github: Optional(Type.String({ maxLength: 2048, pattern: '^https://' })),
  plugin: Optional(IndexedPlugin),
})
export type IndexedVersion = Type.Static<typeof IndexedVersion>
export type InstallableVersion = IndexedVersion & { plugin: IndexedPlugin; release: Release }

const RepositoryFacts = Type.Object({
  stars: Optional(Type.Integer({ minimum: 0 })),
  avatar: Optional(text(500)),
  createdAt: Optional(text(64)),
})
export type RepositoryFacts = Type.Static<typeof RepositoryFacts>

export const MarketIndex = Type.Object({
  schemaVersion: Type.Literal(2),
  versions: Type.Array(IndexedVersion),
  repositories: map(RepositoryFacts),
  featured: Type.Array(Type.String()),
})
export type MarketIndex = Type.Static<typeof MarketIndex>

export const checkMarketIndex = jsonCheck(MarketIndex)

export function isMarketIndex(value: unknown): value is MarketIndex {
  return checkMarketIndex(value).problem === undefined
}

/** Only such an entry may be offered or installed. The application's own plugins come from the main index alone. */
export function isInstallable(entry: IndexedVersion, main: boolean): entry is InstallableVersion {
  const { plugin, release, version } = entry
  if (!plugin || release?.id !== plugin.id || release.version !== version || entry.rejected?.length)
    return false
  const publisher = publisherOf(plugin.id)
  const isOwn = publisher === BRIVALTO_PUBLISHER && main && isOfficialRepository(entry.repository)
  if (RESERVED_PUBLISHERS.has(publisher) && !isOwn) return false
  return isPluginVersion(version) && /^[0-9a-f]{40}$/.test(entry.commit)
}

export interface VersionName {
  id: string
  version: string
}

export function listedVersion(index: MarketIndex, { id, version }: VersionName, main: boolean) {
  return index.versions.find(
    (entry): entry is InstallableVersion =>
      entry.plugin?.id === id && entry.version === version && isInstallable(entry, main),
  )
}

/** Why the index turns a version away. A rejected duplicate of a listed version doesn't count. */
export function rejectionReasons(index: MarketIndex, { id, version }: VersionName): string[] | undefined {
  if (listedVersion(index, { id, version }, true)) return undefined
  const own = index.versions.filter(({ plugin }) => plugin?.id === id)
  const repositories = new Set(own.map(({ repository }) => repository.toLowerCase()))
  const isOfPlugin = ({ plugin, repository }: IndexedVersion) =>
    plugin ? plugin.id === id : repositories.has(repository.toLowerCase())
  return index.versions.find(
    (entry) => entry.version === version && entry.rejected?.length && isOfPlugin(entry),
  )?.rejected
}

export function blockReason(reasons: readonly string[] | undefined): string | undefined {
  return reasons?.find((reason) => reason.startsWith(BLOCKED))?.slice(BLOCKED.length)
}
