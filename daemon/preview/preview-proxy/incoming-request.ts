import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import {
  isPreviewClient,
  isPreviewSource,
  PREVIEW_CLIENT_QUERY,
  PREVIEW_SOURCE_QUERY,
  withoutQueryKeys,
} from '#shared/preview/preview-page.ts'
import type { PreviewSource } from '#shared/preview/preview-state.ts'
import { cookiePrefix, ownCookies } from './game-cookies.ts'
import type { PreviewPages } from './pages.ts'

/** The game's server and the proxy in front of it. */
export interface ProxiedGame {
  /** Where the game's server listens. */
  target: URL
  /** Where pages reach it. */
  origin: string
  pages: PreviewPages
}

/** What a request for the game's files says about the page that it belongs to. */
export interface IncomingRequest {
  method: string
  /** Path and query as they came. */
  resource: string
  pathname: string
  /** `Sec-Fetch-Dest`: "document", "script", or "empty" for what a script fetches. */
  destination: string | undefined
  client: string | undefined
  view: PreviewSource | undefined
  page: number
  /** For a page load: the page before it. None when the person, or a link elsewhere, opened the game anew. */
  previous: number | undefined
}

export function readIncoming(
  { origin, pages }: ProxiedGame,
  { method = 'GET', url = '/', headers }: IncomingMessage,
): IncomingRequest {
  const address = new URL(origin + url)
  const referer = headers.referer === undefined ? undefined : new URL(headers.referer)
  const ownClient = address.searchParams.get(PREVIEW_CLIENT_QUERY) ?? undefined
  const refererClient = referer?.searchParams.get(PREVIEW_CLIENT_QUERY) ?? undefined
  const view = address.searchParams.get(PREVIEW_SOURCE_QUERY)
  const client = ownClient ?? refererClient
  const destination = headers['sec-fetch-dest']?.toString()
  const known =
    pages.currentOf(ownClient) ??
    pages.currentOf(refererClient) ??
    (referer && pages.whichAskedFor(referer.pathname + referer.search))
  const incoming = {
    method,
    resource: address.pathname + address.search,
    pathname: address.pathname,
    destination,
    page: known ?? pages.newest,
  }
  const isFromGame = headers['sec-fetch-site'] === 'same-origin'
  // An editor shows its game in a frame. Whoever opens a tab at the same address is another player, who got a copy of it.
  if (!isFromGame && destination === 'document' && pages.get(known ?? 0)?.source === 'editor')
    return { ...incoming, client: undefined, view: undefined, previous: undefined }

  return {
    ...incoming,
    client: isPreviewClient(client) ? client : undefined,
    view: isPreviewSource(view) ? view : undefined,
    // Other players' tabs load again when the game is started again, and nothing is known of them then.
    previous: known ?? (isFromGame && destination !== 'document' ? pages.newest : undefined),
  }
}

/** The path for the game's server, without our client parameters. */
export function pathForGame({ url = '/' }: IncomingMessage): string {
  const query = url.indexOf('?')
  if (query === -1) return url
  return url.slice(0, query) + withoutQueryKeys(url.slice(query), PREVIEW_CLIENT_QUERY, PREVIEW_SOURCE_QUERY)
}

/** The request's headers, as if the page had asked the game's server itself. */
export function upstreamHeaders(
  { target, origin }: ProxiedGame,
  headers: IncomingHttpHeaders,
): IncomingHttpHeaders {
  const referer = headers.referer === undefined ? undefined : new URL(headers.referer)
  const { cookie: allCookies = '', ...others } = headers
  const cookie = ownCookies(allCookies, cookiePrefix(origin))
  return {
    ...others,
    ...(cookie && { cookie }),
    host: target.host,
    ...(headers.origin === origin && { origin: target.origin }),
    ...(referer?.origin === origin && {
      referer:
        target.origin +
        referer.pathname +
        withoutQueryKeys(referer.search, PREVIEW_CLIENT_QUERY, PREVIEW_SOURCE_QUERY),
    }),
  }
}
