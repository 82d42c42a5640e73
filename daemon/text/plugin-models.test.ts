import { expect, test } from 'vitest'
import { readPluginModelRequest, type PluginModelRequest } from '#shared/plugins/plugin-models.ts'
import { startTextModels } from '../../tests/support/agent/text-models.ts'
import type { ScriptedStep } from '../../tests/support/scripted-model-server.ts'
import { PluginModels } from './plugin-models.ts'

async function startPluginModels(steps: ScriptedStep[] = []) {
  const log: string[] = []
  let time = 0
  const { textModels: models, server } = await startTextModels({ steps })
  const plugins = new PluginModels({
    models,
    log: (plugin, text) => log.push(`${plugin}: ${text}`),
    now: () => time,
  })
  return {
    log,
    server,
    plugins,
    pass: (milliseconds: number) => (time += milliseconds),
    ask: (request: Partial<PluginModelRequest> = {}, cancel?: AbortSignal) =>
      plugins.complete('a/b', undefined, { messages: [{ role: 'user', text: 'Hi' }], ...request }, cancel),
  }
}

test('an answer counts the tokens in the plugin log', async () => {
  const { ask, log, plugins, server } = await startPluginModels([
    { text: '```json\n{"hp":3}\n```', usage: { input: 9, output: 4 } },
  ])
  expect(await plugins.list()).toMatchObject([
    { id: 'scripted', images: true, default: true },
    { id: 'blind', images: false },
  ])
  expect(await ask({ json: true, system: 'Be brief' })).toEqual({
    text: '```json\n{"hp":3}\n```',
    json: { hp: 3 },
    model: { provider: 'test', id: 'scripted' },
    usage: { input: 9, output: 4 },
    stopReason: 'stop',
  })
  expect(JSON.stringify(server.requests[0]?.body)).toContain('Be brief\\n\\nAnswer with JSON only')
  expect(log).toEqual(['a/b: Asked test/scripted: 9 tokens in, 4 out'])
})

test.each([
  { what: 'an unknown model', request: { model: { provider: 'test', id: 'none' } }, statusCode: 409 },
  {
    what: 'an image for a model without sight',
    request: {
      model: { provider: 'test', id: 'blind' },
      messages: [{ role: 'user' as const, text: '', images: [{ data: 'AAAA', type: 'image/png' }] }],
    },
    statusCode: 400,
  },
  {
    what: 'no JSON',
    reply: { text: 'Sure!' },
    request: { json: true as const },
    statusCode: 502,
    message: "The model's answer isn't JSON",
  },
  {
    what: 'cut JSON',
    reply: { text: '{"hp":', finish: 'length' as const },
    request: { json: true as const },
    statusCode: 502,
    message: 'The answer stopped at maxTokens before its JSON was complete',
  },
  {
    what: 'a failing provider',
    reply: { status: 400, error: 'No such model' },
    request: {},
    statusCode: 502,
  },
])('$what is refused with $statusCode', async ({ reply, request, ...error }) => {
  const { ask } = await startPluginModels(reply ? [reply] : [])
  const { what: _, ...expected } = error
  await expect(ask(request)).rejects.toMatchObject(expected)
})

test('a plugin asks three things at once and thirty a minute', async () => {
  const gate = Promise.withResolvers<void>()
  const { ask, server, pass } = await startPluginModels([
    ...Array.from({ length: 3 }, () => ({ text: 'Hm', until: gate.promise })),
    ...Array.from({ length: 28 }, () => ({ text: 'Hm' })),
  ])
  const first = [ask(), ask(), ask()]
  await server.request(2)
  await expect(ask()).rejects.toMatchObject({
    statusCode: 429,
    message: expect.stringContaining('at most 3 things'),
  })
  gate.resolve()
  await Promise.all(first)
  for (let count = 3; count < 30; count++) await ask()
  await expect(ask()).rejects.toMatchObject({
    statusCode: 429,
    message: expect.stringContaining('30 times a minute'),
  })
  pass(60_000)
  expect(await ask()).toMatchObject({ text: 'Hm' })
})

test('a page that leaves ends its request', async () => {
  const { ask, server, log } = await startPluginModels([{ until: new Promise(() => {}) }])
  const cancel = new AbortController()
  const answer = ask({}, cancel.signal)
  await server.request(0)
  cancel.abort()
  await expect(answer).rejects.toMatchObject({ statusCode: 409, message: 'Cancelled' })
  expect(log).toEqual(['a/b: Asked test/scripted: failed'])
})

const hi = { role: 'user', text: 'Hi' }
const picture = { data: 'AAAA', type: 'image/png' }

test.each([
  { request: [], error: 'A model request is an object' },
  {
    request: { system: 'x'.repeat(20_001), messages: [hi] },
    error: 'system is text of at most 20,000 characters',
  },
  { request: { messages: [] }, error: 'messages is a list of 1 to 40 messages' },
  {
    request: { messages: [hi, { role: 'system', text: '' }] },
    error: 'messages[1].role is user or assistant',
  },
  { request: { messages: [{ role: 'user', text: ' ' }] }, error: 'messages[0] has no text or images' },
  {
    request: { messages: [{ role: 'assistant', text: 'Hi', images: [] }] },
    error: "messages[0] is the assistant's, which has no images",
  },
  {
    request: { messages: [{ ...hi, images: [{ ...picture, data: 'AA\nAA' }] }] },
    error: "an image's data is base64 of at most 7,000,000 characters",
  },
  {
    request: { messages: [{ ...hi, text: 'x'.repeat(200_001) }] },
    error: "a request's text is at most 200,000 characters",
  },
  {
    request: { messages: [{ ...hi, images: Array.from({ length: 9 }, () => picture) }] },
    error: 'a request has at most 8 images',
  },
  { request: { messages: [{ role: 'assistant', text: 'Hi' }] }, error: "the last message is the user's" },
  { request: { messages: [hi], maxTokens: 1.5 }, error: 'maxTokens is a whole number from 1 to 8,192' },
  {
    request: { messages: [hi], model: { provider: 'a b', id: 'c' } },
    error: 'model is { provider, id }, one of models.list',
  },
])('a plugin reads "$error"', ({ request, error }) => {
  expect(readPluginModelRequest(request)).toEqual({ ok: false, error })
})

test('a checked request keeps only what it knows', () => {
  expect(
    readPluginModelRequest({ system: '', messages: [{ ...hi, extra: 1 }], json: false, extra: 1 }),
  ).toEqual({
    ok: true,
    request: { messages: [hi] },
  })
})
