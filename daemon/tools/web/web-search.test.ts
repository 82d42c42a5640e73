import { readFile, stat, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { WebSearchSettingsUpdate } from '#shared/agent/api.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { closeServer, listen } from '../../core/http/loopback.ts'
import { KeyProtection } from '../../core/settings/key-protection.ts'
import { WebSearchSettingsStore } from './web-search-settings.ts'
import { WebSearchService } from './web-search.ts'

/** Conversations whose searches go to one service first. */
const EXA = 'b'
const PARALLEL = 'e'
const on = { enabled: true, provider: 'auto', fallback: true } as const
const usedUp = "You've hit Exa's free MCP rate limit. To continue, create your own Exa API key."

interface Answer {
  status?: number
  body?: unknown
  /** Doesn't answer before the time is over. */
  hang?: boolean
}

async function openStore(folder?: string) {
  const dataDirectory = folder ?? (await temporaryFolder())
  return new WebSearchSettingsStore(dataDirectory, new KeyProtection(dataDirectory))
}

/** Search services that answer as scripted, by the tool that is called; with them the requests that came. */
async function search(settings: Partial<WebSearchSettingsUpdate>, answers: Record<string, Answer>) {
  const store = await openStore()
  const calls: { tool: string; arguments: unknown; path?: string; key?: string }[] = []
  const timeout = new AbortController()
  const timeouts = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(timeout.signal)
  onTestFinished(() => timeouts.mockRestore())
  const server = createServer((request, response) => {
    void text(request).then((body) => {
      const { method, params } = JSON.parse(body)
      const tool = method === 'tools/list' ? method : params.name
      if (tool !== 'tools/list')
        calls.push({
          tool,
          arguments: params.arguments,
          path: request.url,
          key: request.headers.authorization,
        })
      const { status = 200, body: answer, hang } = answers[tool]!
      if (hang) return timeout.abort()
      response.writeHead(status).end(typeof answer === 'string' ? answer : JSON.stringify(answer))
    })
  })
  const url = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  await store.update({
    ...on,
    ...settings,
    ...(settings.custom && { custom: { ...settings.custom, endpoint: url } }),
  })
  const endpoints = { exa: `${url}/exa`, parallel: `${url}/parallel` }
  const service = new WebSearchService(store, { endpoints })
  return {
    calls,
    ask: (conversation = EXA, input = {}) => service.search(conversation, { query: 'moon', ...input }),
  }
}

const found = (...texts: string[]) => ({
  body: { result: { content: texts.map((item) => ({ type: 'text', text: item })) } },
})

test('a conversation stays with its service, and tells it what it needs', async () => {
  const { calls, ask } = await search(
    { exaApiKey: ' key ', parallelApiKey: 'secret' },
    { web_search_exa: found('One', 'Two'), web_search: found('Three') },
  )
  expect(await ask()).toEqual({ content: 'One\n\nTwo', provider: 'exa', providerName: 'Exa' })
  expect(await ask(PARALLEL)).toMatchObject({ content: 'Three', providerName: 'Parallel' })
  expect(calls).toEqual([
    {
      tool: 'web_search_exa',
      path: '/exa?exaApiKey=key',
      arguments: { query: 'moon', type: 'auto', numResults: 8, livecrawl: 'fallback' },
    },
    {
      tool: 'web_search',
      path: '/parallel',
      key: 'Bearer secret',
      arguments: {
        objective: 'moon',
        search_queries: ['moon'],
        session_id: expect.stringMatching(/^[\da-f]{32}$/),
      },
    },
  ])
})

test.each<{ settings?: Partial<WebSearchSettingsUpdate>; first: Answer; problem?: string }>([
  { first: { status: 503 } },
  { first: { status: 401 } },
  { first: { hang: true } },
  { first: { body: { result: { isError: true, content: [{ type: 'text', text: usedUp }] } } } },
  { first: { body: { result: { content: [{ type: 'text', text: usedUp }] } } } },
  { first: { status: 401 }, settings: { exaApiKey: 'k' }, problem: 'Exa search returned HTTP 401' },
  { first: { status: 400 }, problem: 'Exa search returned HTTP 400' },
  { first: { body: { error: { message: 'Too long' } } }, problem: 'Too long' },
  {
    first: { body: { error: { message: 'Wrong key: secret-key' } } },
    settings: { exaApiKey: 'secret-key' },
    problem: 'Wrong key: [redacted]',
  },
  { first: { body: { result: { content: [] } } }, problem: 'Exa search returned no content' },
  { first: { body: { result: { isError: true } } }, problem: 'MCP search failed' },
  { first: { hang: true }, settings: { fallback: false }, problem: 'Exa search timed out' },
  { first: { status: 503 }, settings: { provider: 'exa' }, problem: 'Exa search returned HTTP 503' },
])('after $first with $settings: $problem', async ({ settings = {}, first, problem }) => {
  const { ask } = await search(settings, { web_search_exa: first, web_search: found('Other') })
  if (problem) await expect(ask()).rejects.toThrow(problem)
  else expect(await ask()).toMatchObject({ content: 'Other', provider: 'parallel', fallbackFrom: 'exa' })
})

test('an event stream is read, however it is cut into lines', async () => {
  const stream =
    '\uFEFF: hello\r\n\r\nevent: message\r\ndata: {"result": {"content": [\r\ndata:{"type":"text","text":"Yes"}]}}\r\n\r\n'
  const { ask } = await search({}, { web_search_exa: { body: stream } })
  expect((await ask()).content).toBe('Yes')
})

const custom = { name: 'Mine', endpoint: '-', toolName: 'find' }
test.each([
  { properties: { max_results: { type: 'integer', minimum: 10 } }, sent: { max_results: 10 } },
  {
    properties: { numResults: { type: 'number', maximum: 5.5 }, max_results: { type: 'number' } },
    sent: { numResults: 5 },
  },
  {
    properties: {},
    required: ['query', 'language'],
    problem: 'Custom MCP search tool requires unsupported parameters: language',
  },
  {
    properties: { query: { type: 'array' } },
    problem: 'Custom MCP search tool must declare a string query parameter',
  },
])('a custom tool with $properties gets $sent', async ({ properties, required, sent, problem }) => {
  const inputSchema = { properties: { query: { type: 'string' }, ...properties }, required }
  const { calls, ask } = await search(
    { provider: 'custom', custom },
    { 'tools/list': { body: { result: { tools: [{ name: 'find', inputSchema }] } } }, find: found('Mine') },
  )
  if (problem) return expect(ask()).rejects.toThrow(problem)
  expect(await ask()).toMatchObject({ provider: 'custom', providerName: 'Mine' })
  expect(calls[0]!.arguments).toEqual({ query: 'moon', ...sent })
})

test('keys are kept, replaced and removed, and never shown', async () => {
  const folder = await temporaryFolder()
  const store = await openStore(folder)
  const endpoint = ' HTTPS://Example.COM/mcp '
  await store.update({ ...on, exaApiKey: ' secret ', custom: { ...custom, endpoint, apiKey: 'k' } })
  expect(await store.update(on)).toEqual({
    ...on,
    exaApiKeyConfigured: true,
    parallelApiKeyConfigured: false,
    custom: { ...custom, endpoint: 'https://example.com/mcp', apiKeyConfigured: true },
  })
  const file = join(folder, 'web-search-settings.json')
  expect(JSON.parse(await readFile(file, 'utf8'))).toMatchObject({
    exaApiKey: expect.stringMatching(/^protected:/),
    custom: { apiKey: expect.stringMatching(/^protected:/) },
  })
  expect(await store.runtime()).toMatchObject({ exaApiKey: 'secret', custom: { apiKey: 'k' } })
  if (process.platform !== 'win32') expect((await stat(file)).mode & 0o777).toBe(0o600)
  expect(await store.update({ ...on, exaApiKey: '  ' })).toMatchObject({ exaApiKeyConfigured: false })

  for (const address of ['http://me@example.com', 'ftp://example.com', 'http://example.com/#a', 'x'])
    await expect(store.update({ ...on, custom: { ...custom, endpoint: address } })).rejects.toThrow(
      'Custom MCP endpoint is not valid',
    )
  const fresh = await openStore()
  await expect(fresh.update({ ...on, provider: 'custom' })).rejects.toThrow(
    'Custom provider configuration is required',
  )
})

test('a key that an older version stored in the clear is protected at the next search', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'web-search-settings.json')
  await writeFile(file, JSON.stringify({ version: 1, ...on, parallelApiKey: 'plain-key' }))
  const store = await openStore(folder)
  await store.load()
  expect(await store.runtime()).toMatchObject({ parallelApiKey: 'plain-key' })
  expect(await readFile(file, 'utf8')).not.toContain('plain-key')
})

test('settings of another version stay as they are, and nothing is searched', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'web-search-settings.json')
  await writeFile(file, '{"version":2}')
  const store = await openStore(folder)
  await store.load()
  expect(store.get()).toMatchObject({ enabled: false, problem: expect.stringContaining('cannot be read') })
  await expect(store.update(on)).rejects.toThrow('Web search settings cannot be read.')
  await expect(new WebSearchService(store).search(EXA, { query: 'moon' })).rejects.toThrow(
    'Web search is disabled in Settings',
  )
  expect(await readFile(file, 'utf8')).toBe('{"version":2}')
})
