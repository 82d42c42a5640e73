import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { getPluginMarket } from '../../../client/requests/plugin-store.ts'
import { t } from '../../../i18n/translate.ts'
import { plainText, pluginName } from '../../../widgets/plugins/plain-text.ts'
import { providerDescription } from '../provider-records.ts'
import '../texts.ts'

/** A provider, or one that a plugin of the market would bring. */
export interface CatalogueEntry extends ProviderSummary {
  /** The plugin that must be added first. */
  installs?: string
  /** That plugin, unless it takes the place of a built-in vendor, whose logo is known. */
  listing?: ListedPlugin
}

/** Built-in media vendors that a plugin of ours can take over. */
const BUILT_IN_VENDOR_PLUGINS = new Map([
  ['meshy', 'brivalto/meshy'],
  ['tripo', 'brivalto/tripo'],
  ['minimax-video-cn', 'brivalto/minimax'],
  ['minimax-video-global', 'brivalto/minimax'],
  ['volcengine-ark', 'brivalto/seedance'],
  ['byteplus-modelark', 'brivalto/seedance'],
  ['volcengine-tts', 'brivalto/doubao-voice'],
  ['elevenlabs', 'brivalto/elevenlabs'],
])
const VENDOR_PLUGINS = new Set([...BUILT_IN_VENDOR_PLUGINS.values(), 'brivalto/hyper3d'])

export async function listProviderPlugins(): Promise<ListedPlugin[]> {
  return (await getPluginMarket()).plugins.filter(({ adds }) => adds.providers)
}

/** The providers, and after them what the market's plugins would add. */
export function catalogueEntries(
  providers: readonly ProviderSummary[],
  market: readonly ListedPlugin[],
): CatalogueEntry[] {
  const added = new Set(providers.map(({ plugin }) => plugin?.id))
  const offered = market
    .filter(({ id, providerKinds }) => providerKinds && !added.has(id) && !VENDOR_PLUGINS.has(id))
    .map((listing) => ({
      id: `plugin:${listing.id}`,
      name: pluginName(listing),
      custom: false,
      configured: false,
      enabled: true,
      status: 'not_configured' as const,
      methods: [],
      capabilities: listing.providerKinds!,
      installs: listing.id,
      listing,
    }))
  return [...withVendorPlugins(providers, market, added), ...offered]
}

/** A built-in vendor without a key gives way to its plugin. Two vendors can share one. */
function withVendorPlugins(
  providers: readonly ProviderSummary[],
  market: readonly ListedPlugin[],
  added: ReadonlySet<string | undefined>,
) {
  const shown = new Set(added)
  return providers.flatMap((provider): CatalogueEntry[] => {
    const installs = BUILT_IN_VENDOR_PLUGINS.get(provider.id)
    if (!installs || provider.configured) return [provider]
    if (shown.has(installs)) return []
    const listing = market.find(({ id }) => id === installs)
    if (!listing) return [provider]
    shown.add(installs)
    const { providerKinds: capabilities = provider.capabilities } = listing
    return [{ ...provider, name: pluginName(listing), capabilities, installs }]
  })
}

export function entryDescription(entry: CatalogueEntry, hasAccounts: boolean): string {
  if (entry.listing) return plainText(entry.listing.description, 120)
  return entry.installs ? t('providers.apiKey') : providerDescription(entry, hasAccounts)
}
