/*
 * Describes the requests and answers of the plugin market, of plugin sources and of the store
 * routes. The schemas check input at run time, and the interface at the end ties each route to its
 * query, body and answer for the type checker. Installing takes two steps: inspecting a source
 * gives a preview, and installing names the same source again with a digest.
 */
import Type from 'typebox'
import type { LocaleQuery } from '#shared/core/api.ts'
import type { Bytes } from '#shared/core/route-content.ts'
import { PLUGIN_DOWNLOAD_SOURCES } from '../plugin-sources.ts'
import type { MarketListing, MarketSettings } from './listing.ts'
import type { PluginSource, PluginSourcePreview, PluginUpdate } from './sources.ts'

/**
 * Makes a schema refuse fields it doesn't list.
 */
const closed = { additionalProperties: false }
/**
 * Has no minimum length, so an empty string passes; the settings rely on that for `index`.
 */
const Address = Type.String({ maxLength: 500 })
/**
 * Lower case only: the same digest in capitals is refused.
 */
const Digest = Type.String({ pattern: '^[0-9a-f]{64}$' })
const text = (minLength: number, maxLength: number) => Type.String({ minLength, maxLength })

export const MarketLocaleQuery = Type.Object(
  { locale: Type.Optional(Type.String({ maxLength: 16 })) },
  closed,
)

/** An empty `index` means the default one. */
export const MarketSettingsInput = Type.Object(
  {
    index: Address,
    extra: Type.Array(Address, { maxItems: 20 }),
    download: Type.Enum(PLUGIN_DOWNLOAD_SOURCES),
    proxy: Address,
  },
  closed,
)
export type MarketSettingsInput = Type.Static<typeof MarketSettingsInput>

/** `source` is the index that names the image; the main one when it is left out. */
export const MarketImageQuery = Type.Object(
  { path: Address, role: Type.Enum(['icon', 'screenshot']), source: Type.Optional(Address) },
  closed,
)
export type MarketImageQuery = Type.Static<typeof MarketImageQuery>
/**
 * The id arrives as text from the route's path, so a pattern of 1 to 12 digits checks it, not a
 * number type.
 */
export const AvatarParams = Type.Object({ id: Type.String({ pattern: '^[0-9]{1,12}$' }) })

/**
 * `type` decides which other fields are allowed. A commit must be all 40 lower-case digits, so a
 * shortened one is refused, and `development` is either true or left out, never false.
 */
const Source = Type.Union([
  Type.Object({ type: Type.Literal('market'), id: text(3, 300), version: text(1, 256) }, closed),
  Type.Object(
    {
      type: Type.Literal('github'),
      url: text(1, 500),
      commit: Type.Optional(Type.String({ pattern: '^[0-9a-f]{40}$' })),
    },
    closed,
  ),
  Type.Object(
    { type: Type.Literal('directory'), path: text(1, 4096), development: Type.Optional(Type.Literal(true)) },
    closed,
  ),
])
export const InspectBody = Type.Object({ source: Source }, closed)
export const InstallBody = Type.Object({ source: Source, digest: Digest }, closed)
export const DigestQuery = Type.Object({ digest: Digest }, closed)
/**
 * Only the outer object is closed; `release` may hold any fields.
 */
export const ReleaseBody = Type.Object({ release: Type.Object({}) }, closed)

/**
 * What both install routes answer; the releases route adds the capabilities.
 */
interface Installed {
  id: string
  version: string
}

/** An install names the `digest` of the review, so the person gets exactly the bytes they reviewed. */
export interface PluginMarketApi {
  'GET /plugin-market': { query: LocaleQuery; answer: MarketListing }
  'GET /plugin-market/images': { query: MarketImageQuery; answer: Bytes }
  'GET /plugin-market/avatars/:id': { answer: Bytes }
  'GET /settings/plugin-market': { answer: MarketSettings }
  'PUT /settings/plugin-market': { body: MarketSettingsInput; answer: MarketSettings }

  'POST /plugin-sources/inspect': {
    query: LocaleQuery
    body: { source: PluginSource }
    answer: PluginSourcePreview
  }
  'POST /plugin-sources/install': {
    query: LocaleQuery
    body: { source: PluginSource; digest: string }
    answer: Installed
  }
  /** The body is a tarball, sent as "application/gzip". */
  'POST /plugin-sources/file/inspect': { query: LocaleQuery; body: Bytes; answer: PluginSourcePreview }
  'POST /plugin-sources/file/install': { query: { digest: string }; body: Bytes; answer: Installed }

  'GET /plugin-store/updates': { answer: PluginUpdate[] }
  'POST /plugin-store/releases': { body: { release: object }; answer: Installed & { capabilities: string[] } }
}
