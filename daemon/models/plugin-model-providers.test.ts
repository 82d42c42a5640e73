/*
 * Tests plugin providers against a real model runtime and a local model endpoint, with the
 * runtime's files in a new temporary folder for each test. The fake plugin reads `key`, and the
 * fake installation reads `plugins`, at each `sync`. A test therefore changes these variables and
 * syncs again to act out a new key or a removed plugin. The first test goes from registration to
 * an answered chat request, the second through registering, replacing and removing.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startModelEndpoint, type ModelEndpoint } from '../../tests/support/agent/model-endpoint.ts'
import {
  PluginModelProviders,
  type ProviderDeclaration,
  type ProviderPlugin,
} from './plugin-model-providers.ts'

/**
 * Made from the plugin id `acme/chat` and the provider id `fast`, with the slash turned into a
 * dot.
 */
const FAST = 'plugin.acme.chat.fast'

let folder: string
let endpoint: ModelEndpoint
let runtime: ModelRuntime
let key: string | undefined
let plugins: ProviderPlugin[]
let providers: PluginModelProviders

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'plugin-providers-'))
  // One name that can pass for a chat model and one of an embedding model, which discovery must
  // leave out.
  endpoint = await startModelEndpoint({ models: ['local', 'text-embedding-1'] })
  runtime = await ModelRuntime.create({
    authPath: join(folder, 'auth.json'),
    modelsPath: join(folder, 'models.json'),
  })
  // The function reads `plugins` when called, so it can be set up before a test assigns them.
  providers = new PluginModelProviders({ installed: async () => plugins })
  // Holds characters that a config value could treat as special, to show that the key reaches the
  // endpoint unchanged.
  key = '!key$1'
})
afterEach(async () => {
  await endpoint.close()
  await rm(folder, { recursive: true })
})

const plugin = (...declared: ProviderDeclaration[]): ProviderPlugin => ({
  id: 'acme/chat',
  version: '1.0.0',
  root: '/plugin',
  digest: 'abc',
  providers: declared,
  isGateway: true,
  displayName: () => 'Acme',
  localize: (text, locale) => (text === '%title%' ? `Fast ${locale}` : text),
  settingDescription: () => 'From your account page',
  secret: () => key,
})
/**
 * A function, because the endpoint's address is known only after `beforeEach` has run.
 */
const fast = (): ProviderDeclaration => ({
  id: 'fast',
  title: '%title%',
  api: 'openai-completions',
  baseUrl: `${endpoint.origin}/v1`,
  apiKey: 'acmeKey',
  models: [{ id: 'listed', title: 'Listed' }],
  discoverModels: true,
})

test("a plugin's provider joins the runtime with the person's key, lists its models and answers", async () => {
  plugins = [plugin(fast(), { id: 'pictures', title: 'Pictures', media: { image: {} } })]
  // Only the chat provider is reported: `pictures` has no interface or address, so it is listed
  // but not registered.
  expect(await providers.sync(runtime)).toEqual([FAST])
  // Nothing changed in between, so the signatures match and the runtime is left alone.
  expect(await providers.sync(runtime)).toEqual([])
  // `pictures` names no key setting and so counts as configured.
  expect(providers.list().map(({ id, configured }) => [id, configured])).toEqual([
    [FAST, true],
    ['plugin.acme.chat.pictures', true],
  ])
  expect(providers.capabilities('plugin.acme.chat.pictures')).toEqual(['image'])
  expect(providers.title(FAST, 'zh-CN')).toBe('Fast zh-CN')
  expect(providers.info(FAST, 'en')).toEqual({
    id: 'acme/chat',
    name: 'Acme',
    baseUrl: `${endpoint.origin}/v1`,
    keySetting: 'acmeKey',
    keyHint: 'From your account page',
    gateway: true,
  })

  const refreshed = async () => {
    // Without `allowNetwork` the provider would answer from its declared or remembered models and
    // not ask the endpoint.
    const { errors } = await runtime.refresh({ providers: [FAST], allowNetwork: true, force: true })
    expect([...errors]).toEqual([])
    return runtime.getModels(FAST).map(({ id }) => id)
  }
  // The refresh that the runtime begins for a new provider may cut off the first of ours.
  await expect.poll(refreshed).toEqual(['listed', 'local'])
  const answer = await runtime.completeSimple(runtime.getModel(FAST, 'listed')!, {
    messages: [{ role: 'user', content: 'Hi', timestamp: 0 }],
  })
  expect(answer.stopReason).toBe('stop')
  // Covers discovery as well as the chat request: one distinct header among all of them.
  expect(new Set(endpoint.requests.map(({ headers }) => headers.authorization))).toEqual(
    new Set(['Bearer !key$1']),
  )
})

test('a provider follows its key and its plugin', async () => {
  key = undefined
  plugins = [plugin(fast())]
  expect(await providers.sync(runtime)).toEqual([])
  expect(providers.list()[0]?.configured).toBe(false)
  expect(runtime.getProvider(FAST)).toBeUndefined()
  // The first round registers the provider; the second removes and registers it again, yet reports
  // its id once.
  for (const next of ['first', 'second']) {
    key = next
    expect(await providers.sync(runtime)).toEqual([FAST])
    expect((await runtime.getAuth(FAST))?.auth.apiKey).toBe(next)
  }
  plugins = []
  // A removal counts as a change too.
  expect(await providers.sync(runtime)).toEqual([FAST])
  expect(runtime.getProvider(FAST)).toBeUndefined()
  expect(providers.has(FAST)).toBe(false)
})
