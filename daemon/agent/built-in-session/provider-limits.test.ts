import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startAgentFixture } from '../../../tests/support/agent/agent-fixture.ts'
import type { ScriptedReply, ScriptedStep } from '../../../tests/support/scripted-model-server.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { conversationItems } from '../conversations/conversation-items.ts'

/** A conversation whose agent waits a millisecond where its provider asks for no pause. */
async function start(steps: ScriptedStep[]) {
  const folder = await temporaryFolder()
  await writeFileAtomic(join(folder, 'agent/settings.json'), JSON.stringify({ retry: { baseDelayMs: 1 } }))
  const fixture = await startAgentFixture(folder, { steps })
  const { agents, conversations, project, published } = fixture
  const conversation = await conversations.create(project)
  return {
    ...fixture,
    send: (prompt: string) => agents.prompt(project, conversation, { prompt }),
    stop: (turnId: string) => agents.cancel(project.id, conversation.summary.id, turnId),
    id: conversation.summary.id,
    /** The next pause has begun. */
    waits: () => fixture.next('item.started', ({ data }) => 'item' in data && data.item.type === 'retry'),
    /** What the conversation's file shows, as after a restart. */
    shown: async () => {
      const stored = (await conversations.get(project, conversation.summary.id))!
      return conversationItems((await conversations.open(project, stored)).getBranch())
    },
    pauses: () =>
      published.flatMap(({ type, data }) =>
        type.startsWith('item.') &&
        'item' in data &&
        data.item.type === 'retry' &&
        data.item.status === 'inProgress'
          ? [data.item.delayMs]
          : [],
      ),
  }
}

const limited = (error: string, more: Partial<ScriptedReply> = {}): ScriptedReply => ({
  status: 429,
  error,
  ...more,
})

/** As Google words every limit; only the details tell a minute's from a day's. */
const google = (quotaId: string) =>
  limited(
    'You exceeded your current quota, check your plan and billing details. * Quota exceeded for metric: x',
    {
      errorDetails: { details: [{ violations: [{ quotaId }] }, { retryDelay: '0.03s' }] },
    },
  )

const cerebras = (time: string) =>
  limited(`Tokens per ${time} limit exceeded - too many tokens processed.`, {
    errorDetails: { type: 'too_many_tokens_error', param: 'quota', code: 'token_quota_exceeded' },
  })

/** A relay without an account that works. */
const busy = (error: string): ScriptedReply => ({
  status: 503,
  error,
  errorDetails: { type: 'server_error', code: 503 },
  headers: { 'retry-after': '120' },
})

/** As a relay words a limit of its account. */
const usageLimit = { error: 'Usage limit reached (reset after 30ms)' }

test.each<{ refusal: ScriptedReply; pauses: number[] }>([
  { refusal: limited('Slow down', { headers: { 'retry-after-ms': '30' } }), pauses: [30, 30, 30, 30, 30] },
  {
    refusal: limited('Please try again in 20.5ms. Need more? https://groq.test/settings/billing'),
    pauses: [21, 21, 21, 21, 21],
  },
  { refusal: google('InputTokensPerModelPerMinute-FreeTier'), pauses: [30, 30, 30, 30, 30] },
  { refusal: limited('Rate limit exceeded'), pauses: [1, 2, 4, 8, 16] },
  { refusal: cerebras('minute'), pauses: [1, 2, 4, 8, 16] },
  { refusal: { status: 503, headers: { 'retry-after': '0.03' } }, pauses: [30, 30, 30, 30, 30] },
  { refusal: { status: 503 }, pauses: [1, 2, 4] },
  {
    refusal: { status: 503, ...usageLimit, headers: { 'retry-after': '0.03' } },
    pauses: [30, 30, 30, 30, 30],
  },
  { refusal: { status: 429, ...usageLimit }, pauses: [30, 30, 30, 30, 30] },
  {
    refusal: {
      status: 400,
      error: 'Failed to call a function.',
      errorDetails: { code: 'tool_use_failed', failed_generation: 'billing.js' },
    },
    pauses: [1, 2, 4],
  },
])('a turn goes on after $refusal', async ({ refusal, pauses }) => {
  await using turns = await start([...pauses.map(() => refusal), { text: 'Done.' }])
  expect(await turns.send('Build a level').result).toBe('completed')
  expect(turns.pauses()).toEqual(pauses)
})

test.each([
  {
    refusal: limited('Rate limit reached, tokens per day. Please try again in 2h3m.'),
    code: 'quota_exceeded',
  },
  {
    refusal: limited('Request too large for x on tokens per min (TPM): Limit 30000'),
    code: 'plan_too_small',
  },
  { refusal: google('RequestsPerDayPerProjectPerModel-FreeTier'), code: 'quota_exceeded' },
  { refusal: cerebras('day'), code: 'quota_exceeded' },
  { refusal: busy('Incorrect API key provided: sk-a***z.'), code: 'authentication_failed' },
  { refusal: busy('用户额度不足'), code: 'quota_exceeded' },
])('a turn ends at once where waiting does not help, and keeps its message: $code', async (row) => {
  await using turns = await start([row.refusal, { text: 'Done.' }])
  const message = 'Build a level. '.repeat(1000)
  await expect(turns.send(message).result).rejects.toThrow()
  expect(turns.models.requests).toHaveLength(1)
  expect(turns.published.find(({ type }) => type === 'agent.error')?.data).toMatchObject({ code: row.code })
  await turns.send('Go on').result
  expect(JSON.stringify(turns.models.requests.at(-1))).toContain(message)
})

test('a turn outlasts a lost network, but not an address where nothing has answered yet', async () => {
  const cause = Object.assign(new Error('getaddrinfo EAI_AGAIN'), { code: 'EAI_AGAIN' })
  const send = fetch
  let lost = 4
  const network = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    const asksModel = request[1]?.body !== undefined // and not how large its window is
    if (asksModel && lost-- > 0) throw new TypeError('fetch failed', { cause })
    return send(...request)
  })
  onTestFinished(() => network.mockRestore())
  await using turns = await start([{ text: 'Hello.' }, { cut: true }, { text: 'Done.' }])
  await expect(turns.send('Hello').result).rejects.toThrow()
  expect(turns.pauses()).toEqual([1, 2, 4])
  expect(await turns.send('Hello').result).toBe('completed')
  lost = 4 // and then the connection breaks once more
  expect(await turns.send('Build a level').result).toBe('completed')
  expect(turns.pauses().slice(3)).toEqual([1, 2, 4, 8, 16])

  lost = Infinity
  // Each attempt of a request that broke off may be paid for.
  Object.assign(cause, { message: 'read ECONNRESET', code: 'ECONNRESET' })
  await expect(turns.send('Add fog').result).rejects.toThrow()
  expect(turns.pauses().slice(8)).toEqual([1, 2, 4])
})

test('Stop ends a long pause at once, and the next message is sent without it', async () => {
  await using turns = await start([
    limited('Slow down', { headers: { 'retry-after': '300' } }),
    { text: 'Done.' },
  ])
  const waits = turns.waits()
  const { turnId, result } = turns.send('Build a level')
  await waits
  await turns.stop(turnId)
  expect(await result).toBe('cancelled')
  expect(await turns.send('Go on').result).toBe('completed')
})

test('a turn that waited shows no failure once it is stopped, or another message has taken its place', async () => {
  const gate = Promise.withResolvers<void>()
  const refused = () => gate.promise.then(() => limited('Slow down'))
  const long = limited('Slow down', { headers: { 'retry-after': '300' } })
  await using turns = await start([refused, { text: 'It snows.' }, long])
  const first = turns.send('Build a level')
  await turns.models.request(0)
  const steering = turns.send('Make it snow')
  await steering.result
  await turns.agents.steerPending('game', turns.id, steering.turnId)
  gate.resolve()
  await first.result

  const waiting = turns.waits()
  const last = turns.send('Add fog')
  await waiting
  await turns.stop(last.turnId)
  await last.result
  await turns.agents.turnsClosed('game')

  const shown = (await turns.shown()).map((item) => ('text' in item ? item.text : item.type))
  expect(shown).toEqual(['Build a level', 'Make it snow', 'It snows.', 'Add fog', ''])
  expect((await turns.shown()).at(-1)).toMatchObject({ status: 'cancelled' })
  const live = new Map(
    turns.published.flatMap(({ data }) => ('item' in data ? [[data.item.id, data.item] as const] : [])),
  )
  expect(
    [...live.values()].filter((item) => item.turnId === first.turnId && item.type !== 'userMessage'),
  ).toEqual([
    expect.objectContaining({ status: 'completed', text: '' }),
    expect.objectContaining({ status: 'completed', type: 'retry' }),
  ])
})
