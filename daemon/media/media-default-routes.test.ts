import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AudioCatalogModel } from '#shared/media/audio/audio-catalog.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { createHttpServer } from '../core/http/http-server.ts'
import { ProviderModelSettingsStore } from '../models/provider-settings/index.ts'
import { mediaDefaultRoutes } from './media-default-routes.ts'

test('a default turns a kind of media on again, when its model is offered for it', async () => {
  const folder = await temporaryFolder()
  const settings = new ProviderModelSettingsStore(folder, join(folder, 'agent'))
  await settings.load()
  const server = createHttpServer()
  const tune = { provider: 'acme', id: 'tune' }
  const music = { ...tune, capabilities: { produces: ['music'] } } as unknown as AudioCatalogModel
  const empty = async () => ({ models: [], providers: [] })
  mediaDefaultRoutes(server, {
    settings,
    migrated: (model) => model,
    catalogs: {
      image: empty,
      video: empty,
      '3d': empty,
      audio: async () => ({ models: [music], providers: [] }),
    },
  })
  const put = async (url: string, payload?: object) =>
    (await server.inject({ method: 'PUT', url, payload })).statusCode

  expect(await put('/media-models/music/off')).toBe(204)
  expect((await server.inject('/media-models/off')).json()).toEqual({ usages: ['music'] })
  expect(await put('/audio-models/music/default', tune)).toBe(204)
  expect([settings.mediaGenerationOff(), settings.defaultMediaModel('music')]).toEqual([[], tune])

  const refused = await server.inject({
    method: 'PUT',
    url: '/audio-models/sound-effect/default',
    payload: tune,
  })
  expect([refused.statusCode, refused.json()]).toEqual([
    400,
    { error: 'Audio model is not available for sound effect' },
  ])
  // There are no video models to choose, but what was turned off can be turned on again.
  expect(await put('/video-models/default', tune)).toBe(400)
  expect(await put('/media-models/video/off')).toBe(204)
  expect((await server.inject({ method: 'DELETE', url: '/video-models/default' })).statusCode).toBe(204)
  expect(settings.mediaGenerationOff()).toEqual([])
})
