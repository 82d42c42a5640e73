/** Development servers refuse requests whose headers take more than 16 KB. */
const MAX_COOKIES_LENGTH = 8192

/**
 * The start of the names under which a browser keeps a game's cookies. It shares cookies between all ports of a host,
 * so without it each game would read and overwrite those of the others.
 */
export function cookiePrefix(origin: string): string {
  return `brivalto-${new URL(origin).port}-`
}

/** The game's own part of a `Cookie` header, as its server knows it. */
export function ownCookies(header: string, prefix: string): string | undefined {
  const own = header.split('; ').filter((cookie) => cookie.startsWith(prefix))
  const text = own.map((cookie) => cookie.slice(prefix.length)).join('; ')
  return text.length > 0 && text.length <= MAX_COOKIES_LENGTH ? text : undefined
}
