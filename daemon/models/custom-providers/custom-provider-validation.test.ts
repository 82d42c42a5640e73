/*
 * Pins down what normalizing a custom provider or model accepts, stores and refuses, and which
 * source wins when several know a model's thinking settings. The refusal tables spread a valid
 * fixture and change what the case is about, so the expected sentence points at one check. The
 * later tests put a model beside a small catalog and look at the merged capabilities.
 */
import { expect, test } from 'vitest'
import { defaultImageSettings } from '#shared/models/custom-models/index.ts'
import { customModelCatalog, resolveCustomModelCapabilities } from './custom-model-capabilities.ts'
import { normalizeCustomProvider, normalizeCustomProviderModel } from './custom-provider-validation.ts'

const model = {
  id: 'm',
  name: 'M',
  contextWindow: 1000,
  maxTokens: 100,
  reasoning: true,
  supportsImages: false,
}
const provider = {
  name: ' Relay ',
  api: 'openai-completions',
  baseUrl: 'http://localhost:1/v1/',
  authentication: 'api_key',
}
const usages = { image: defaultImageSettings() }
const known = {
  ...model,
  provider: 'openai',
  id: 'gpt',
  api: 'openai-responses',
  input: ['text' as const],
  thinkingLevelMap: { high: 'high', max: 'ultra' },
}
/**
 * The custom-1 entry has the same model ID, stands first and has no levels. Finding the levels of
 * known in the tests therefore shows that the order of the list didn't decide.
 */
const catalog = customModelCatalog([{ ...known, provider: 'custom-1', thinkingLevelMap: {} }, known])

test("a provider is saved trimmed, with the catalog's word on its models", () => {
  const submitted = {
    ...provider,
    apiKey: ' key ',
    models: [
      { ...model, id: 'openai/gpt', thinkingMode: 'adaptive' },
      { id: 'pic', name: 'Pic', usages },
    ],
    hiddenModelIds: ['pic', 'pic'].slice(0, 2),
  }
  // The ID "openai/gpt" finds the catalog's "gpt" although the interfaces differ, and its
  // thinkingMode is dropped because the interface isn't Anthropic's. "Pic" has no language use, so
  // its missing limits become defaults instead of an error. One model with usages is enough for
  // version 2 to be written.
  expect(normalizeCustomProvider(submitted, catalog)).toEqual({
    name: 'Relay',
    api: 'openai-completions',
    baseUrl: 'http://localhost:1/v1',
    authentication: 'api_key',
    modelConfigurationVersion: 2,
    apiKey: 'key',
    models: [
      {
        ...model,
        id: 'openai/gpt',
        api: 'openai-completions',
        reasoningCapabilities: { source: 'catalog', thinkingLevelMap: known.thinkingLevelMap },
      },
      {
        id: 'pic',
        name: 'Pic',
        api: 'openai-completions',
        contextWindow: 128_000,
        maxTokens: 16_384,
        reasoning: false,
        supportsImages: false,
        usages,
      },
    ],
    hiddenModelIds: ['pic'],
  })
})

// The first failing check gives the message, so order counts: 2,001 nulls are refused for their
// number before one of them is looked at as a model. " m " clashes with "m" because IDs are
// compared after trimming.
test.each([
  [null, 'Invalid custom provider'],
  [{ ...provider, name: 'a\tb' }, 'Provider name is required (up to 100 characters)'],
  [{ ...provider, api: 'OpenAI-completions' }, 'Unsupported provider API'],
  [{ ...provider, authentication: 'oauth' }, 'Invalid authentication method'],
  [{ ...provider, preset: '' }, 'Invalid provider preset'],
  [{ ...provider, modelConfigurationVersion: 3 }, 'Unsupported model configuration version'],
  [{ ...provider, apiKey: 'schlüssel' }, 'API key must contain printable ASCII characters'],
  [{ ...provider, models: Array(2001).fill(null) }, 'Provide up to 2,000 models'],
  [{ ...provider, models: [model, { ...model, id: ' m ' }] }, 'Model IDs must be unique'],
  [{ ...provider, hiddenModelIds: [] }, 'Hidden model IDs must belong to the submitted model list'],
  [{ ...provider, models: [{ ...model, usages: {} }] }, 'Assign a use to each enabled model'],
])('%j is refused: %s', (value, message) => {
  expect(() => normalizeCustomProvider(value)).toThrow(message)
})

// The output limit of 1001 is a valid number by itself and fails only against the context window
// of 1000.
test.each([
  [{ ...model, id: 'a b' }, 'Model ID and name are required (up to 200 characters)'],
  [{ ...model, api: 'telepathy' }, 'Unsupported model API'],
  [{ ...model, maxTokens: 1001 }, 'Token limits must be positive integers'],
  [{ ...model, supportsImages: undefined }, 'Invalid model capabilities'],
  [{ ...model, thinkingMode: 'deep' }, 'Invalid Anthropic thinking mode'],
  [{ ...model, automaticFields: ['name'] }, 'Invalid automatic model fields'],
  [{ ...model, thinkingLevelMap: { turbo: 'x' } }, 'Invalid reasoning levels'],
  [{ ...model, reasoningCapabilities: { source: 'rumour' } }, 'Invalid reasoning capabilities'],
  [
    { ...model, thinkingLevelMap: { off: null, minimal: null, low: null, medium: null, high: null } },
    'Enable at least one reasoning level',
  ],
])('the model %j is refused: %s', (value, message) => {
  expect(() => normalizeCustomProviderModel(value, 'openai-completions', 'http://localhost')).toThrow(message)
})

test("a model needs an address, its own or its provider's", () => {
  expect(() => normalizeCustomProviderModel(model, 'openai-completions', undefined)).toThrow(
    'Model Base URL is required for this provider',
  )
})

test("the person's levels go before the endpoint's, and those before the catalog's", () => {
  // Each source decides one level here: off stays null from the person over the endpoint's "none",
  // high becomes the endpoint's "max" over the catalog's "high", and max is left to the catalog's
  // "ultra".
  const custom = { ...known, provider: 'custom-2', thinkingLevelMap: { off: null } }
  const resolved = resolveCustomModelCapabilities(custom, catalog, { off: 'none', high: 'max' })
  expect(resolved.thinkingLevelMap).toEqual({ high: 'max', max: 'ultra', off: null })
  // Without reasoning there is nothing to merge, and toBe demands the very same object, not an
  // equal copy.
  const plain = { ...custom, reasoning: false }
  expect(resolveCustomModelCapabilities(plain, catalog)).toBe(plain)
})

test('adaptive thinking: the person, then the endpoint, then the catalog', () => {
  const claude = { ...known, provider: 'anthropic', id: 'claude', api: 'anthropic-messages' }
  const models = customModelCatalog([{ ...claude, compat: { forceAdaptiveThinking: true } }])
  const relayed = { ...claude, provider: 'custom-2' }
  // The first argument is the person's setting, the second the endpoint's report; the catalog says
  // true throughout. A false result can thus only come from the endpoint.
  const compat = (own: object | undefined, reported?: boolean) =>
    resolveCustomModelCapabilities({ ...relayed, compat: own }, models, undefined, reported).compat
  expect(compat(undefined)).toEqual({ forceAdaptiveThinking: true })
  expect(compat(undefined, false)).toEqual({ forceAdaptiveThinking: false })
  expect(compat({ forceAdaptiveThinking: true }, false)).toEqual({ forceAdaptiveThinking: true })
})
