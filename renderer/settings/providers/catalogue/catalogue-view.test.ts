/*
 * Checks into which groups `catalogueView` sorts the providers, and in what order. Each case
 * overrides some default inputs, and the resulting groups are flattened into one string such as
 * `popular: openai anthropic; more: zai groq`. A change in the order of groups or entries
 * therefore fails a case, just like a missing entry.
 */
import { expect, test } from 'vitest'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import { catalogueView } from './catalogue-view.ts'

/**
 * A provider that isn't connected unless `fields` says otherwise; `fields` is spread last so that
 * it wins.
 */
function provider(id: string, fields: Partial<ProviderSummary> = {}): ProviderSummary {
  const unconnected = { configured: false, status: 'not_configured' } as const
  return {
    id,
    name: id,
    enabled: true,
    custom: false,
    methods: [],
    capabilities: ['language'],
    ...unconnected,
    ...fields,
  }
}

/**
 * A plugin that brings one image provider. `providerKinds` matters: `catalogueEntries` doesn't
 * offer a plugin without it.
 */
function listed(id: string, fields: Partial<ListedPlugin> = {}): ListedPlugin {
  return {
    id,
    version: '1.0.0',
    displayName: id,
    description: 'Makes pictures',
    asks: [],
    adds: { providers: 1 },
    providerKinds: ['image'],
    size: 1,
    repository: '',
    sourceVerified: true,
    featured: false,
    ...fields,
  }
}

const connected = { configured: true, status: 'connected' } as const
/**
 * Belongs to the user `ada`, who is also the default `userId` below. With `another` as the user,
 * `cloud-chat` drops out of the `added` group.
 */
const cloud = {
  ...connected,
  managed: 'free_cloud',
  cloud: { availability: 'ready', userId: 'ada' },
} as const
/**
 * In alphabetical order, so that an expected order such as `openai anthropic` can't come from the
 * input by chance.
 */
const providers = [
  provider('anthropic'),
  provider('cloud-chat', cloud),
  provider('cloud-hyper3d', { ...cloud, capabilities: ['3d'] }),
  provider('groq'),
  provider('hyper3d', { capabilities: ['3d'] }),
  provider('mine', { ...connected, custom: true, preset: 'ollama' }),
  provider('openai'),
  provider('opencode'),
  provider('openrouter'),
  provider('zai', connected),
]

// In the case with a market, `elevenlabs` disappears because its plugin is already added, `meshy`
// stays because it is configured, and `tripo` stays because the market doesn't list its plugin.
// The two MiniMax vendors share one plugin, so only the first remains.
test.each([
  {
    input: {},
    groups:
      'free: cloud-chat hyper3d; popular: openai anthropic; gateways: openrouter opencode; local: mine lmstudio; more: zai groq',
  },
  {
    input: { hasAccounts: false },
    groups:
      'popular: openai anthropic; gateways: openrouter opencode; local: mine lmstudio; more: zai groq hyper3d',
  },
  {
    input: {
      providers: [
        provider('elevenlabs'),
        provider('meshy', connected),
        provider('minimax-video-cn'),
        provider('minimax-video-global'),
        provider('tripo'),
        provider('plugin.eleven', { plugin: { id: 'brivalto/elevenlabs', name: 'ElevenLabs' } }),
      ],
      market: [
        listed('brivalto/elevenlabs'),
        listed('brivalto/meshy'),
        listed('brivalto/minimax'),
        listed('acme/paint'),
        listed('acme/router', { categories: ['gateway'] }),
      ],
    },
    groups:
      'popular: meshy tripo; gateways: plugin:acme/router; local: ollama lmstudio; more: plugin.eleven plugin:acme/paint minimax-video-cn',
  },
  {
    input: { market: [listed('acme/paint')], search: 'makes pictures' },
    groups: 'providers: plugin:acme/paint',
  },
  { input: { filter: 'added' }, groups: 'added: cloud-chat mine zai' },
  { input: { filter: 'added', userId: 'another' }, groups: 'added: mine zai' },
  { input: { filter: 'added', providers: [] }, groups: 'local: ollama lmstudio' },
  { input: { filter: '3d' }, groups: 'providers: hyper3d' },
  { input: { search: ' OLLAMA ' }, groups: 'providers: mine' },
  { input: { search: 'nobody' }, groups: '' },
] as const)('$input lists $groups', ({ input, groups }) => {
  const view = catalogueView({
    providers,
    market: [],
    agents: [],
    filter: 'all',
    search: '',
    hasAccounts: true,
    userId: 'ada',
    ...input,
  })
  // Without groups the string is empty, which is what the search for `nobody` expects.
  expect(
    view.groups.map(({ name, entries }) => `${name}: ${entries.map(({ id }) => id).join(' ')}`).join('; '),
  ).toBe(groups)
})
