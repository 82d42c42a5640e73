import { mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { defaultModel3DSettings } from '#shared/models/custom-models/index.ts'
import { CLOUD_SESSION, startCloudServer } from '../support/media/cloud-server.ts'
import { makeGlb } from '../support/media/glb.ts'
import { startTestService } from '../support/test-service.ts'

const CLOUD = 'cloud-hyper3d'

async function refusal(response: Promise<Response>) {
  const answer = await response
  return [answer.status, ((await answer.json()) as { error: string }).error]
}

test("signing in brings the cloud's models, and signing out takes them away", async () => {
  const cloud = await startCloudServer()
  const service = await startTestService({ environment: { CLOUD_API_URL: cloud.url } })
  const catalog = () => service.call('GET /model3d-models/catalog')
  expect(await catalog()).toMatchObject({
    models: [],
    providers: [{ message: 'Sign in to use free cloud models' }],
  })
  expect(await service.call('GET /cloud/quotas')).toBeNull()
  expect(await refusal(service.request('/cloud/jobs'))).toEqual([401, 'Sign in to use free cloud models'])

  await service.call('PUT /cloud/session', { body: CLOUD_SESSION })
  await service.call('PUT /model3d-models/default', { body: { provider: CLOUD, id: 'Sketch' } })
  expect((await catalog()).models[0]).toMatchObject({ id: 'Sketch', providerName: 'Hyper3D · Free' })
  expect(await service.call('GET /cloud/quotas')).toEqual({ userId: cloud.userId, quotas: [cloud.quota] })
  expect(await service.ask('/settings/providers')).toContainEqual(
    expect.objectContaining({ id: CLOUD, managed: 'free_cloud', status: 'connected' }),
  )
  const { models } = await service.ask<{ models: object[] }>(`/settings/models/providers/${CLOUD}/models`)
  expect(models).toHaveLength(10)
  expect(await refusal(service.request(`/model3d-balance?provider=${CLOUD}&id=Sketch`))).toEqual([
    503,
    'The selected 3D connection is unavailable',
  ])

  cloud.paidJobs.push({ id: 'job-1', key: '', body: {} })
  expect(await service.call('GET /cloud/jobs')).toMatchObject([{ id: 'job-1' }])
  const result = await service.request('/cloud/jobs/job-1/result')
  expect([result.headers.get('content-type'), Buffer.from(await result.arrayBuffer())]).toEqual([
    'model/gltf-binary',
    cloud.model,
  ])
  expect(await refusal(service.request('/cloud/jobs/job-2/result'))).toEqual([404, 'No such job'])

  await service.ask(`/settings/models/providers/${CLOUD}/enabled`, { enabled: false }, 'PATCH')
  expect((await catalog()).providers).toEqual([])
  await service.call('PUT /cloud/session', { body: null })
  expect(await service.call('GET /cloud/quotas')).toBeNull()

  await service.stop()
  const files = await readdir(service.dataDirectory, { recursive: true, withFileTypes: true })
  for (const file of files.filter((entry) => entry.isFile()))
    expect(await readFile(join(file.parentPath, file.name), 'utf8')).not.toContain(CLOUD_SESSION.accessToken)
})

test("a custom provider's 3D model is listed, and what nobody provides is refused", async () => {
  const service = await startTestService()
  const api = 'openai-completions'
  const usages = { '3d': { ...defaultModel3DSettings(), operations: ['remesh'] } }
  const model = {
    id: 'mine',
    name: 'Mine',
    api,
    contextWindow: 1000,
    maxTokens: 100,
    reasoning: false,
    supportsImages: false,
    usages,
  }
  await service.ask('/settings/models/providers/custom', {
    name: 'Gateway',
    api,
    baseUrl: 'https://gateway.test/v1',
    authentication: 'api_key',
    apiKey: 'made-up-key',
    models: [model],
  })
  expect((await service.call('GET /model3d-models/catalog')).models).toMatchObject([{ id: 'mine' }])
  expect(await service.call('GET /model3d-operations')).toMatchObject([{ operations: ['image', 'remesh'] }])
  expect(await service.call('GET /audio-models/catalog')).toMatchObject({ models: [] })

  const paths = [
    '/model3d-animations?provider=meshy',
    '/model3d-animations',
    '/audio-providers/nobody/voices',
  ]
  expect(await Promise.all(paths.map((path) => refusal(service.request(path))))).toEqual([
    [400, 'Specify provider and model ID together'],
    [503, 'The selected 3D operation provider is unavailable'],
    [404, 'This audio provider has no voice list'],
  ])
})

test("a model's thumbnail is kept for one version of its file", async () => {
  const service = await startTestService()
  const project = await service.ask<{ id: string; workspacePath: string }>('/projects', { name: 'Fox' })
  const picture = (width: number) => sharp({ create: { width, height: 1, channels: 3, background: 'red' } })
  const [small, large] = await Promise.all([picture(1).png().toBuffer(), picture(2).png().toBuffer()])
  await writeFile(join(project.workspacePath, 'fox.glb'), await makeGlb())
  await writeFile(join(project.workspacePath, 'fox.png'), small)
  const address = (size: string, path = 'fox.glb') =>
    `/model-thumbnails?project=${project.id}&path=${path}&size=${size}`
  const { version } = await service.ask<{ version: string }>(address('small'))
  const put = (size: string, body: Buffer) =>
    service.request(`${address(size)}&version=${version}`, {
      method: 'PUT',
      body,
      headers: { 'content-type': 'application/octet-stream' },
    })

  // A full cache, whose oldest picture has to go.
  const folder = join(service.dataDirectory, 'cache', 'model-thumbnails')
  await mkdir(folder, { recursive: true })
  await Promise.all(Array.from({ length: 256 }, (_, index) => writeFile(join(folder, `${index}.png`), '')))
  await utimes(join(folder, '7.png'), 1, 1)
  expect((await put('small', small)).status).toBe(204)
  const kept = await readdir(folder)
  expect([kept.length, kept.includes('7.png')]).toEqual([256, false])

  expect(await service.ask(address('large'))).toEqual({ version })
  await put('large', large)
  const stored = await service.request(address('small'))
  expect(Buffer.from(await stored.arrayBuffer())).toEqual(large)
  expect(Object.fromEntries(stored.headers)).toMatchObject({
    'content-type': 'image/png',
    'cache-control': 'no-store',
    'access-control-expose-headers': 'etag',
    etag: `"${version}"`,
  })

  for (const body of [
    await picture(1).jpeg().toBuffer(),
    await picture(4097).png().toBuffer(),
    small.subarray(0, 32),
  ])
    expect(await refusal(put('small', body))).toEqual([400, 'Expected a PNG thumbnail'])
  expect((await put('small', Buffer.concat([small, Buffer.alloc(2 ** 20)]))).status).toBe(413)
  expect(await refusal(service.request(address('small', 'fox.png')))).toEqual([400, 'Expected a 3D model'])
  expect(await refusal(service.request(address('small', 'gone.glb')))).toEqual([404, 'File not found'])
  expect(await refusal(service.request(address('small', '')))).toEqual([400, 'Expected one model source'])

  await utimes(join(project.workspacePath, 'fox.glb'), 1, 1)
  expect(await service.ask(address('small'))).not.toEqual({ version })
  expect(await refusal(put('small', small))).toEqual([409, 'Model has changed'])
})
