/*
 * Maps HTTP endpoints for the plugin market, its settings, plugin sources and store releases onto
 * the services passed in. Handlers hold little logic: a route's schemas describe its input, the
 * handler hands the needed fields to a service, and small helpers shape the reply. Sources and
 * uploaded files each have an inspect route and an install route, and installing also takes a
 * digest. Images pass through a lookup that answers 404 on failure, then a sender that adds the
 * headers.
 */
import type { FastifyReply } from 'fastify'
import {
  AvatarParams,
  DigestQuery,
  InspectBody,
  InstallBody,
  MarketImageQuery,
  MarketLocaleQuery,
  MarketSettingsInput,
  ReleaseBody,
} from '#shared/plugins/market/api.ts'
import type { MarketSettings } from '#shared/plugins/market/listing.ts'
import type { PluginSource } from '#shared/plugins/market/sources.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import { IMAGE_SAFETY_HEADERS } from '../packages/image-routes.ts'
import type { PluginImage } from '../packages/plugin-icons.ts'
import { capabilityGrants } from '../runtime/store/grant-strings.ts'
import type { PluginMarket } from './listing/plugin-market.ts'
import type { DetachedReleases } from './releases/detached-releases.ts'
import type { PluginSources } from './sources/plugin-sources.ts'
import type { PluginUpdates } from './sources/plugin-updates.ts'

/**
 * 86400 seconds is 24 × 60 × 60. With "private", only the client's own cache may keep the image,
 * not a shared proxy.
 */
const ONE_DAY = 'private, max-age=86400'

interface Services {
  market: PluginMarket
  sources: PluginSources
  updates: PluginUpdates
  releases: DetachedReleases
  settings: () => MarketSettings
  saveSettings: (input: MarketSettingsInput) => Promise<MarketSettings>
  install: (source: PluginSource, digest: string, locale?: string) => Promise<PluginIndexEntry>
  installFile: (bytes: Uint8Array, digest: string) => Promise<PluginIndexEntry>
}

export function marketRoutes(server: HttpServer, services: Services) {
  listingRoutes(server, services)
  sourceRoutes(server, services)
}

function listingRoutes(server: HttpServer, { market, settings, saveSettings }: Services) {
  route(server, 'GET /plugin-market', { query: MarketLocaleQuery }, ({ query }) =>
    market.listing(query.locale),
  )
  route(server, 'GET /settings/plugin-market', settings)
  route(server, 'PUT /settings/plugin-market', { body: MarketSettingsInput }, ({ body }) =>
    saveSettings(body),
  )
  route(server, 'GET /plugin-market/images', { query: MarketImageQuery }, async ({ query }, reply) => {
    const image = await found(market.image(query.path, query.role, query.source), 'Image not found')
    // With "immutable" a browser needn't revalidate even on reload, so a changed image shows up
    // within the day only under another path, role or source. Avatars leave it out, since their
    // URL holds just an id.
    return sendImage(reply, image, `${ONE_DAY}, immutable`)
  })
  route(server, 'GET /plugin-market/avatars/:id', { params: AvatarParams }, async ({ params }, reply) =>
    sendImage(reply, await found(market.avatar(params.id), 'Avatar not found'), ONE_DAY),
  )
}

function sourceRoutes(server: HttpServer, services: Services) {
  const { sources, updates, releases, install, installFile } = services
  const query = MarketLocaleQuery
  // Shared by both file routes, so an archive small enough to inspect isn't refused for its size
  // at install.
  const upload = { takesFile: true, bodyLimit: PLUGIN_ARCHIVE_MAX_BYTES } as const
  // Cuts the index entry down to two fields, so its manifest isn't sent to the client.
  const named = ({ id, version }: PluginIndexEntry) => ({ id, version })

  route(server, 'POST /plugin-sources/inspect', { query, body: InspectBody }, ({ query, body }) =>
    sources.inspect(body.source, query.locale),
  )
  route(
    server,
    'POST /plugin-sources/install',
    { query, body: InstallBody, status: 201 },
    ({ query, body }) => install(body.source, body.digest, query.locale).then(named),
  )
  route(server, 'POST /plugin-sources/file/inspect', { ...upload, query }, ({ query, body }) =>
    sources.inspectFile(archive(body), query.locale),
  )
  // The body is the raw archive, which leaves the query as the place for the digest.
  route(
    server,
    'POST /plugin-sources/file/install',
    { ...upload, query: DigestQuery, status: 201 },
    ({ query, body }) => installFile(archive(body), query.digest).then(named),
  )
  route(server, 'GET /plugin-store/updates', () => updates.updates())
  route(server, 'POST /plugin-store/releases', { body: ReleaseBody }, async ({ body }) => {
    // The catch covers the install alone; an error while building the reply below doesn't become a
    // 409.
    const entry = await releases.installRelease(body.release).catch(refusedAs(409))
    return { ...named(entry), capabilities: capabilityGrants(entry.manifest) }
  })
}

/**
 * The body's type depends on how the request was parsed: anything but a Buffer, such as a parsed
 * object or no body, gets a 400.
 */
function archive(body: unknown) {
  if (Buffer.isBuffer(body)) return body
  throw new RequestError(400, 'Send the package as application/gzip.')
}

async function found(reading: Promise<PluginImage | undefined>, notFound: string) {
  // A failed read counts as a missing image, so the client gets a 404 and not a server error.
  const image = await reading.catch(() => undefined)
  if (!image) throw new RequestError(404, notFound)
  return image
}

function sendImage(reply: FastifyReply, { mediaType, bytes }: PluginImage, caching: string) {
  return reply
    .type(mediaType)
    .headers({ 'cache-control': caching, ...IMAGE_SAFETY_HEADERS })
    .send(bytes)
}
