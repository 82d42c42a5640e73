import { isLoopbackHostname } from '#shared/core/local-debug.ts'
import { communityPlayUrl } from '#shared/publish/play-url.ts'

/**
 * A game's URL from the cloud, if it is safe to frame or link. The interface's own server is refused under all its
 * names: a page there could use the person's session.
 */
export function safeGameUrl(
  value: string,
  own: Pick<URL, 'origin' | 'hostname' | 'port'> = window.location,
): string | undefined {
  const url = communityPlayUrl(value)
  if (!url || url.origin === own.origin) return undefined
  const isOwnServer =
    isLoopbackHostname(url.hostname) && isLoopbackHostname(own.hostname) && url.port === own.port
  return isOwnServer ? undefined : url.href
}
