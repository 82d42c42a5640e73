/*
 * Turns the loaded providers, the listed plugins and the agent statuses into what the settings
 * catalogue shows for one filter and one search text. Providers are first cut down to those on
 * offer and joined with the listed plugins, then filtered and searched, and finally put into one
 * flat group or spread over themed ones. No state is kept between calls. The result carries the
 * filter that was really applied, which can differ from the one asked for, so callers should show
 * that one.
 */
import type { AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { HYPER3D_CONNECTION_ID } from '#shared/media/model3d/cloud-models.ts'
import type { ProviderCapability, ProviderSummary } from '#shared/models/provider-views.ts'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { isGatewayPlugin } from '#shared/plugins/plugin-roles.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { cloudConnectionForAccount } from '../../../widgets/media/cloud-quota.ts'
import {
  groupProviders,
  isLocalProviderPreset,
  LOCAL_PROVIDER_PRESETS,
  withLocalProviderPresets,
} from '../provider-groups.ts'
import '../texts.ts'
import { catalogueEntries, entryDescription, type CatalogueEntry } from './catalogue-entries.ts'

export type CatalogueFilter = 'all' | 'added' | ProviderCapability

/** In the order in which they are shown. */
const GATEWAY_PROVIDER_IDS = [
  'openrouter',
  'vercel-ai-gateway',
  'cloudflare-ai-gateway',
  'opencode',
  'opencode-go',
]

const collator = new Intl.Collator(currentLanguage)

interface CatalogueInput {
  providers: readonly ProviderSummary[]
  /** The listed plugins that bring providers. */
  market: readonly ListedPlugin[]
  agents: readonly AgentRuntimeStatus[]
  filter: CatalogueFilter
  search: string
  /** The build has an account service. Without one there is no free cloud. */
  hasAccounts: boolean
  /** The signed-in account. */
  userId?: string
}

export interface CatalogueGroup {
  /** Its title is the text `providers.group.<name>`. */
  name: 'added' | 'providers' | 'free' | 'popular' | 'gateways' | 'local' | 'more'
  entries: CatalogueEntry[]
}

/** What the catalogue shows for a filter and a search text. Empty groups are left out. */
export function catalogueView(input: CatalogueInput) {
  const { agents, market, hasAccounts } = input
  const entries = catalogueEntries(offeredProviders(input), market)
  // Counted before the filter and the search, so the number stays the same while someone types.
  // Two connected providers, one plugin provider without a key and one usable agent give 4.
  const addedCount = entries.filter(isAdded).length + agents.filter(isUsableAgent).length
  // With nothing added there is no "Added" tab either, so a filter left on it falls back to
  // everything instead of an empty page.
  const filter = input.filter === 'added' && addedCount === 0 ? 'all' : input.filter
  const search = input.search.trim().toLowerCase()
  // An empty search is contained in every text, so it lets all entries through.
  const isFound = (texts: string[]) => texts.some((text) => text.toLowerCase().includes(search))

  const matching = entries.filter(
    (entry) => passesFilter(entry, filter) && isFound(searchTexts(entry, hasAccounts)),
  )
  // Themes only help while browsing everything. A filter or a search gives one list, named "added"
  // only when that filter stands without a search.
  const isFlat = filter !== 'all' || search !== ''
  const groups: CatalogueGroup[] = isFlat
    ? [{ name: filter === 'added' && !search ? 'added' : 'providers', entries: matching }]
    : themedGroups(matching, hasAccounts)
  return {
    filter,
    addedCount,
    isFlat,
    groups: groups
      .filter((group) => group.entries.length > 0)
      .map((group) => ({ ...group, entries: addedFirst(group.entries) })),
    agents: agents
      .filter((agent) =>
        filter === 'added' ? isUsableAgent(agent) : filter === 'all' || filter === 'language',
      )
      .filter(({ name }) => isFound([name, t('providers.group.agents'), t('capability.language')])),
  }
}

export function isConnected({ status }: ProviderSummary): boolean {
  return status === 'connected'
}

/** A plugin's provider was added with its plugin, even while it lacks a key. */
export function isAdded(entry: ProviderSummary): boolean {
  return isConnected(entry) || entry.plugin !== undefined
}

/**
 * One of the four marks is enough. The themed view uses this test and its negation, so an entry is
 * either under gateways or in one of the other themes, not in both.
 */
export function isGateway({ id, preset, plugin, listing }: CatalogueEntry): boolean {
  return (
    GATEWAY_PROVIDER_IDS.includes(id) ||
    preset === 'gateway' ||
    plugin?.gateway === true ||
    isGatewayPlugin(listing?.categories)
  )
}

function isUsableAgent({ installed, enabled, auth }: AgentRuntimeStatus) {
  return installed && enabled && auth.status !== 'signed-out'
}

function offeredProviders({ providers, hasAccounts, userId }: CatalogueInput): ProviderSummary[] {
  // The free Hyper3D cloud is part of Hyper3D's own page.
  const hasHyper3D = providers.some(({ id }) => id === 'hyper3d')
  // A managed provider needs the account service, and the rest stay in any case.
  return withLocalProviderPresets(providers)
    .filter(({ id, managed }) => !managed || (hasAccounts && !(hasHyper3D && id === HYPER3D_CONNECTION_ID)))
    .map((provider) => (provider.managed ? forAccount(provider, userId) : provider))
}

function forAccount(provider: ProviderSummary, userId: string | undefined): ProviderSummary {
  const entry = { ...provider, cloud: cloudConnectionForAccount(provider.cloud, userId) }
  // The check for undefined matters: without it, a cloud that has no user would count as owned by
  // a person who is signed out.
  const isOwn = userId !== undefined && provider.cloud?.userId === userId
  // A connection that belongs to another account, or to nobody signed in, is shown as not yet
  // connected.
  return isOwn ? entry : { ...entry, configured: false, status: 'not_configured' }
}

function passesFilter(entry: ProviderSummary, filter: CatalogueFilter) {
  if (filter === 'all') return true
  return filter === 'added' ? isAdded(entry) : entry.capabilities.includes(filter)
}

function searchTexts(entry: CatalogueEntry, hasAccounts: boolean) {
  // Capability names are searched in the language on screen. A local preset is also found by its
  // preset name when the entry itself is called something else.
  return [
    entry.name,
    isLocalProviderPreset(entry) ? LOCAL_PROVIDER_PRESETS[entry.preset].name : '',
    entryDescription(entry, hasAccounts),
    ...entry.capabilities.map((kind) => t(`capability.${kind}`)),
  ]
}

function themedGroups(entries: CatalogueEntry[], hasAccounts: boolean): CatalogueGroup[] {
  const { free, popular, local, more } = groupProviders(
    entries.filter((entry) => !isGateway(entry)),
    {
      // Connection does not decide the theme here. Connected entries stay in their own theme, and
      // `addedFirst` moves them to its front later.
      isConnected: () => false,
      isFree: ({ id, managed }) => managed === 'free_cloud' || (id === 'hyper3d' && hasAccounts),
      isLocal: (entry) => entry.id === 'codex-cli' || isLocalProviderPreset(entry),
    },
  )
  // Listed gateways get their index, 0 for `openrouter` up to 4 for `opencode-go`. Any other
  // gateway gets 5, so it follows them, and the stable sort keeps the given order among those.
  const place = ({ id }: ProviderSummary) =>
    GATEWAY_PROVIDER_IDS.includes(id) ? GATEWAY_PROVIDER_IDS.indexOf(id) : GATEWAY_PROVIDER_IDS.length
  return [
    { name: 'free', entries: free },
    { name: 'popular', entries: popular },
    { name: 'gateways', entries: entries.filter(isGateway).sort((one, other) => place(one) - place(other)) },
    { name: 'local', entries: local },
    { name: 'more', entries: more.sort((one, other) => collator.compare(one.name, other.name)) },
  ]
}

function addedFirst(entries: CatalogueEntry[]) {
  // Connected without a plugin is 0, connected through a plugin 1, a plugin's provider that is not
  // connected 2, and the rest 3.
  const rank = (entry: ProviderSummary) =>
    isConnected(entry) ? (entry.plugin ? 1 : 0) : entry.plugin ? 2 : 3
  // The sort is stable, so the order made by `themedGroups`, such as the alphabetical one of
  // "more", survives within each rank.
  return entries.toSorted((one, other) => rank(one) - rank(other))
}
