import { expect, test, vi } from 'vitest'
import { createHttpServer } from '../../core/http/http-server.ts'
import { providerSummaries } from '../provider-list.ts'
import { providerSwitch, type VendorConnection } from './vendor-connections.ts'
import { vendorRoutes } from './vendor-routes.ts'

const ROOT = '/settings/models/providers'

function vendor(id: string, kind: VendorConnection['kind'], retired?: string): VendorConnection {
  let key: string | undefined
  const get = () => ({ configured: key !== undefined })
  const update = async (apiKey: string) => {
    if (apiKey === 'bad') throw new Error('API key is invalid')
    key = apiKey
    return get()
  }
  const clear = async () => void (key = undefined)
  return { id, name: id.toUpperCase(), kind, capabilities: ['3d'], keys: { get, update, clear }, retired }
}

function setUp(vendors: VendorConnection[]) {
  const server = createHttpServer()
  const disabled = new Set<string>()
  const isEnabled = providerSwitch({ settings: { isEnabled: (id) => !disabled.has(id) }, vendors })
  const generate = vi.fn(async (_request: Record<string, unknown>) => ({
    bytes: new Uint8Array([1, 2]),
    mediaType: 'audio/mpeg',
    metadata: { providerRequestId: 'r1' },
  }))
  vendorRoutes(server, {
    vendors,
    isEnabled,
    catalogRefresh: { invalidate: () => {} },
    doubaoSpeech: { generate },
  })
  const call = async (method: 'GET' | 'PUT' | 'POST' | 'DELETE', path: string, payload?: object) => {
    const reply = await server.inject({ method, url: `${ROOT}/${path}`, payload })
    return [
      reply.statusCode,
      reply.body && reply.headers['content-type']?.toString().includes('json') ? reply.json() : reply.body,
    ]
  }
  return { call, isEnabled, disabled, generate }
}

test("a vendor's key is kept, refused and shown only as being there", async () => {
  const { call } = setUp([vendor('meshy', '3d'), vendor('volcengine-ark', 'seedance')])
  expect(await call('GET', 'meshy')).toEqual([200, { configured: false }])
  expect(await call('PUT', 'meshy', { apiKey: 'bad' })).toEqual([400, { error: 'API key is invalid' }])
  expect(await call('PUT', 'meshy', { apiKey: 'good' })).toEqual([200, { configured: true }])
  expect(await call('PUT', 'volcengine-ark/seedance-key', { apiKey: 'good' })).toEqual([
    200,
    { configured: true },
  ])
  expect(await call('DELETE', 'volcengine-ark/seedance-key')).toEqual([204, ''])
  expect(await call('DELETE', 'meshy/minimax-key')).toEqual([404, { error: 'MiniMax provider not found' }])
})

test('a vendor that moved to its plugin is refused with the way on', async () => {
  const { call, isEnabled } = setUp([
    vendor('volcengine-tts', 'doubao', 'Use the plugin.'),
    vendor('volcengine-ark', 'seedance', 'Use Seedance.'),
  ])
  expect(await call('POST', 'volcengine-tts/preview', { text: 'Hi' })).toEqual([
    409,
    { error: 'Use the plugin.' },
  ])
  expect(await call('PUT', 'volcengine-ark/seedance-key', { apiKey: 'k' })).toEqual([
    409,
    { error: 'Use Seedance.' },
  ])
  expect(isEnabled('volcengine-seed-audio')).toBe(false)
})

test('Hyper3D is one switch', () => {
  const { isEnabled, disabled } = setUp([vendor('hyper3d', '3d')])
  disabled.add('cloud-hyper3d')
  expect(isEnabled('hyper3d')).toBe(false)
  const retired = setUp([vendor('hyper3d', '3d', 'Use the plugin.')])
  retired.disabled.add('hyper3d')
  expect(retired.isEnabled('cloud-hyper3d')).toBe(true)
})

test('a paid sample is as short as its model allows', async () => {
  const { call, disabled, generate } = setUp([vendor('volcengine-tts', 'doubao')])
  expect(
    (
      await call('POST', 'volcengine-tts/preview', { text: 'Boom', model: 'seed-audio-1.0', voiceId: 'v' })
    )[0],
  ).toBe(200)
  expect(generate).toHaveBeenCalledWith({
    model: { provider: 'volcengine-tts', id: 'seed-audio-1.0' },
    prompt: 'Boom',
    durationSeconds: 2,
    output: { format: 'mp3', sampleRate: 48_000 },
  })
  disabled.add('volcengine-tts')
  expect(await call('POST', 'volcengine-tts/preview', { text: 'Hi' })).toEqual([
    409,
    { error: 'Doubao Speech is disabled' },
  ])
})

test('the provider list puts all sources together', async () => {
  const openai = {
    id: 'openai',
    name: 'OpenAI',
    configured: true,
    credentialType: 'oauth' as const,
    methods: [],
  }
  const list = await providerSummaries({
    modelAuth: { providers: async () => [openai] },
    settings: { customProviderCatalog: async () => [] },
    isEnabled: (id) => id !== 'meshy',
    vendors: [vendor('meshy', '3d'), vendor('tripo', '3d', 'Use the plugin.')],
    openAIImages: { get: () => ({ mode: 'connection', configured: false }) },
    cloudModels: { refresh: async () => {}, providersSnapshot: () => [] },
  })
  expect(list).toMatchObject([
    {
      id: 'meshy',
      enabled: false,
      status: 'not_configured',
      methods: [{ type: 'api_key', label: 'MESHY API key' }],
    },
    {
      id: 'openai',
      configured: true,
      languageConfigured: true,
      imageConfigured: false,
      capabilities: ['language', 'image'],
    },
  ])
})
