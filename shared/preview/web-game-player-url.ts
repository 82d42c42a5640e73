import { PLAYTEST_QUERY, withoutQueryKeys } from './preview-page.ts'

const LOCAL_HOSTS = ['127.0.0.1', 'localhost', '[::1]']

/** The address of a page of the person's own game. Fails for any other server. */
export function webGamePlayerUrl(base: string, path = '/'): string {
  const server = new URL(base)
  const isLocal = server.protocol === 'http:' && LOCAL_HOSTS.includes(server.hostname)
  if (!isLocal || server.username || server.password) throw new Error('Play requires a local game server.')

  const url = new URL(path, server)
  if (url.origin !== server.origin || url.username || url.password)
    throw new Error("Play must stay on the project's game server.")
  url.search = withoutQueryKeys(url.search, PLAYTEST_QUERY)
  return url.href
}
