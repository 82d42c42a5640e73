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
  const current = URL.parse(from)
  if (current?.origin !== pluginUiOrigin) return true
  const segments = current.pathname.split('/').slice(1)
  const count = BASE_SEGMENTS.get(segments[0]!) ?? 3
  const target = URL.parse(to)
  return (
    target?.origin === pluginUiOrigin &&
    segments.length >= count &&
    target.pathname.startsWith(`/${segments.slice(0, count).join('/')}/`)
  )
}
