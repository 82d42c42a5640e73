/*
 * Serves plugin pictures from GET routes that take their ids from the URL and hand a reader to
 * `sendImage`. That function runs the reader, turns a missing or refused picture into a 404, and
 * otherwise answers with the bytes or a 304. The readers come from the caller, so the routes don't
 * touch the disk themselves.
 */
import type { FastifyReply } from 'fastify'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { PluginImage } from './plugin-icons.ts'

/** Nothing in an SVG runs, even when it is opened as a page. */
export const IMAGE_SAFETY_HEADERS = {
  'x-content-type-options': 'nosniff',
  'content-security-policy': "default-src 'none'; sandbox",
}

/**
 * A reader may return `undefined` at once or resolve to it later; both mean that there is no
 * picture.
 */
type Reading = Promise<PluginImage | undefined> | undefined

/** Each finds the package and reads the picture with `plugin-icons.ts`. */
export interface PluginImageReaders {
  icon(pluginId: string): Reading
  screenshot(pluginId: string, index: number): Reading
  providerIcon(providerId: string): Reading
  agentIcon(agentId: string): Reading
  cover(pluginId: string, typeId: string): Reading
}

export function registerPluginIconRoutes(server: HttpServer, readers: PluginImageReaders) {
  route(server, 'GET /plugins/:pluginId/project-types/:typeId/cover', ({ params }, reply) =>
    sendImage(reply, 'Project type cover not found', () => readers.cover(params.pluginId, params.typeId)),
  )
  route(server, 'GET /plugin-agents/:agentId/icon', ({ params }, reply) =>
    sendImage(reply, 'Agent icon not found', () => readers.agentIcon(params.agentId)),
  )
  route(server, 'GET /plugin-providers/:providerId/icon', ({ params }, reply) =>
    sendImage(reply, 'Provider icon not found', () => readers.providerIcon(params.providerId)),
  )
  // The index must be one or two digits: `07` reads as 7, while `100` and `-1` give a 404 without
  // a call to the reader.
  route(server, 'GET /plugins/:pluginId/screenshots/:index', ({ params: { pluginId, index } }, reply) =>
    sendImage(reply, 'Plugin screenshot not found', () =>
      /^\d{1,2}$/.test(index) ? readers.screenshot(pluginId, Number(index)) : undefined,
    ),
  )
  route(server, 'GET /plugins/:pluginId/icon', ({ params }, reply) =>
    sendImage(reply, 'Plugin icon not found', () => readers.icon(params.pluginId)),
  )
}

async function sendImage(reply: FastifyReply, notFound: string, read: () => Reading) {
  // Why a file was refused would tell a caller what lies on the disk.
  const image = await Promise.try(read).catch(() => undefined)
  if (!image) throw new RequestError(404, notFound)

  const etag = `"${image.revision}"`
  // Set before the 304 is chosen, so both answers carry the same headers.
  void reply
    .type(image.mediaType)
    .headers({ 'cache-control': 'private, no-cache', etag, ...IMAGE_SAFETY_HEADERS })
  const known = reply.request.headers['if-none-match']?.split(',') ?? []
  // For a revision `r1`, the header `"x", W/"r1"` is split in two and its second part matches.
  // Without the header nothing matches, and the bytes are sent.
  const isCached = known.some((tag) => [etag, `W/${etag}`, '*'].includes(tag.trim()))
  return isCached ? reply.code(304).send() : reply.send(image.bytes)
}
