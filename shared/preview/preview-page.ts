import type { PreviewSource } from './preview-state.ts'

/** Identifies the page's client: the place that shows the game, such as an editor's panel or a Play window. */
export const PREVIEW_CLIENT_QUERY = '__brivalto_client'
export const PREVIEW_SOURCE_QUERY = '__brivalto_view'
/** On the pages of an agent's playtest; the game's own server sees it too. */
export const PLAYTEST_QUERY = 'brivaltoPlaytest'

/** What a page of the game tells the window around its frame when it is left or loads again. */
export const PAGE_LEFT_MESSAGE = 'brivalto:page-left'

/** What it tells that window every second, as long as it runs. */
export const PAGE_ALIVE_MESSAGE = 'brivalto:page-alive'
export const ALIVE_INTERVAL = 1000

/** The one key that a game in a frame can't have: it gives the focus back to the window around the frame. */
export const LEAVE_GAME_KEY = 'F6'
export const LEAVE_GAME_MESSAGE = 'brivalto:leave-game'

const PREVIEW_SOURCES: readonly string[] = [
  'editor',
  'player',
  'playtest',
  'external',
] satisfies PreviewSource[]

export function isPreviewSource(value: unknown): value is PreviewSource {
  return typeof value === 'string' && PREVIEW_SOURCES.includes(value)
}

export const PREVIEW_CLIENT_PATTERN = '^[a-zA-Z0-9-]{1,100}$'
const clientPattern = new RegExp(PREVIEW_CLIENT_PATTERN)

export function isPreviewClient(value: unknown): value is string {
  return typeof value === 'string' && clientPattern.test(value)
}

/** The address that opens a page of the game for one client. */
export function previewPageUrl(
  value: string,
  source: PreviewSource,
  client: string = crypto.randomUUID(),
): string {
  const url = new URL(value)
  url.searchParams.set(PREVIEW_CLIENT_QUERY, client)
  url.searchParams.set(PREVIEW_SOURCE_QUERY, source)
  return url.href
}

/** A page's path as the person knows it: without what the application added. */
export function previewPagePath(value: string): string {
  // Joined, not resolved: a path that begins with two slashes would name a host.
  const { pathname, search, hash } = new URL(value.startsWith('/') ? `http://preview.invalid${value}` : value)
  return (
    pathname + withoutQueryKeys(search, PREVIEW_CLIENT_QUERY, PREVIEW_SOURCE_QUERY, PLAYTEST_QUERY) + hash
  )
}

/** A query without these keys. The rest keeps its exact text, since development servers depend on it. */
export function withoutQueryKeys(search: string, ...keys: string[]): string {
  const kept = search
    .slice(1)
    .split('&')
    .filter((part) => !keys.includes(part.split('=', 1)[0]!))
  return kept.some(Boolean) ? `?${kept.join('&')}` : ''
}
