const MAX_URL_LENGTH = 4000

export const WEB_SEARCH_ENGINES = ['bing', 'google', 'baidu', 'duckduckgo'] as const
type WebSearchEngine = (typeof WEB_SEARCH_ENGINES)[number]

const WEB_SEARCH_URLS: Record<WebSearchEngine, string> = {
  bing: 'https://www.bing.com/search?q=',
  google: 'https://www.google.com/search?q=',
  baidu: 'https://www.baidu.com/s?wd=',
  duckduckgo: 'https://duckduckgo.com/?q=',
}

const LOCAL_ADDRESS = /^(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:\/|$)/i
const HOST_ADDRESS = /^(?:(?:[a-z\d-]+\.)+[a-z]{2,}|\d{1,3}(?:\.\d{1,3}){3})(?::\d+)?(?:\/|$)/i

/** What the in-app browser opens. An address with a name or password in it may pretend to be another site. */
export function isWebUrl(text: string): boolean {
  const url = text.length <= MAX_URL_LENGTH && URL.parse(text)
  return !!url && /^https?:$/.test(url.protocol) && !url.username && !url.password
}

/** What the text of an address bar means: an address, or words to search for. */
export function toWebUrlOrSearch(text: string, engine: WebSearchEngine): string {
  const wanted = text.trim()
  if (!wanted) return ''
  const scheme = /^https?:\/\//i.test(wanted)
    ? ''
    : LOCAL_ADDRESS.test(wanted)
      ? 'http://'
      : HOST_ADDRESS.test(wanted)
        ? 'https://'
        : undefined
  const url = scheme !== undefined && !(scheme && /\s/.test(wanted)) && scheme + wanted
  return url && isWebUrl(url) ? new URL(url).href : webSearchUrl(wanted, engine)
}

export function webSearchUrl(text: string, engine: WebSearchEngine): string {
  return WEB_SEARCH_URLS[engine] + encodeURIComponent(text)
}
