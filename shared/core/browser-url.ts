export const BROWSER_MAX_URL_LENGTH = 4000

/** Whether a URL may be opened or fetched as a web page: HTTP or HTTPS, without credentials. */
export function isBrowserUrl(value: string): boolean {
  if (value.length > BROWSER_MAX_URL_LENGTH) return false
  const url = URL.parse(value)
  if (url === null || (url.protocol !== 'http:' && url.protocol !== 'https:')) return false
  return url.username === '' && url.password === ''
}
