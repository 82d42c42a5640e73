import type { BrowserMenuLabels } from '#shared/desktop/bridge.ts'
import { isBrowserUrl } from '../core/browser-url.ts'
import { asRecord } from '../core/record.ts'

/** For each project; its open popups count too. */
export const BROWSER_MAX_TABS = 20
export const BROWSER_MAX_SHORTCUTS = 24
export const BROWSER_MAX_HIDDEN_PLUGIN_SHORTCUTS = 200
export const BROWSER_MAX_VISITS = 200
export const BROWSER_SEARCH_ENGINES = ['bing', 'google', 'baidu', 'duckduckgo'] as const
/** How many pages and panels one plugin may open within the window. */
export const PLUGIN_BROWSER_LIMIT = 5
export const PLUGIN_BROWSER_WINDOW_MS = 10_000

export type SearchEngine = (typeof BROWSER_SEARCH_ENGINES)[number]

export interface BrowserVisit {
  url: string
  title: string
  count: number
  /** An ISO time. */
  last: string
}

const SEARCH_ADDRESSES: Record<SearchEngine, string> = {
  bing: 'https://www.bing.com/search?q=',
  google: 'https://www.google.com/search?q=',
  baidu: 'https://www.baidu.com/s?wd=',
  duckduckgo: 'https://duckduckgo.com/?q=',
}
const LOCAL_SITE = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?(\/\S*)?$/i
const SITE = /^(([a-z\d-]+\.)+[a-z]{2,}|\d{1,3}(\.\d{1,3}){3})(:\d+)?(\/\S*)?$/i
const MENU_LABELS = ['openLinkInNewTab', 'copyLink', 'back', 'forward', 'reload', 'inspect']

/** What the address bar opens for typed text: a site or a search. Empty when there is nothing to open. */
export function browserAddress(input: string, engine: SearchEngine): string {
  const text = input.trim()
  if (!text) return ''
  const url = withScheme(text)
  return isBrowserUrl(url)
    ? new URL(url).href
    : SEARCH_ADDRESSES[engine] + encodeURIComponent(text.toWellFormed())
}

function withScheme(text: string) {
  if (/^https?:\/\//i.test(text)) return text
  if (LOCAL_SITE.test(text)) return `http://${text}`
  return SITE.test(text) ? `https://${text}` : ''
}

/** Counts a visit: it moves to the front, and the oldest fall off. An empty title keeps the known one. */
export function withVisit(visits: BrowserVisit[], url: string, title: string): BrowserVisit[] {
  const known = visits.find((visit) => visit.url === url)
  const visit = {
    url,
    title: title || (known?.title ?? ''),
    count: (known?.count ?? 0) + 1,
    last: new Date().toISOString(),
  }
  return [visit, ...visits.filter((other) => other.url !== url)].slice(0, BROWSER_MAX_VISITS)
}

export function isBrowserMenuLabels(value: unknown): value is BrowserMenuLabels {
  const labels = asRecord(value)
  return MENU_LABELS.map((key) => labels[key]).every(
    (label) => typeof label === 'string' && label.length <= 100,
  )
}
