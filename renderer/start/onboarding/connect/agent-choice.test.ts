import { expect, test } from 'vitest'
import type { ModelCatalogSnapshot } from '../../../widgets/models/model-catalog-store.ts'
import { BUILT_IN_AGENT, chosenAgent, type AgentChoice } from './agent-choice.ts'

const model = (provider: string, id: string) => ({
  provider,
  providerName: provider,
  id,
  name: id,
  reasoningLevels: [],
})
const catalog = (defaultModel?: { provider: string; id: string }): ModelCatalogSnapshot => ({
  status: 'ready',
  defaultReasoningLevel: 'medium',
  defaultModel,
  models: [
    model('local', 'one'),
    model('openai', 'old'),
    model('openai', 'gpt-6.2-sol'),
    model('codex-cli', 'sol'),
  ],
})

test.each<{ name: string; defaultModel?: [string, string]; choice: Partial<AgentChoice>; chosen: string[] }>([
  { name: 'a recommended model', choice: {}, chosen: [BUILT_IN_AGENT, 'gpt-6.2-sol'] },
  { name: 'the default model', defaultModel: ['codex-cli', 'sol'], choice: {}, chosen: ['codex-cli', 'sol'] },
  {
    name: 'what the person picked',
    choice: { agent: BUILT_IN_AGENT, models: { [BUILT_IN_AGENT]: { provider: 'openai', id: 'old' } } },
    chosen: [BUILT_IN_AGENT, 'old'],
  },
  {
    name: 'the best model of a new provider',
    defaultModel: ['local', 'one'],
    choice: { agent: BUILT_IN_AGENT, connectedProvider: 'openai' },
    chosen: [BUILT_IN_AGENT, 'gpt-6.2-sol'],
  },
  {
    name: 'the default of a new provider',
    defaultModel: ['openai', 'old'],
    choice: { agent: BUILT_IN_AGENT, connectedProvider: 'openai' },
    chosen: [BUILT_IN_AGENT, 'old'],
  },
])('the games are built by $name', ({ defaultModel, choice, chosen }) => {
  const [provider, id] = defaultModel ?? []
  const { agent, model: picked } = chosenAgent(catalog(provider && id ? { provider, id } : undefined), {
    models: {},
    ...choice,
  })
  expect([agent, picked?.id]).toEqual(chosen)
})
