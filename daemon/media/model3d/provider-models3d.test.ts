import { expect, test } from 'vitest'
import { MODEL_3D_MODELS } from '#shared/media/generation-config.ts'
import { MODEL_3D_PRESETS } from '#shared/media/model3d/model3d-presets.ts'
import { defaultModel3DSettings } from '#shared/models/custom-models/index.ts'
import type { CustomProviderSettings } from '#shared/models/custom-provider.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { GeneratedModel3D, Model3DClient, Model3DGenerationInput } from './model3d.ts'
import { ProviderModels3D } from './provider-models3d.ts'

const PLUGIN = 'plugin.acme.shapes.main'
const ref = (text: string): ModelRef => ({ provider: text.split('/')[0]!, id: text.split('/')[1]! })
const names = (models: ModelRef[]) => models.map(({ provider, id }) => `${provider}/${id}`)
/** A result whose request id says who made it. */
const madeBy = async (requestId: string): Promise<GeneratedModel3D> => ({
  bytes: Buffer.of(1),
  mediaType: 'model/gltf-binary',
  requestId,
})

function setUp(given: { keys?: string[]; hidden?: string[]; off?: string[]; defaultModel?: string } = {}) {
  const { keys = ['meshy', 'tripo', 'hyper3d'], hidden = [], off = [], defaultModel } = given
  const custom = { apiKey: 'first', clients: 0 }
  const client = (name: string): Model3DClient => ({
    generate: (_input, _signal, settings) => madeBy(`${name} ${settings.polycount.max}`),
    animate: () => madeBy(`${name} animation`),
    accountBalance: async () => ({ balance: name.length }),
  })
  const entry = (text: string) => ({ ...MODEL_3D_MODELS.at(-1)!, ...ref(text) })
  const model = { id: 'mine', name: 'Mine', usages: { '3d': defaultModel3DSettings() } }
  const gateway = {
    id: 'gateway',
    name: 'Gateway',
    baseUrl: 'https://gateway.test',
    models: [model],
    hiddenModelIds: [] as string[],
  }
  const models = new ProviderModels3D({
    runtime: async () => ({
      hasConfiguredAuth: () => true,
      getAuth: async () => ({ auth: { apiKey: custom.apiKey } }),
    }),
    settings: {
      customProviderCatalog: async () =>
        [gateway, { ...gateway, id: 'chat-only', models: [] }] as CustomProviderSettings[],
      models3D: (provider) => MODEL_3D_PRESETS[provider].slice(0, 1),
      isVisible: ({ provider }) => !hidden.includes(provider),
      defaultModel3D: () => (defaultModel === undefined ? undefined : ref(defaultModel)),
    },
    isEnabled: (provider) => !off.includes(provider),
    vendors: {
      native: (provider) => ({ generator: client(provider), configured: keys.includes(provider) }),
      custom: () => client(`custom client ${++custom.clients}:`),
    },
    plugins: {
      model3DProviders: async () => [
        {
          id: PLUGIN,
          name: 'Shapes',
          models: [entry(`${PLUGIN}/one`)],
          processing: { ...entry(`${PLUGIN}/connection`), operations: ['remesh', 'animate'] },
        },
      ],
      waitingForKey: async () => [
        { provider: 'plugin.waiting', providerName: 'Waiting', state: 'empty', setup: 'api-key' },
      ],
      generate3D: ({ id }) => madeBy(`plugin ${id}`),
      animate3D: () => madeBy('plugin animation'),
      animationActions: async () => [],
      balance3D: async () => ({ balance: 42 }),
    },
    cloud: {
      catalog: async () => ({
        models: [entry('cloud-hyper3d/Gen-2.5-Medium')],
        providers: [{ provider: 'cloud-hyper3d', providerName: 'Hyper3D · Free', state: 'ready' }],
      }),
      generate: () => madeBy('cloud'),
    },
  })
  const generate = async (model: string, operation?: Model3DGenerationInput['operation']) =>
    (await models.generate({ model: ref(model), operation, images: [] })).requestId
  const animate = async (model?: string) =>
    (
      await models.animate({
        model: Buffer.of(1),
        actionIds: [0],
        providerModel: model === undefined ? undefined : ref(model),
      })
    ).requestId
  return { models, custom, generate, animate }
}

test('the catalog lists the sources in order, with the default in front', async () => {
  const { models } = setUp({
    keys: ['meshy', 'hyper3d'],
    hidden: ['meshy'],
    defaultModel: 'cloud-hyper3d/rodin',
  })
  const catalog = await models.catalog()
  expect(names(catalog.models)).toEqual([
    'cloud-hyper3d/Gen-2.5-Medium',
    'hyper3d/Gen-2.5-Medium',
    'gateway/mine',
    `${PLUGIN}/one`,
  ])
  expect(catalog.providers.map(({ providerName, state }) => `${providerName}: ${state}`)).toEqual([
    'Meshy: empty',
    'Hyper3D · API key: ready',
    'Gateway: ready',
    'Shapes: ready',
    'Waiting: empty',
    'Hyper3D · Free: ready',
  ])
  expect((await models.operationModels()).map(({ provider, operations }) => [provider, operations])).toEqual([
    ['meshy', ['retexture', 'remesh', 'animate']],
    ['hyper3d', ['retexture']],
    ['gateway', ['image']],
    [PLUGIN, ['remesh', 'animate']],
  ])
})

test('a default that is hidden stays saved, and nothing stands in for it', async () => {
  const { models } = setUp({ hidden: ['cloud-hyper3d'], defaultModel: 'cloud-hyper3d/Gen-2.5-Medium' })
  const { defaultModel, providers } = await models.catalog()
  expect(defaultModel).toEqual(ref('cloud-hyper3d/Gen-2.5-Medium'))
  expect(providers.at(-1)).toMatchObject({ state: 'empty', message: 'Enable 3D models in Models.' })
  expect(await models.resolveModel()).toBeUndefined()
})

test('each request reaches its source', async () => {
  const { models, generate, animate } = setUp({ hidden: ['tripo'] })
  expect(await generate('meshy/meshy-t2')).toBe('meshy 15000')
  expect(await generate('tripo/v2.5-20250123', 'remesh')).toBe('tripo 20000')
  expect(await generate('cloud-hyper3d/Sketch')).toBe('cloud')
  expect(await generate(`${PLUGIN}/one`, 'text')).toBe('plugin one')
  expect(await generate(`${PLUGIN}/connection`, 'remesh')).toBe('plugin connection')
  expect([await animate(), await animate(`${PLUGIN}/connection`)]).toEqual([
    'meshy animation',
    'plugin animation',
  ])
  expect(await models.balance(ref('hyper3d/Sketch'))).toEqual({ balance: 7 })
  expect(await models.balance(ref(`${PLUGIN}/connection`))).toEqual({ balance: 42 })
})

test("a custom model keeps its client until the provider's key changes", async () => {
  const { custom, generate } = setUp()
  await generate('gateway/mine')
  expect(await generate('gateway/mine')).toBe('custom client 1: 300000')
  custom.apiKey = 'second'
  expect(await generate('gateway/mine')).toBe('custom client 2: 300000')
})

test.each<[string, number, (it: ReturnType<typeof setUp>) => Promise<unknown>]>([
  ['The selected 3D provider is disabled', 409, (it) => it.generate('meshy/meshy-t2')],
  ['The selected 3D model is hidden', 409, (it) => it.generate('tripo/P1-20260311')],
  ['Cloud currently supports image-to-3D only', 400, (it) => it.generate('cloud-hyper3d/Sketch', 'text')],
  ['The selected 3D model is unavailable', 400, (it) => it.generate(`${PLUGIN}/one`, 'remesh')],
  [
    'The selected connection does not support this 3D operation',
    400,
    (it) => it.generate('hyper3d/connection', 'remesh'),
  ],
  ['The selected 3D operation provider is unavailable', 503, (it) => it.animate()],
  ['The selected 3D operation provider is unavailable', 503, (it) => it.animate('hyper3d/connection')],
  [
    'This provider has no animation library',
    400,
    (it) => it.models.animations(undefined, ref('tripo/connection')),
  ],
  ['Plugin balances use the provider connection', 400, (it) => it.models.balance(ref(`${PLUGIN}/one`))],
  ['The selected 3D connection is unavailable', 503, (it) => it.models.balance(ref('cloud-hyper3d/Sketch'))],
])('%s', async (message, statusCode, ask) => {
  await expect(ask(setUp({ off: ['meshy'], hidden: ['tripo'] }))).rejects.toMatchObject({
    message,
    statusCode,
  })
})
