import type { BlockedVersion, ListedPlugin, MarketListing } from '#shared/plugins/market/listing.ts'
import type { PluginSource, PluginUpdate } from '#shared/plugins/market/sources.ts'
import { releaseJoins } from '#shared/plugins/plugin-sources.ts'
import { isNewerPluginVersion } from '#shared/plugins/plugin-version.ts'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'

export const GITHUB_ADDRESS = 'https://github.com/'

type Installed = Pick<InstalledPluginView, 'id' | 'version' | 'origin'>
type Market = Pick<MarketListing, 'plugins' | 'blocked'> | undefined

export type UpdateTarget = { source: PluginSource; listed?: ListedPlugin } & (
  | { version: string }
  | { commit: string }
)

/** The update to offer: the market's, else the one that the plugin's own source has. */
export function updateTarget(
  plugin: Installed,
  market: Market,
  updates: readonly PluginUpdate[],
): UpdateTarget | undefined {
  const listed = marketUpdateFor(plugin, market)
  if (!listed) return sourceUpdateFor(plugin, market, updates)
  const { id, version } = listed
  return { version, listed, source: { type: 'market', id, version } }
}

/** A newer version that only runs in a newer application. */
export function newerVersionNeedsApp(plugin: Installed, market: Market): string | undefined {
  const needsApp = marketListingFor(plugin, market)?.needsApp
  return needsApp && isNewerPluginVersion(needsApp, plugin.version) ? needsApp : undefined
}

export function blockedVersionsOf(versions: readonly Installed[], market: Market): BlockedVersion[] {
  return versions.flatMap(({ id, version, origin }) => {
    if (origin?.type !== 'npm' && origin?.type !== 'github') return []
    const entry = market?.blocked.find(
      (blocked) =>
        blocked.version === version &&
        (blocked.id ? blocked.id === id : releaseJoins(origin, blocked.repository)),
    )
    return entry ?? []
  })
}

/** An equal id isn't enough: the listing must continue the releases that the plugin came from. */
function marketListingFor({ id, origin }: Installed, market: Market) {
  const isRelease = origin?.type === 'npm' || (origin?.type === 'github' && origin.release !== undefined)
  const listed = isRelease ? market?.plugins.find((candidate) => candidate.id === id) : undefined
  return listed && releaseJoins(origin, listed.repository.replace(GITHUB_ADDRESS, '')) ? listed : undefined
}

function marketUpdateFor(plugin: Installed, market: Market) {
  const listed = marketListingFor(plugin, market)
  if (!listed || listed.needsApp === listed.version) return undefined
  return isNewerPluginVersion(listed.version, plugin.version) ? listed : undefined
}

function sourceUpdateFor(plugin: Installed, market: Market, updates: readonly PluginUpdate[]) {
  const update = updates.find(({ id }) => id === plugin.id)
  if (!update) return undefined
  if ('commit' in update) {
    return plugin.origin?.type === 'github' && plugin.origin.commit === update.commit ? undefined : update
  }
  if (update.version === marketListingFor(plugin, market)?.needsApp) return undefined
  return isNewerPluginVersion(update.version, plugin.version) ? update : undefined
}
