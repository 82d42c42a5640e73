import { createHash } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { MODEL3D_RETIRED_PROVIDER } from '#shared/media/media-migration-errors.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { packRelease } from '../../daemon/plugins/market/plugin-pack/index.ts'
import type { ToolRequest } from '../../daemon/tools/runner/tool-request.ts'
import { INDEX_URL, startPluginHosts } from '../plugins/market/plugin-hosts.ts'
import { node } from '../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../support/canvas/canvas-store.ts'
import {
  installVendorPlugins,
  makeVendorPlugins,
  type VendorPluginFolder,
} from '../support/media/vendor-plugins.ts'
import { startVendorServer, VENDOR_KEY } from '../support/media/vendor-server/index.ts'
import { startRunnerProcess } from '../support/media/vendor-server/runner-process.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const HYPER3D = 'brivalto/hyper3d'
const KEY = { version: 1, apiKey: 'vendor-key' }
const KEY_FILES = {
  'minimax.json': { version: 1, cnApiKey: 'vendor-key' },
  'seedance.json': { version: 1, volcengineApiKey: 'vendor-key' },
  'elevenlabs.json': KEY,
  'doubao-voice.json': { ...KEY, services: {} },
  'meshy.json': KEY,
  'tripo.json': KEY,
  'hyper3d.json': KEY,
}
const BUILT_IN = [
  'elevenlabs',
  'hyper3d',
  'meshy',
  'minimax-video-cn',
  'tripo',
  'volcengine-ark',
  'volcengine-tts',
]
const MOVED = [
  'doubao-voice.doubao-voice',
  'elevenlabs.elevenlabs',
  'hyper3d.hyper3d',
  'meshy.meshy',
  'minimax.cn',
  'seedance.ark',
  'tripo.tripo',
].map((name) => `plugin.brivalto.${name}`)
const PICTURE_MODEL = 'doubao-seedream-5-0-260128'

/** The packages as the application brings them along, with their lock file. */
async function shipPlugins(folder: string, plugins: readonly VendorPluginFolder[]) {
  const lock = plugins.map(async ({ id, version, folder: source }) => {
    const { archive } = await packRelease(source)
    const artifactFile = `${id.replace('/', '-')}.zip`
    await writeFile(join(folder, artifactFile), archive)
    return {
      pluginId: id,
      releaseId: id,
      id,
      version,
      signed: true,
      origin: { type: 'github', repository: 'Kestrune/plugins', commit: 'a', release: 'v1' },
      artifactFile,
      artifactSha256: createHash('sha256').update(archive).digest('hex'),
      artifactBytes: archive.length,
    }
  })
  await writeFile(
    join(folder, 'index.json'),
    JSON.stringify({ version: 1, plugins: await Promise.all(lock) }),
  )
}

test('the first start turns the vendors’ plugins on, and the next one moves to them', async () => {
  const [folder, dataDirectory, preinstalled] = await Promise.all([1, 2, 3].map(() => temporaryFolder()))
  const plugins = await makeVendorPlugins(folder!)
  const hosts = await startPluginHosts(folder!)
  onTestFinished(() => hosts[Symbol.asyncDispose]())
  const hyper3D = plugins.find(({ id }) => id === HYPER3D)!
  await shipPlugins(
    preinstalled!,
    plugins.filter((plugin) => plugin !== hyper3D),
  )
  await hosts.publish(hyper3D.folder, { repository: 'Kestrune/plugins' })
  for (const [name, content] of Object.entries(KEY_FILES))
    await writeFile(join(dataDirectory!, name), JSON.stringify(content))

  const { environment } = await hosts.serviceOptions(dataDirectory!)
  const TEST_BUILD = JSON.stringify({ releases: plugins, keys: hosts.keys })
  const start = () =>
    startTestService({
      daemonEntry: join(import.meta.dirname, '../support/reviewed-service.ts'),
      dataDirectory,
      preinstalledPluginsDirectory: preinstalled,
      environment: { ...environment, TEST_BUILD, BRIVALTO_PLUGIN_INDEX_URL: INDEX_URL },
    })

  const first = await start()
  const project = await first.ask<ProjectRecord>('/projects', { name: 'Fox' })
  const board = canvasFolder(project.workspacePath)
  await board.writeBoard([
    node('a', 'image', { prompt: 'A fox', model: { provider: 'volcengine-ark', id: PICTURE_MODEL } }),
  ])
  const providers = async (service: TestService) => {
    const all = await service.call('GET /settings/providers')
    return all.flatMap(({ id, configured }) => (configured ? [id] : [])).sort()
  }
  expect(await providers(first)).toEqual(BUILT_IN)
  const source = { type: 'market', id: HYPER3D, version: hyper3D.version } as const
  const { digest } = await first.call('POST /plugin-sources/inspect', { body: { source } })
  await first.call('POST /plugin-sources/install', { body: { source, digest } })
  await first.stop()

  const second = await start()
  expect(await providers(second)).toEqual(MOVED)
  const params = { projectId: project.id, boardId: 'main', nodeId: 'a' }
  await second.call('POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/generate', { params })
  await expect
    .poll(() => second.call('GET /projects/:projectId/canvas/jobs', { params }))
    .toMatchObject([
      { status: 'succeeded', model: { provider: 'plugin.brivalto.seedance.ark', id: PICTURE_MODEL } },
    ])
  const speech = { provider: 'elevenlabs', id: 'eleven_v4' }
  await second.call('PUT /audio-models/speech/default', { body: speech })
  expect((await second.call('GET /audio-models/catalog')).defaultModels).toEqual({
    speech: { ...speech, provider: 'plugin.brivalto.elevenlabs.elevenlabs' },
  })
  const refused = await second.request('/settings/models/providers/meshy')
  expect([refused.status, await refused.json()]).toEqual([409, { error: MODEL3D_RETIRED_PROVIDER }])
  for (const [name, content] of Object.entries(KEY_FILES))
    expect(JSON.parse(await readFile(join(dataDirectory!, name), 'utf8'))).toEqual(content)
})

test('a paid 3D task from before the move is finished with the plugin’s key, and no other is started', async () => {
  await using vendors = await startVendorServer()
  const dataDirectory = await temporaryFolder()
  const plugins = await makeVendorPlugins(await temporaryFolder())
  const start = () =>
    startRunnerProcess(dataDirectory, {
      async serviceOptions(folder) {
        const options = await vendors.serviceOptions(folder)
        const environment = { ...options.environment, TEST_BUILD: JSON.stringify({ releases: plugins }) }
        return { ...options, environment }
      },
    })
  const request: ToolRequest = {
    operation: 'text',
    prompt: 'A fox',
    images: [],
    texture: false,
    model: { provider: 'meshy', id: 'meshy-7.1' },
  }

  await using before = await start()
  await before.call('connect', VENDOR_KEY)
  vendors.beforeAnswer(({ isPaid }) => isPaid || before.kill())
  await expect(before.call('generate', 'image-to-3d', request, 'job')).rejects.toThrow('Killed')
  vendors.beforeAnswer(() => {})
  await installVendorPlugins(dataDirectory, plugins)

  await using after = await start()
  expect(await after.call('generate', 'image-to-3d', request, 'job')).toBe('Saved')
  await expect(after.call('generate', 'image-to-3d', request, 'another-job')).rejects.toThrow(
    'The original 3D task stage is missing. Recovery did not submit a new task.',
  )
  expect(vendors.paid()).toHaveLength(1)
})
