import { isLoopbackHostname } from '#shared/core/local-debug.ts'

const MAX_URL_LENGTH = 2000

/** HTTPS, or plain HTTP on this computer, where local publishing serves games. */
export function communityPlayUrl(value: unknown): URL | undefined {
  const url = typeof value === 'string' && value.length <= MAX_URL_LENGTH ? URL.parse(value) : null
  if (!url || url.username || url.password) return undefined
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHostname(url.hostname))
    ? url
    : undefined
}
