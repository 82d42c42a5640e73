import { expect, test, vi } from 'vitest'
import { startTextModels } from '../../../tests/support/agent/text-models.ts'
import type { CodingAgents } from './coding-agents.ts'
import type { TextAnswer } from './index.ts'

const codex = {
  provider: 'codex-cli',
  id: 'sol',
  name: 'Sol',
  providerName: 'Codex',
  reasoningLevels: [],
  nativeReasoningLevels: ['low', 'high'],
  standalone: true,
}
const SOL = { provider: 'codex-cli', id: 'sol' }

function codingAgents(options: Partial<CodingAgents> = {}): CodingAgents {
  return {
    isEnabled: () => true,
    models: async () => ({ models: [codex] }),
    model: async () => codex,
    run: async () => ({ text: 'Hi', stopReason: 'stop' }),
    defaultModel: () => undefined,
    ...options,
  }
}

const question = { system: 'Answer', messages: [{ role: 'user' as const, text: 'Why?' }], maxTokens: 100 }

test('without a provider and an agent there is no model', async () => {
  const { textModels } = await startTextModels({ model: null })
  expect(await textModels.list()).toEqual([])
  expect(await textModels.choose()).toBeUndefined()
})

test.each([
  { what: 'the project its own model', projectDefault: { provider: 'test', id: 'blind' }, id: 'blind' },
  { what: "the agent's model of conversations", id: 'sol' },
  { what: 'the first model past an agent that only converses', standalone: false, id: 'scripted' },
])('a request without a model gets $what', async ({ projectDefault, standalone = true, id }) => {
  const agent = { ...codex, standalone }
  const agents = codingAgents({
    models: async () => ({ models: [] }), // still loading
    model: async () => agent,
    defaultModel: () => ({ model: SOL }),
  })
  const { textModels } = await startTextModels({ agents, ...(projectDefault && { projectDefault }) })
  expect((await textModels.choose(undefined, '/project'))?.ref.id).toBe(id)
  expect(Boolean(await textModels.choose(SOL))).toBe(standalone)
})

test.each([
  {
    what: 'a whole answer',
    reply: { text: '<thinking>Hm.</thinking> Because.', usage: { input: 7, output: 3 } },
    answer: { text: 'Because.', stopReason: 'stop', usage: { input: 7, output: 3 } },
  },
  {
    what: 'a cut one',
    reply: { text: 'Becau', finish: 'length' as const },
    answer: { text: 'Becau', stopReason: 'length' },
  },
  {
    what: 'a tool call',
    reply: { calls: [{ name: 'look', args: {} }] },
    answer: { text: '', stopReason: 'error' },
  },
  {
    what: 'a refusal',
    reply: { status: 401, error: 'Bad key' },
    answer: { text: '', stopReason: 'error', errorCode: 'authentication_failed' },
  },
  {
    what: 'a lost connection',
    reply: { text: 'Because it', cut: true },
    answer: { text: 'Because it', stopReason: 'error', errorMessage: expect.any(String) },
  },
])('$what', async ({ reply, answer }) => {
  const { textModels } = await startTextModels({ steps: [reply, reply] })
  const model = (await textModels.choose())!
  expect(await textModels.answer(model, question)).toMatchObject({ stopReason: answer.stopReason })
  const onText = vi.fn<(text: string) => void>()
  expect(await textModels.answer(model, { ...question, onText })).toMatchObject(answer as Partial<TextAnswer>)
  expect(onText.mock.lastCall?.[0] ?? '').toBe(answer.text)
})

test.each([
  { what: 'can stop reasoning', levels: {}, tokens: 100, effort: undefined },
  { what: 'always reasons', levels: { off: null }, tokens: 150, effort: 'minimal' },
])('a model that $what gets $tokens tokens', async ({ levels, tokens, effort }) => {
  const { textModels, server } = await startTextModels({
    steps: [{ text: 'So.' }],
    model: { thinkingLevelMap: levels } as object,
  })
  await textModels.answer((await textModels.choose())!, { ...question, thinkingTokens: 50 })
  expect(server.requests[0]?.body).toMatchObject({ max_completion_tokens: tokens })
  expect(server.requests[0]?.body.reasoning_effort).toBe(effort)
})

test('a cancelled answer is no failure', async () => {
  const { textModels, server } = await startTextModels({
    steps: [{ text: 'Well,', until: new Promise(() => {}) }],
  })
  const stop = new AbortController()
  const answer = textModels.answer((await textModels.choose())!, {
    ...question,
    signal: stop.signal,
    onText: () => stop.abort(),
  })
  expect(await answer).toMatchObject({ text: 'Well,', stopReason: 'aborted' })
  expect(await server.requests[0]?.ended).toBe('aborted')
})

test('a coding agent gets the conversation as one message', async () => {
  const run = vi.fn<CodingAgents['run']>(async () => ({ text: ' Hi ', stopReason: 'stop' }))
  const { textModels } = await startTextModels({
    agents: codingAgents({ run, defaultModel: () => ({ model: SOL, nativeReasoningLevel: 'high' }) }),
  })
  const model = (await textModels.choose(SOL))!
  const image = { data: 'AAAA', mimeType: 'image/png' }
  const answer = await textModels.answer(model, {
    ...question,
    messages: [
      { role: 'user', text: 'See', images: [image] },
      { role: 'assistant', text: 'Nice' },
      { role: 'user', text: 'And these?', images: [{ ...image, label: 'Fox' }, image] },
    ],
  })
  expect(answer).toEqual({ text: 'Hi', stopReason: 'stop', usage: { input: 0, output: 0 } })
  const [request] = run.mock.calls[0]!
  expect(request).toMatchObject({
    runtime: 'codex-cli',
    model: 'sol',
    reasoningLevel: 'high',
    instructions: 'Answer',
  })
  expect(request.images).toHaveLength(3)
  expect(request.prompt).toContain('User: See\n\nAttached images: image 1.\n\nAssistant: Nice')
  expect(request.prompt).toMatch(/And these\?\n\nAttached images: image 2 \(Fox\); image 3\.$/)
})

test('a coding agent that fails is an answer too', async () => {
  const run = async ({ onText }: Parameters<CodingAgents['run']>[0]) => {
    onText?.('Half')
    throw new Error('Codex is turned off.')
  }
  const { textModels } = await startTextModels({ agents: codingAgents({ run }) })
  expect(await textModels.answer((await textModels.choose(SOL))!, question)).toEqual({
    text: 'Half',
    stopReason: 'error',
    errorMessage: 'Codex is turned off.',
    usage: { input: 0, output: 0 },
  })
})
