/*
 * Runs `discoverProviderModels` against a real HTTP server on the loopback address and checks the
 * models, warnings and errors that come back. The one server is shared: it records a request in
 * `requests` and then hands it to `answer`, so a test sets `answer` first, runs the discovery, and
 * reads afterwards what was sent. Only `requests` is emptied between tests, while `answer` stays
 * as the last test left it, so a test that expects requests has to set its own. The known models
 * and OpenRouter's media lists are passed in as plain values, without the server.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { customModelCatalog } from '../custom-providers/custom-model-capabilities.ts'
import { discoverProviderModels } from './index.ts'

let server: Server
let baseUrl: string
let answer: (request: IncomingMessage, response: ServerResponse) => void
let requests: IncomingMessage[]

beforeAll(async () => {
  server = createServer((request, response) => {
    requests.push(request)
    answer(request, response)
  })
  // Port 0 lets the system pick a free port, which can be read only once the server listens; that
  // is why `baseUrl` is built afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // The `/v1` at the end matters: an address with a version is asked once, without the second
  // attempt that a bare address gets.
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
})
afterAll(() => {
  // `close` only stops new connections, so one that is still in use would keep the server open
  // unless it is cut first.
  server.closeAllConnections()
  server.close()
})
// Starts from an empty record, so that `requests[0]` is the first request of the current test and
// `requests.length` counts its pages.
beforeEach(() => void (requests = []))

/**
 * Returns a handler, which can be set as `answer` directly or called with `(request, response)`
 * inside another handler.
 */
const json = (body: unknown) => (_: IncomingMessage, response: ServerResponse) =>
  void response.setHeader('content-type', 'application/json').end(JSON.stringify(body))

/**
 * `more` is spread last, so a test can override any of these fields, the key and address included.
 */
const connect = (more: object = {}) => ({
  baseUrl,
  api: 'openai-completions',
  authentication: 'api_key',
  apiKey: 'secret',
  ...more,
})
/**
 * Puts the same entry under `data` and under `models`, so it is found whichever key the interface
 * reads. Gives undefined if the entry was dropped.
 */
async function detect(entry: object, more: object = {}) {
  answer = json({ data: [{ id: 'm', ...entry }], models: [{ name: 'models/m', ...entry }] })
  return (await discoverProviderModels(connect(more))).models[0]
}

describe('each interface lists in its own way', () => {
  test('chat completions and responses: one page', async () => {
    // The id `a` comes twice: the later entry replaces the earlier one but keeps its place, so
    // `Again` still stands before `b`. An id with a space and a bare number give no model and
    // don't fail the list.
    answer = json({
      data: [{ id: 'a', name: 'First' }, { id: 'b' }, { id: 'a', name: 'Again' }, { id: 'x y' }, 1],
    })
    const { models } = await discoverProviderModels(connect({ api: 'openai-responses' }))
    expect(models.map(({ id, name }) => [id, name])).toEqual([
      ['a', 'Again'],
      ['b', 'b'],
    ])
    // Compared in full, to pin down what an entry with nothing but an id becomes: default sizes,
    // no usages, and no field marked as reported.
    expect(models[1]).toEqual({
      id: 'b',
      name: 'b',
      api: 'openai-responses',
      contextWindow: 128_000,
      maxTokens: 16_384,
      usages: {},
      reportedFields: [],
      reasoning: false,
      supportsImages: false,
    })
    expect(requests[0]?.headers.authorization).toBe('Bearer secret')
    expect(requests[0]?.url).toBe('/v1/models')
  })

  test('messages: pages by the last id, with abilities', async () => {
    const capabilities = {
      image_input: { supported: true },
      thinking: { supported: true, types: { adaptive: { supported: true }, disabled: { supported: true } } },
      effort: { supported: true, low: { supported: true }, high: { supported: false } },
    }
    // The first page ends with `last_id: 'a'` and `has_more: true`, so the next request carries
    // `after_id=a`. The second page names a last id too, but `has_more: false` ends the list.
    answer = (request, response) =>
      json(
        request.url?.includes('after_id=a')
          ? { data: [{ id: 'b' }], has_more: false, last_id: 'b' }
          : { data: [{ id: 'a', capabilities, max_input_tokens: 5000 }], has_more: true, last_id: 'a' },
      )(request, response)
    const { models } = await discoverProviderModels(connect({ api: 'anthropic-messages' }))
    expect(models.map(({ id }) => id)).toEqual(['a', 'b'])
    // Only the input limit of 5000 is reported, yet 5000 is expected as `maxTokens` too, since the
    // default of 16,384 would exceed the window. In the levels, `disabled` gives `off: 'none'`,
    // the refused `high` becomes null, and `minimal` is null because these flags don't name it.
    expect(models[0]).toMatchObject({
      contextWindow: 5000,
      maxTokens: 5000,
      usages: { language: true },
      reasoning: true,
      supportsImages: true,
      reasoningCapabilities: {
        source: 'provider',
        thinkingLevelMap: { off: 'none', minimal: null, low: 'low', high: null },
      },
      reportedAdaptiveThinking: true,
    })
    expect(requests[0]?.headers).toMatchObject({ 'x-api-key': 'secret', 'anthropic-version': '2023-06-01' })
  })

  test('Google: names, methods and image families', async () => {
    answer = json({
      models: [
        { name: 'models/gemini-x', displayName: 'Gemini X', supportedGenerationMethods: ['generateContent'] },
        { name: 'models/gemini-3.1-flash-image' },
      ],
    })
    // The ids lose their `models/` prefix. The second model reports no methods at all, so its
    // image usage has to follow from its name.
    const { models } = await discoverProviderModels(connect({ api: 'google-generative-ai' }))
    expect(models[0]).toMatchObject({ id: 'gemini-x', name: 'Gemini X', usages: { language: true } })
    expect(models[1]?.usages.image).toMatchObject({
      protocol: 'gemini-generate-content',
      maxReferenceImages: 14,
    })
    expect(requests[0]?.headers['x-goog-api-key']).toBe('secret')
  })
})

// An expected `undefined` means that the entry is dropped. With both context sizes given, the
// smaller 32,000 wins over 128,000 and also caps the 200,000 output tokens. A `contextWindow` that
// is no number leads to the default and is not replaced by the `context_length` of 64,000 beside
// it. Of the efforts, `ultra` fills the `max` level, and levels that aren't named become null.
test.each([
  [{ model_type: 'embedding' }, undefined],
  [{ tags: ['embedding', 'chat'] }, {}],
  [{ supported_endpoints: ['/responses'] }, undefined],
  [{ supported_endpoints: ['/images/generations'] }, {}],
  [
    { context_length: 128_000, top_provider: { context_length: 32_000 }, max_tokens: 200_000 },
    { contextWindow: 32_000, maxTokens: 32_000, reportedFields: ['contextWindow', 'maxTokens'] },
  ],
  [
    { contextWindow: 'huge', context_length: 64_000 },
    { contextWindow: 128_000, reportedFields: [] },
  ],
  [{ supported_parameters: ['reasoning'] }, { reasoning: true, reportedFields: ['reasoning'] }],
  [
    { reasoning: { supported_efforts: ['none', 'low', 'high', 'ultra'], mandatory: false } },
    {
      reasoningCapabilities: {
        thinkingLevelMap: {
          off: 'none',
          minimal: null,
          low: 'low',
          medium: null,
          high: 'high',
          xhigh: null,
          max: 'ultra',
        },
      },
    },
  ],
])('%j gives %j', async (entry, expected) => {
  const model = await detect(entry)
  // An expected `{}` matches whatever model comes back, so those rows check only that the entry is
  // kept.
  if (expected) expect(model).toMatchObject(expected)
  else expect(model).toBeUndefined()
})

test('the catalog completes what a list leaves out', async () => {
  const known = {
    provider: 'openai',
    id: 'gpt-x',
    api: 'openai-responses' as const,
    reasoning: true,
    input: ['text' as const, 'image' as const],
    contextWindow: 9000,
    maxTokens: 800,
  }
  // The listed id has a vendor prefix that the catalog's `gpt-x` lacks, and still finds it.
  // `reportedFields` stays empty because the sizes come from the catalog, not from the endpoint.
  answer = json({ data: [{ id: 'openai/gpt-x' }] })
  const { models } = await discoverProviderModels(connect(), { catalog: customModelCatalog([known]) })
  expect(models[0]).toMatchObject({
    contextWindow: 9000,
    maxTokens: 800,
    reasoning: true,
    supportsImages: true,
    usages: { language: true },
    reportedFields: [],
  })
})

test("a relay's model sees and takes what its vendor's does, through any interface", async () => {
  const vendors = {
    provider: 'anthropic',
    id: 'claude-x-4-6',
    api: 'anthropic-messages' as const,
    reasoning: true,
    input: ['text' as const, 'image' as const],
    contextWindow: 200_000,
    maxTokens: 64_000,
  }
  // Same model id as the vendor's entry, but with text input only and 8000 output tokens. It
  // stands first in the catalog below, so the vendor's values must win by more than their order.
  const relays = {
    ...vendors,
    provider: 'opencode',
    api: 'openai-completions' as const,
    input: ['text' as const],
    maxTokens: 8000,
  }
  // Spellings that must all lead to the same known model: bare, with one of two prefixes, with a
  // dotted version, and with a `-thinking` ending. The `-mini` id added below is another model and
  // must fall back to the defaults.
  const ids = [
    'claude-x-4-6',
    'anthropic/claude-x-4-6',
    'cc/claude-x-4-6',
    'claude-x-4.6',
    'claude-x-4-6-thinking',
  ]
  answer = json({ data: [...ids, 'claude-x-4-6-mini'].map((id) => ({ id })) })
  const catalog = customModelCatalog([relays, vendors])
  const { models } = await discoverProviderModels(connect(), { catalog })
  const original = { contextWindow: 200_000, maxTokens: 64_000, supportsImages: true }
  const unknown = { contextWindow: 128_000, maxTokens: 16_384, supportsImages: false }
  expect(models).toMatchObject([...ids.map(() => original), unknown])
})

test("a vendor's own address answers with its official versions, without a request", async () => {
  const result = await discoverProviderModels(connect({ baseUrl: 'https://api.meshy.ai', preset: 'meshy' }))
  expect(result).toMatchObject({ source: 'presets', models: { length: 7 } })
  expect(requests).toEqual([])
})

// Two answers that show that the interface isn't at this address: an HTML page and a 404.
test.each([
  [
    'the website',
    (response: ServerResponse) => void response.setHeader('content-type', 'text/html').end('<html>'),
  ],
  ['nothing', (response: ServerResponse) => void response.writeHead(404).end('404 page not found')],
])("where an address leads to %s, its '/v1' is tried", async (_, elsewhere) => {
  answer = (request, response) =>
    request.url === '/v1/models' ? json({ data: [{ id: 'a' }] })(request, response) : elsewhere(response)
  // Without its version, the address is first asked at `/models`, which gets the other answer, and
  // then at `/v1/models`. The result names the longer `baseUrl`, the one that worked.
  const address = baseUrl.replace('/v1', '')
  const result = await discoverProviderModels(connect({ baseUrl: address }))
  expect(result).toMatchObject({ baseUrl, models: [{ id: 'a' }] })

  // A 401 shows that the interface was found at `/v1`, so this error is reported and not the one
  // from the first attempt.
  answer = (request, response) =>
    request.url === '/v1/models' ? void response.writeHead(401).end() : elsewhere(response)
  await expect(discoverProviderModels(connect({ baseUrl: address }))).rejects.toThrow('HTTP 401')
})

test('OpenRouter lists images and videos apart', async () => {
  answer = json({ data: [{ id: 'chat' }] })
  const video = {
    id: 'film',
    name: 'Film',
    resolutions: ['720p'],
    aspectRatios: ['16:9'],
    durations: [5],
    maxImageReferences: 2,
    imageReferenceMode: 'frame' as const,
  }
  // One list fails and the other succeeds: the failure may only become a warning, and the film
  // must still be added after the chat model.
  const openRouter = { images: () => Promise.reject(new Error('down')), videos: async () => [video] }
  const result = await discoverProviderModels(connect({ preset: 'openrouter' }), { openRouter })
  expect(result.warnings).toEqual(['Could not fetch image models. Add their IDs manually.'])
  expect(result.models[1]).toMatchObject({
    id: 'film',
    usages: { video: { referenceModes: ['frame'], maxReferenceImages: 2 } },
  })
})

describe('hostile and failing endpoints', () => {
  test('a list ends at 2,000 models', async () => {
    answer = json({ data: Array.from({ length: 2500 }, (_, index) => ({ id: `m${index}` })) })
    expect(await discoverProviderModels(connect())).toMatchObject({
      truncated: true,
      models: { length: 2000 },
    })
  })

  test('pages end at 20', async () => {
    // The server records a request before it answers, so the count is 1 on the first page. Each
    // page thus has a new name and a new token, and only the page limit can end the list.
    answer = (request, response) =>
      json({ models: [{ name: `m${requests.length}` }], nextPageToken: `${requests.length}` })(
        request,
        response,
      )
    const result = await discoverProviderModels(connect({ api: 'google-generative-ai' }))
    expect(result).toMatchObject({ truncated: true, models: { length: 20 } })
  })

  // `toThrow` looks for a part of the message, so the expected texts may be shorter than the real
  // ones. A key of one space counts as none. The two `<html>` answers differ only in their content
  // type: without it the text fails as JSON, with it the answer is taken for a web page. The
  // repeated page fails on its second request, when the cursor `a` comes back.
  test.each<[string, object, typeof answer, string]>([
    ['no key', { apiKey: ' ' }, json({}), 'API key is required'],
    ['Vertex', { api: 'google-vertex' }, json({}), 'This protocol does not offer a compatible model list.'],
    [
      'a status',
      {},
      (_, response) => void response.writeHead(429).end('secret words'),
      'Fetching models failed (HTTP 429).',
    ],
    [
      'a page of text',
      {},
      (_, response) => void response.end('<html>'),
      'The endpoint did not return a model list.',
    ],
    [
      'a web page',
      {},
      (_, response) => void response.setHeader('content-type', 'text/html').end('<html>'),
      'A web page answered. Check the Base URL',
    ],
    ['another shape', {}, json({ data: {} }), 'The endpoint did not return a compatible model list.'],
    [
      'a repeated page',
      { api: 'anthropic-messages' },
      json({ data: [], has_more: true, last_id: 'a' }),
      'The endpoint returned an invalid model page.',
    ],
    [
      'a cut connection',
      {},
      (request) => void request.socket.destroy(),
      'Could not reach the model endpoint.',
    ],
    [
      'unknown levels',
      {},
      json({ data: [{ id: 'a', thinking_level_map: { turbo: '1' } }] }),
      'Invalid reasoning levels',
    ],
  ])('%s', async (_, more, reply, message) => {
    answer = reply
    await expect(discoverProviderModels(connect(more))).rejects.toThrow(message)
  })

  test('an endpoint that never answers is given up', async () => {
    answer = () => {}
    await expect(discoverProviderModels(connect(), { timeLimit: 20 })).rejects.toThrow(
      'Fetching models timed out. Retry or add a model manually.',
    )
  })

  test('a key never follows to another address', async () => {
    // The redirect points back to this same server, so a request that followed it would show up in
    // `requests`.
    answer = (_, response) => void response.writeHead(302, { location: `${baseUrl}/elsewhere` }).end()
    await expect(discoverProviderModels(connect())).rejects.toThrow('Could not reach the model endpoint.')
    expect(requests.map(({ url }) => url)).not.toContain('/v1/elsewhere')
  })
})
