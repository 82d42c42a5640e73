import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MEDIA_KEY, startMediaProviders } from '../support/media/media-providers.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const IMAGES = '/settings/models/providers/openai/images'

async function openAIState(service: TestService) {
  const { models, providers } = await service.call('GET /image-models/catalog')
  const summary = (await service.call('GET /settings/providers')).find(({ id }) => id === 'openai')
  return {
    models: models.map(({ id }) => id),
    status: providers[0],
    imageConfigured: summary?.imageConfigured,
  }
}

test("a custom provider's image and video models are listed, and only a listed one becomes the default", async () => {
  const [provider, service] = await Promise.all([startMediaProviders(), startTestService()])
  expect(await service.call('GET /image-models/catalog')).toMatchObject({
    models: [],
    providers: [{ provider: 'codex-cli', state: 'empty' }],
  })
  const { id } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    provider.customProvider,
  )

  const defaultModel = { provider: id, id: 'openrouter-images' }
  await service.call('PUT /image-models/default', { body: defaultModel })
  expect(await service.call('GET /image-models/catalog')).toMatchObject({
    models: [defaultModel, { id: 'openai-images' }, { id: 'gemini-generate-content' }],
    providers: [{ provider: id, providerName: 'Studio', state: 'ready' }, { provider: 'codex-cli' }],
    defaultModel,
  })
  expect((await service.call('GET /video-models/catalog')).models).toMatchObject([
    { id: 'openrouter-videos' },
  ])
  const project = await service.call('POST /projects', { body: {} })
  expect(
    await service.call('PUT /projects/:projectId/settings/generation-models', {
      params: { projectId: project.id },
      body: { image: defaultModel },
    }),
  ).toMatchObject({ mediaModelDefaults: { image: defaultModel } })
  const refused = await service.request('/video-models/default', { method: 'PUT', body: defaultModel })
  expect([refused.status, await refused.json()]).toEqual([400, { error: 'Media model is not available' }])

  const discovered = await service.ask<{ models: { id: string }[] }>('/settings/models/providers/discover', {
    ...provider.customProvider,
    preset: 'openrouter',
  })
  expect(discovered.models.map((model) => model.id).slice(-2)).toEqual(['acme/painter', 'acme/director'])
})

test('a separate OpenAI image connection outlasts a restart, and goes with the provider', async () => {
  const [{ baseUrl, requests }, first] = await Promise.all([startMediaProviders(), startTestService()])
  const connection = { mode: 'separate', baseUrl, apiKey: MEDIA_KEY } as const
  const { models } = await first.call(`POST ${IMAGES}/discover`, { body: connection })
  expect(models).toMatchObject([
    { id: 'gpt-image-1-mini', template: 'gpt-image-1', enabled: false },
    { id: 'gpt-image-2.5-flare', template: 'gpt-image-2', enabled: false },
  ])
  models[1]!.enabled = true
  const view = await first.call(`PUT ${IMAGES}`, { body: { ...connection, models } })
  expect(view).toEqual({
    mode: 'separate',
    baseUrl,
    models,
    configured: true,
    outputFormat: 'webp',
    connectionAvailable: false,
  })
  await first.stop()
  expect(await readFile(join(first.dataDirectory, 'openai-images.json'), 'utf8')).not.toContain(MEDIA_KEY)

  const service = await startTestService({ dataDirectory: first.dataDirectory })
  expect(await openAIState(service)).toMatchObject({ models: ['gpt-image-2.5-flare'], imageConfigured: true })
  await service.call(`POST ${IMAGES}/discover`, { body: { mode: 'separate' } })
  expect(requests.at(-1)!.headers.authorization).toBe(`Bearer ${MEDIA_KEY}`)

  await service.ask('/settings/models/providers/openai', undefined, 'DELETE')
  expect(await service.call(`GET ${IMAGES}`)).toMatchObject({
    mode: 'connection',
    configured: false,
    models: [],
  })
  const refused = await service.request(IMAGES, {
    method: 'PUT',
    body: { mode: 'connection', baseUrl, models },
  })
  expect([refused.status, await refused.json()]).toEqual([
    400,
    { error: 'Connect OpenAI chat with an API key, or choose a separate image connection' },
  ])
})

test('damaged OpenAI image settings are left alone and use no chat key until they are removed', async () => {
  const [{ baseUrl, requests }, dataDirectory] = await Promise.all([startMediaProviders(), temporaryFolder()])
  const path = join(dataDirectory, 'openai-images.json')
  await mkdir(join(dataDirectory, 'agent'))
  await writeFile(
    join(dataDirectory, 'agent', 'auth.json'),
    JSON.stringify({ openai: { type: 'api_key', key: MEDIA_KEY } }),
  )
  await writeFile(join(dataDirectory, 'openai-endpoint.json'), JSON.stringify({ version: 1, baseUrl }))
  await writeFile(path, '{"version": 2}')
  const service = await startTestService({ dataDirectory })

  const message = 'OpenAI image settings cannot be read. Fix or remove openai-images.json and try again.'
  expect(await openAIState(service)).toMatchObject({
    models: [],
    status: { state: 'error', message },
    imageConfigured: false,
  })
  expect((await service.request(IMAGES, { method: 'DELETE' })).status).toBe(409)
  expect([await readFile(path, 'utf8'), requests]).toEqual(['{"version": 2}', []])

  await rm(path)
  expect(await service.call(`GET ${IMAGES}`)).toMatchObject({
    connectionAvailable: true,
    connectionBaseUrl: baseUrl,
  })
  expect(
    (await service.call(`POST ${IMAGES}/discover`, { body: { mode: 'connection' } })).models,
  ).toHaveLength(2)
  await service.call(`DELETE ${IMAGES}`)
  expect((await openAIState(service)).status).toMatchObject({
    state: 'empty',
    message: 'OpenAI image generation is disabled. Configure an image connection to enable it.',
  })
})
