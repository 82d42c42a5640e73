import type { PluginCategory } from '../manifest/index.ts'
import type { ProviderKind } from '../plugin-roles.ts'
import type { PluginDownloadSource } from '../plugin-sources.ts'

/** How many indexes the person can add beside the main one. */
export const PLUGIN_MARKET_EXTRA_MAX = 5

export interface MarketSettings {
  /** The main index in use; empty when there is none. */
  index: string
  defaultIndex: string
  extra: string[]
  download: PluginDownloadSource
  /** Goes before a GitHub download address. */
  proxy: string
}

/** "stale": the last read failed, and an older copy is shown. */
export type MarketStatus = 'ready' | 'stale' | 'unavailable'

export interface MarketListing {
  /** The main index's; "off" when there is none. */
  status: MarketStatus | 'off'
  plugins: ListedPlugin[]
  blocked: BlockedVersion[]
  sources?: { url: string; status: MarketStatus }[]
}

export interface ListedPlugin {
  id: string
  /** The newest that runs here, else the newest of all. */
  version: string
  displayName: string
  description: string
  /** Grant strings. */
  asks: string[]
  /** How many it adds, by kind of contribution. */
  adds: Record<string, number>
  categories?: PluginCategory[]
  keywords?: string[]
  /** The names of the plugin's model providers and agents. */
  names?: string[]
  providerKinds?: ProviderKind[]
  appliesTo?: string[]
  beta?: true
  longDescription?: string
  /** A path for the market's image route, as are the screenshots'. */
  icon?: string
  /** A GitHub account id for the market's avatar route. */
  avatar?: string
  screenshots?: { path: string; caption?: string }[]
  publishedAt?: string
  createdAt?: string
  /** The archive's size in bytes. */
  size: number
  /** A version, this one or a newer one, that needs a newer application. */
  needsApp?: string
  /** The address of its page on GitHub. */
  repository: string
  /** Whether the listing comes from the main index. */
  sourceVerified: boolean
  stars?: number
  featured: boolean
  /** The address of the further index that it comes from. */
  source?: string
}

export interface BlockedVersion {
  /** "owner/repo". */
  repository: string
  id?: string
  version: string
  reason: string
}
