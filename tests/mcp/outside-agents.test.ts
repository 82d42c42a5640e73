import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { expect, onTestFinished, test } from 'vitest'
import type { Endpoint } from '../../desktop/launcher/external-mcp-files.ts'
import { startMediaProviders } from '../support/media/media-providers.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const read = async <Content>(service: TestService, name: string) =>
  JSON.parse(await readFile(join(service.dataDirectory, 'external-mcp', name), 'utf8')) as Content

async function turnOn(service: TestService) {
  await service.call('PUT /settings/external-agents', { body: { enabled: true } })
  return read<Endpoint>(service, 'endpoint.json')
}

/** The protocol's own client. Every call gives the answer's text, with "Failed: " before a failure's. */
async function connect({ url, token }: Endpoint, roots: string[], name = 'claude-code') {
  const client = new Client({ name, version: '1' })
  const headers = { authorization: `Bearer ${token}`, 'x-brivalto-roots': JSON.stringify(roots) }
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  onTestFinished(() => client.close())
  const call = async (tool: string, args: Record<string, unknown> = {}) => {
    const { content, isError } = await client.callTool({ name: tool, arguments: args })
    const [{ text }] = content as [{ text: string }]
    return isError ? `Failed: ${text}` : text
  }
  return { client, call }
}

test('a client is bound by its folders, makes a picture, and gets a job for what takes longer', async () => {
  const [providers, service] = await Promise.all([startMediaProviders(), startTestService()])
  const { id: provider } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    providers.customProvider,
  )
  const [fox, owl] = await Promise.all(
    ['Fox', 'Owl'].map((name) => service.call('POST /projects', { body: { name } })),
  )
  const endpoint = await turnOn(service)
  const { client, call } = await connect(endpoint, ['/nowhere', join(fox!.workspacePath, '.')])
  const { tools } = await client.listTools()
  const saved = await read<{ tools: object[]; instructions: string }>(service, 'tools.json')
  expect(saved).toMatchObject({ version: 1, contractVersion: 1, tools })
  expect(saved.instructions).toBe(client.getInstructions())
  expect(JSON.parse(await call('get_project'))).toMatchObject({ id: fox!.id, name: 'Fox' })

  // The provider never answers this one.
  providers.answer('POST /v1beta/models/gemini-generate-content:generateContent', () => {})
  const imageModel = (id: string) => ({ imageModel: { provider, id } })
  const slow = call('generate_image', { prompt: 'slow', ...imageModel('gemini-generate-content') })
  expect(await call('generate_image', { prompt: 'A fox', ...imageModel('openai-images') })).toContain(
    '.brivalto/media/',
  )
  expect(await readdir(join(fox!.workspacePath, '.brivalto/media'), { recursive: true })).toContainEqual(
    expect.stringMatching(/A-fox\.png$/),
  )

  expect(await call('open_project', { project: 'constructor' })).toMatch(/^Failed: No Brivalto project has/)
  await call('open_project', { project: owl!.id })
  expect(JSON.parse(await call('get_project'))).toMatchObject({ id: owl!.id }) // the folders no longer count
  expect(await call('bash', { command: 'ls' })).toBe('Failed: Tool bash is not available')
  expect(await call('game_use', { operation: 'open' })).toBe(
    'Failed: Tool game_use is not available for project Owl (web-game). It needs the Brivalto desktop app and a project with a game preview.',
  )
  expect(await call('acme__kit__look')).toMatch(
    /^Failed: Tool acme__kit__look is not available for project Owl\. Its plugin/,
  )
  expect(await call('get_job', { jobId: 'toString' })).toMatch(/^Failed: Generation job not found/)

  const [, jobId] = /still running as job (\S+)\. Call wait_job/.exec(await slow)!
  expect(await call('wait_job', { jobId, timeoutSeconds: 0 })).toContain('is still running')
  expect(await call('cancel_job', { jobId })).toBe(`Failed: Job ${jobId} was cancelled`)
  expect((await service.call('GET /settings/external-agents')).recent).toMatchObject([
    { name: 'claude-code', active: true, calls: 12 },
  ])
})

test('closing the service answers a generation that still runs', async () => {
  const [providers, service] = await Promise.all([startMediaProviders(), startTestService()])
  const { id: provider } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    providers.customProvider,
  )
  const { workspacePath } = await service.call('POST /projects', { body: { name: 'Fox' } })
  const { call } = await connect(await turnOn(service), [workspacePath])
  const asked = Promise.withResolvers<void>()
  providers.answer('POST /v1beta/models/gemini-generate-content:generateContent', () => asked.resolve())
  const imageModel = { provider, id: 'gemini-generate-content' }
  const generation = call('generate_image', { prompt: 'slow', imageModel })
  await asked.promise
  await service.stop()
  expect(await generation).toMatch(/^Failed: Brivalto closed before the generation was finished/)
})

test('without the token in force nothing is answered, and turning off ends every session', async () => {
  const service = await startTestService()
  const endpoint = await turnOn(service)
  const post = async (body: unknown, headers: Record<string, string> = {}) => {
    const response = await fetch(endpoint.url, {
      method: 'POST',
      headers: { authorization: `Bearer ${endpoint.token}`, 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })
    const text = await response.text()
    const session = response.headers.get('mcp-session-id')
    return { status: response.status, answer: text && JSON.parse(text), session }
  }
  const message = (method: string, id?: number) => ({ jsonrpc: '2.0', id, method })

  const first = await post([message('initialize', 1), message('ping', 2)])
  expect(first).toMatchObject({ status: 200, answer: [{ id: 1 }, { id: 2, result: {} }] })
  const inSession = { 'mcp-session-id': first.session! }
  const nothing = { ...first, status: 202, answer: '' }
  expect(await post(message('notifications/initialized'), inSession)).toEqual(nothing)
  expect(await post([null, 5], inSession)).toEqual(nothing)
  expect(await post(message('nope', 3), inSession)).toMatchObject({ answer: { error: { code: -32601 } } })
  expect(await post(message('ping', 1))).toMatchObject({ status: 400 })
  expect(await post(message('ping', 1), { 'mcp-session-id': 'constructor' })).toMatchObject({ status: 404 })
  const asInterface = { ...inSession, authorization: `Bearer ${service.token}` }
  expect(await post(message('ping', 1), asInterface)).toMatchObject({ status: 401 })
  expect((await fetch(endpoint.url)).headers.get('allow')).toBe('POST, DELETE')

  await service.call('PUT /settings/external-agents', { body: { enabled: false } })
  expect(await post(message('ping', 1), inSession)).toMatchObject({ status: 401 })
  expect(await readdir(join(service.dataDirectory, 'external-mcp'))).toEqual(['settings.json', 'tools.json'])
  expect((await turnOn(service)).token).not.toBe(endpoint.token)
})
