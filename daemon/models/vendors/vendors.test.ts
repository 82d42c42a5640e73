/*
 * Runs the vendor routes on an in-process server with key stores in a temporary folder, and checks
 * the vendor switch and the provider list built on the same connections. setUp wires these
 * together and returns the handles that a test needs, with the refusals of retired vendors passed
 * in as plain text by id. Each call of it has its own folder, server and set of disabled ids, so
 * nothing carries over between tests.
 */
import { expect, test } from 'vitest'
import { noOutsideAgents } from '../../../tests/outside-agents/no-agents.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createHttpServer } from '../../core/http/http-server.ts'
import { KeyProtection } from '../../core/settings/key-protection.ts'
import { PluginModelProviders } from '../plugin-model-providers.ts'
import { providerSummaries } from '../provider-list.ts'
import { createVendorKeyStores } from './keys/index.ts'
import { providerSwitch, vendorConnections } from './vendor-connections.ts'
import { vendorRoutes } from './vendor-routes.ts'

const ROOT = '/settings/models/providers'

const keyNeeds = (dataDirectory: string) => ({
  dataDirectory,
  keyProtection: new KeyProtection(dataDirectory),
})

/** `retired` has the refusals of the vendors that have moved to their plugins. */
async function setUp(retired: Record<string, string> = {}) {
  const server = createHttpServer()
  const vendorKeys = createVendorKeyStores(keyNeeds(await temporaryFolder()))
  const vendors = vendorConnections(vendorKeys, (id) => retired[id])
  // Returned to the test and read at the moment of the question, so an id added after setUp still
  // turns its vendor off.
  const disabled = new Set<string>()
  const isEnabled = providerSwitch({
    settings: { isEnabled: (id) => !disabled.has(id) },
    vendors,
    isWaiting: () => false,
  })
  // The catalog refresh is a stub, so these tests don't notice whether a key change invalidates
  // the catalog.
  vendorRoutes(server, { vendors, vendorKeys, catalogRefresh: { invalidate: () => {} } })
  const call = async (method: 'GET' | 'PUT' | 'DELETE', path: string, payload?: object) => {
    const reply = await server.inject({ method, url: `${ROOT}/${path}`, payload })
    // A 204 has an empty body, which json() can't parse, so the empty string is returned as it is.
    return [reply.statusCode, reply.body && reply.json()]
  }
  return { call, isEnabled, disabled, vendors }
}

test("a vendor's key is kept, refused and shown only as being there", async () => {
  const { call } = await setUp()
  expect(await call('GET', 'meshy')).toEqual([200, { configured: false }])
  // The space inside the key is what gets it rejected, and the store's own message reaches the
  // reply.
  expect(await call('PUT', 'meshy', { apiKey: 'b d' })).toEqual([400, { error: 'Meshy API key is invalid' }])
  // One path for each way of storing: a 3D vendor, a vendor with its own credential route, and a
  // region.
  for (const path of ['meshy', 'elevenlabs', 'volcengine-ark/seedance-key'])
    expect(await call('PUT', path, { apiKey: 'good' })).toEqual([200, { configured: true }])
  expect(await call('DELETE', 'volcengine-ark/seedance-key')).toEqual([204, ''])
  expect(await call('DELETE', 'elevenlabs/credential')).toEqual([204, ''])
  expect(await call('GET', 'elevenlabs')).toEqual([200, { configured: false }])
  // The vendor meshy exists but isn't of the kind minimax, so the lookup by kind and id fails.
  expect(await call('DELETE', 'meshy/minimax-key')).toEqual([404, { error: 'MiniMax provider not found' }])
  expect(await call('PUT', 'volcengine-tts', { apiKey: 'good', defaultVoiceId: 'v' })).toEqual([
    200,
    { configured: true, distinctKeys: false, defaultVoiceId: 'v' },
  ])
})

test('a vendor that moved to its plugin is refused with the way on', async () => {
  const { call, isEnabled } = await setUp({
    'volcengine-tts': 'Use the plugin.',
    'volcengine-ark': 'Use Seedance.',
  })
  // This refusal comes from the hook, while the next one comes from the region lookup inside the
  // route, as the hook lets regions pass.
  expect(await call('GET', 'volcengine-tts')).toEqual([409, { error: 'Use the plugin.' }])
  expect(await call('PUT', 'volcengine-ark/seedance-key', { apiKey: 'k' })).toEqual([
    409,
    { error: 'Use Seedance.' },
  ])
  // The disabled set is empty here and nothing is waiting, so neither of them explains the answer.
  expect(isEnabled('volcengine-seed-audio')).toBe(false)
})

test('Hyper3D is one switch', async () => {
  const { isEnabled, disabled } = await setUp()
  // Turning off one id has to turn off the other too.
  disabled.add('cloud-hyper3d')
  expect(isEnabled('hyper3d')).toBe(false)
  // Once hyper3d is retired the two ids part: turning it off no longer reaches cloud-hyper3d.
  const retired = await setUp({ hyper3d: 'Use the plugin.' })
  retired.disabled.add('hyper3d')
  expect(retired.isEnabled('cloud-hyper3d')).toBe(true)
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
    isWaiting: () => false,
    plugins: new PluginModelProviders({ installed: async () => [] }),
    vendors: (await setUp({ tripo: 'Use the plugin.' })).vendors.slice(0, 2),
    openAIImages: { get: () => ({ mode: 'connection', configured: false }) },
    codexImages: noOutsideAgents(await temporaryFolder()).codexImages,
    cloudModels: { refresh: async () => {}, providersSnapshot: () => [] },
  })
  // toMatchObject ignores extra fields of a row but still compares the array's length. The two
  // vendors passed in therefore give a single row, meshy, and the retired one gives none. The
  // openai row joins two sources: its language side is configured by the sign-in, its image side
  // isn't.
  expect(list).toMatchObject([
    { id: 'codex-cli', configured: false, authStatus: 'unknown' },
    {
      id: 'meshy',
      enabled: false,
      status: 'not_configured',
      methods: [{ type: 'api_key', label: 'Meshy API key' }],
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
