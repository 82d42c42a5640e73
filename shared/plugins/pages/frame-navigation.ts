/** How many path segments name a page's package, where that isn't "/<publisher>/<name>/<version>/". */
const BASE_SEGMENTS = new Map([
  ['_copy', 4],
  ['_draft', 2],
])

/**
 * Whether a frame at `from` may go to `to`. A plugin's page stays within its own package, so it can't swap itself for
 * a page outside its policy or carry what it read away in an address.
 */
export function pluginFrameNavigationAllowed(from: string, to: string, pluginUiOrigin: string): boolean {
  if (URL.parse(from)?.origin !== pluginUiOrigin) return true
  const base = pluginPageBase(from)
  const target = URL.parse(to)
  return base !== undefined && target !== null && (target.origin + target.pathname).startsWith(base)
}

/** The address of the package that a page is in, ending in "/". `undefined` when its path names none. */
export function pluginPageBase(page: string): string | undefined {
  const { origin, pathname } = new URL(page)
  const segments = pathname.split('/').slice(1)
  const count = BASE_SEGMENTS.get(segments[0]!) ?? 3
  return segments.length >= count ? `${origin}/${segments.slice(0, count).join('/')}/` : undefined
}
