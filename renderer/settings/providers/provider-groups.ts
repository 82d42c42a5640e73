/*
 * Arranges providers for the settings list. withLocalProviderPresets adds an entry for a local
 * server that the list lacks, and groupProviders splits a list into five groups. A local server is
 * recognised by its preset, not by its id, since a connected one may have another id. What counts
 * as connected, free or local is left to the tests that the caller passes in. Neither function
 * changes the list it is given.
 */
import type { CustomProviderInput, ProviderPreset } from '#shared/models/custom-provider.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'

export type LocalPreset = 'ollama' | 'lmstudio'
export type ProviderConnection = Pick<
  CustomProviderInput,
  'name' | 'baseUrl' | 'api' | 'authentication' | 'apiKey' | 'preset'
>

const LOCAL_SERVER = { api: 'openai-completions', authentication: 'none' } as const

/** Model servers that people run on their own computer. */
export const LOCAL_PROVIDER_PRESETS: Record<LocalPreset, ProviderConnection> = {
  ollama: { ...LOCAL_SERVER, name: 'Ollama', baseUrl: 'http://localhost:11434/v1', preset: 'ollama' },
  lmstudio: { ...LOCAL_SERVER, name: 'LM Studio', baseUrl: 'http://localhost:1234/v1', preset: 'lmstudio' },
}

export function isLocalProviderPreset<Provider extends { preset?: ProviderPreset }>(
  provider: Provider,
): provider is Provider & { preset: LocalPreset } {
  return provider.preset === 'ollama' || provider.preset === 'lmstudio'
}

/** The list with a place for each local server that isn't connected yet. */
export function withLocalProviderPresets(providers: readonly ProviderSummary[]): ProviderSummary[] {
  // A server counts as present as soon as one provider carries its preset, whatever that
  // provider's id or state.
  const missing = (['ollama', 'lmstudio'] as const).filter(
    (preset) => !providers.some((provider) => provider.preset === preset),
  )
  // The added entries come last. Each takes its preset as its id and has no sign-in methods, so
  // its id must not be taken for that of a stored provider.
  return [
    ...providers,
    ...missing.map((preset) => ({
      id: preset,
      preset,
      name: LOCAL_PROVIDER_PRESETS[preset].name,
      custom: false,
      configured: false,
      enabled: true,
      status: 'not_configured' as const,
      methods: [],
      capabilities: ['language' as const],
    })),
  ]
}

/** In the order in which they are shown. */
const POPULAR_PROVIDER_IDS = ['openai', 'anthropic', 'openrouter', 'google', 'deepseek', 'meshy', 'tripo']

interface GroupRules<Provider> {
  isConnected: (provider: Provider) => boolean
  isFree: (provider: Provider) => boolean
  isLocal: (provider: Provider) => boolean
}

/** Each provider is in one group, where it stands as it did in the list. */
export function groupProviders<Provider extends { id: string }>(
  providers: readonly Provider[],
  { isConnected, isFree, isLocal }: GroupRules<Provider>,
) {
  const popularity = ({ id }: Provider) => POPULAR_PROVIDER_IDS.indexOf(id)
  // The first test that matches decides: a connected local server is under connected, not under
  // local.
  const groups = Object.groupBy(providers, (provider) => {
    if (isConnected(provider)) return 'connected'
    if (isFree(provider)) return 'free'
    if (isLocal(provider)) return 'local'
    return popularity(provider) < 0 ? 'more' : 'popular'
  })
  // Object.groupBy makes no key for a group without members, hence the empty defaults.
  const { connected = [], free = [], popular = [], local = [], more = [] } = groups
  // This reorders the new array from the grouping, not the caller's list. For example, google (3)
  // goes before meshy (5).
  popular.sort((one, other) => popularity(one) - popularity(other))
  return { connected, free, popular, local, more }
}
