/**
 * Whether a frame at `from` may go to `to`. A plugin's page stays within "/<publisher>/<name>/<version>/", so it can't
 * swap itself for a page outside its policy or carry what it read away in an address.
 */
export function pluginFrameNavigationAllowed(from: string, to: string, pluginUiOrigin: string): boolean {
  const current = URL.parse(from)
  if (current?.origin !== pluginUiOrigin) return true
  const scope = current.pathname.split('/').slice(1, 4)
  const target = URL.parse(to)
  return (
    target?.origin === pluginUiOrigin &&
    scope.length === 3 &&
    target.pathname.startsWith(`/${scope.join('/')}/`)
  )
}
