import { expect, test } from 'vitest'
import { RECOMMENDED_AGENT_MODEL_IDS, recommendedAgentModel } from '#shared/agent/agent-models.ts'
import { StartingModels, type CodingAgents } from './starting-model.ts'

const [small, large] = [
  { provider: 'test', id: 'small' },
  { provider: 'test', id: 'large' },
]
const recommended = { provider: 'openai', id: 'gpt-6.2-sol' }
const codex = { provider: 'codex-cli', id: 'codex' }

function choose({ visible = [small, large], configured = large, agents = noAgents }: Setup = {}) {
  const builtIn = {
    visible: async () => visible,
    configuredDefault: async () => configured,
    reasoningLevel: async () => 'medium' as const,
  }
  return new StartingModels(builtIn, agents).choose()
}

const noAgents = {
  defaultModel: () => undefined,
  model: async () => undefined,
  models: async () => [],
  defaultProfileId: () => 'system',
}

interface Setup {
  visible?: (typeof small)[]
  configured?: typeof small
  agents?: CodingAgents
}

function codingAgents(efforts: string[] | undefined): CodingAgents {
  return {
    defaultModel: () => ({ model: codex, nativeReasoningLevel: 'ultra' }),
    model: async () => efforts && { ...codex, name: 'Codex', nativeReasoningLevels: efforts },
    models: async () => [codex],
    defaultProfileId: () => 'work',
  }
}

test.each([
  { name: 'the saved default', setup: {}, start: { model: large, reasoningLevel: 'medium' } },
  {
    name: 'the first visible model when the default is hidden',
    setup: { visible: [small] },
    start: { model: small, reasoningLevel: 'medium' },
  },
  {
    name: 'a recommended model before the first one',
    setup: { visible: [small, { provider: 'openai', id: 'other' }, recommended] },
    start: { model: recommended, reasoningLevel: 'medium' },
  },
  {
    name: "the coding agents' default before that",
    setup: { agents: codingAgents(['ultra']) },
    start: {
      model: codex,
      nativeReasoningLevel: 'ultra',
      accountProfile: { runtime: 'codex-cli', profileId: 'work' },
    },
  },
  {
    name: 'an effort that is no longer offered is left out',
    setup: { agents: codingAgents(['low']) },
    start: { model: codex, accountProfile: { runtime: 'codex-cli', profileId: 'work' } },
  },
  {
    name: 'the first coding agent model when there is nothing else',
    setup: { visible: [], agents: codingAgents(undefined) },
    start: { model: codex, accountProfile: { runtime: 'codex-cli', profileId: 'work' } },
  },
  { name: 'nothing', setup: { visible: [] }, start: undefined },
])('a conversation starts with $name', async ({ setup, start }) => {
  expect(await choose(setup)).toEqual(start)
})

test('recommends a known model of a provider, else its first', () => {
  const models = [{ provider: 'openai', id: 'other' }, recommended, small]
  expect(recommendedAgentModel(models, 'openai')).toBe(models[1])
  expect(recommendedAgentModel(models, 'test')).toBe(small)
  expect(recommendedAgentModel(models, 'none')).toBeUndefined()
})

test("recommends the framework's own default models, but for a Google key without a plan", async () => {
  const framework = import.meta.resolve('@earendil-works/pi-coding-agent')
  const { defaultModelPerProvider } = await import(new URL('core/model-resolver.js', framework).href)
  expect(RECOMMENDED_AGENT_MODEL_IDS).toEqual({ ...defaultModelPerProvider, google: 'gemini-3.8-flash' })
})
