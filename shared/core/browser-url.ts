const MAX_LENGTH = 4000

/** Whether an address may be opened or read as a web page: HTTP or HTTPS, and no sign-in in it. */
export function isBrowserUrl(value: string): boolean {
  if (value.length > MAX_LENGTH) return false
  const url = URL.parse(value)
  if (url === null || (url.protocol !== 'http:' && url.protocol !== 'https:')) return false
  return url.username === '' && url.password === ''
}
