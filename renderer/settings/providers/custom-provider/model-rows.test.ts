/*
 * Exercises the pure row functions: merging a listing, adding a typed model, validating, and
 * resetting reasoning. Known models are built with `typedModelDraft`, so they carry the usual
 * limits of 128000 and 16384, while `found` reports 8000 and 4000. The different numbers show
 * which side a merged value came from.
 */
import { expect, test } from 'vitest'
import type { CustomProviderModel, DiscoveredModel } from '#shared/models/custom-provider.ts'
import {
  addModelRow,
  mergeDiscoveredModels,
  resetModelReasoning,
  typedModelDraft,
  validateCustomModel,
} from './model-rows.ts'

const BASE_URL = 'https://api.example.com/v1'
const connection = { api: 'openai-completions', baseUrl: BASE_URL } as const
/**
 * A draft has no `automaticFields`, so a merge treats its values as set by the person unless
 * `more` names some. It has no `baseUrl` either and so counts as belonging to the connection.
 */
const model = (id: string, more: Partial<CustomProviderModel> = {}): CustomProviderModel => ({
  ...typedModelDraft(connection, id),
  ...more,
})
const found = (id: string, more: Partial<DiscoveredModel> = {}): DiscoveredModel => ({
  id,
  name: id,
  api: 'openai-completions',
  contextWindow: 8000,
  maxTokens: 4000,
  usages: { language: true },
  reasoning: false,
  supportsImages: true,
  ...more,
})

test('a listing adds models switched off, and leaves alone what the person set', () => {
  const automatic = model('auto', { automaticFields: ['contextWindow', 'maxTokens'] })
  // Its own address differs from `BASE_URL`, so the merge must pass it over, down to returning the
  // same object.
  const elsewhere = model('elsewhere', { baseUrl: 'https://other.example.com' })
  const rows = [automatic, elsewhere].map((each) => ({ model: each, enabled: true }))
  const reportedFields = ['contextWindow', 'supportsImages'] as const
  const merged = mergeDiscoveredModels(
    rows,
    [
      found('text-embedding-3', { usages: {} }),
      found('new', { usages: {} }),
      found('elsewhere', { contextWindow: 1 }),
      found('auto', { reportedFields: [...reportedFields] }),
    ],
    BASE_URL,
  )
  const [auto, untouched, added, embedding] = merged
  expect(merged.map((row) => `${row.model.id} ${row.enabled}`)).toEqual([
    'auto true',
    'elsewhere true',
    'new false',
    'text-embedding-3 false',
  ])
  // The context window is automatic and reported, so 8000 replaces 128000. The output limit is
  // automatic but not reported: 16384 stays at first and is then capped to the new window of 8000.
  // Image support is reported but not automatic, so it stays false.
  expect(auto!.model).toMatchObject({ contextWindow: 8000, maxTokens: 8000, supportsImages: false })
  expect(untouched!.model).toBe(elsewhere)
  // Both were found without uses. Only the embedding model's name rules out chat, so the other one
  // gets language.
  expect([added, embedding].map((row) => row!.model.usages)).toEqual([{ language: true }, {}])
})

test('a listing brings the limits of a model that was unknown, except what the person set', () => {
  // `contextWindow` is missing here, which marks it as the person's own: 128000 survives although
  // the listing says 1000000.
  const known = model('x', { automaticFields: ['maxTokens', 'supportsImages'] })
  const limits = { contextWindow: 1_000_000, maxTokens: 64_000, supportsImages: true }
  const [row] = mergeDiscoveredModels([{ model: known, enabled: true }], [found('x', limits)], BASE_URL)
  expect(row!.model).toMatchObject({ ...limits, contextWindow: 128_000 })
})

test('a typed model comes first, or turns on the one with its id', () => {
  const rows = [{ model: model('known', { usages: {} }), enabled: false }]
  expect(addModelRow(rows, model('new'))).toEqual({ rows: [{ model: model('new'), enabled: true }, ...rows] })
  // The known row had no use, so it takes the draft's language use and is switched on in place.
  expect(addModelRow(rows, model('known'))).toEqual({ rows: [{ model: model('known'), enabled: true }] })
  expect(addModelRow(rows, model('two words'))).toEqual({ error: expect.stringContaining('without spaces') })
})

// Each case changes one aspect of a valid draft. The limit of 200000, for example, exceeds the
// draft's window of 128000.
test.each([
  { problem: undefined, more: {} },
  { problem: 'Choose a use for x before enabling it.', more: { usages: {} } },
  { problem: expect.stringContaining('token limits'), more: { maxTokens: 200_000 } },
  {
    problem: expect.stringContaining('at least one reasoning level'),
    more: {
      reasoning: true,
      thinkingLevelMap: { off: null, minimal: null, low: null, medium: null, high: null },
    },
  },
  {
    problem: expect.stringContaining('Enter a parameter'),
    more: { reasoning: true, thinkingLevelMap: { high: ' ' } },
  },
])('$more is refused with $problem', ({ problem, more }) => {
  expect(validateCustomModel(model('x', more), true)).toEqual(problem)
})

test('what was found out about reasoning stays only while the protocol is alike', () => {
  const thinkingLevelMap = { high: 'high' }
  const known = model('x', {
    reportedAdaptiveThinking: true,
    reasoningCapabilities: {
      source: 'provider',
      thinkingLevelMap: {},
      catalogThinkingLevelMap: thinkingLevelMap,
    },
  })
  // The two OpenAI protocols count as alike, so the catalog's map survives and becomes the source.
  // The provider's own map and the adaptive thinking flag are dropped.
  expect(resetModelReasoning(known, 'openai-responses')).toEqual({
    ...model('x'),
    api: 'openai-responses',
    reasoningCapabilities: { source: 'catalog', thinkingLevelMap },
  })
  expect(resetModelReasoning(known, 'anthropic-messages')).toEqual({
    ...model('x'),
    api: 'anthropic-messages',
  })
})
