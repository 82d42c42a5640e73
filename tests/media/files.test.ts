import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { solidImage, writeSampleVideo } from '../support/media/sample-media.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const IMPORTED = '.brivalto/media/imported'

async function openProject(service: TestService) {
  const project = await service.ask<ProjectRecord>('/projects', { name: 'Game' })
  const post = async (path: string, body: unknown, headers?: Record<string, string>) => {
    const response = await service.request(`/projects/${project.id}${path}`, { body, headers })
    return [response.status, await response.json()]
  }
  const upload = (name: string, mediaType: string, bytes: Buffer) =>
    post(`/media?${String(new URLSearchParams({ name, mediaType }))}`, bytes, {
      'content-type': 'application/octet-stream',
    })
  return { ...project, post, upload }
}

test('media is uploaded into one project and copied into another', async () => {
  const service = await startTestService()
  const [one, other] = [await openProject(service), await openProject(service)]
  const png = Buffer.concat([await solidImage(2, 2).png().toBuffer(), Buffer.alloc(2_000_000)])
  const path = `${IMPORTED}/hero.png`
  expect(await one.upload('art/hero.png', 'image/png', png)).toEqual([201, { path }])
  expect(await one.upload('x', 'image/png', Buffer.alloc(0))).toEqual([
    400,
    { error: 'File is empty', code: 'file_empty' },
  ])
  expect(await one.upload('a.mp3', 'audio/mpeg', png)).toEqual([
    400,
    { error: 'File data does not match its media type' },
  ])
  expect(await one.upload('a.png', 'text/html', png)).toMatchObject([400, {}])

  const copy = (from: string, projectId = one.id) => other.post('/media/copy', { projectId, path: from })
  expect(await copy(path)).toEqual([201, { path }])
  expect(png.equals(await readFile(join(other.workspacePath, path)))).toBe(true)
  expect(await copy('missing.png')).toEqual([404, { error: 'File not found' }])
  expect(await copy('../x.png')).toEqual([400, { error: 'Invalid workspace path' }])
  expect(await copy(path, 'nobody')).toEqual([404, { error: 'Project not found' }])

  expect(
    await service.call('GET /projects/:projectId/asset-sources', { params: { projectId: one.id } }),
  ).toEqual([])
  expect(await one.post('/asset-sources/search', { source: 'a/b:c', query: '' })).toMatchObject([404, {}])
})

test.each([
  { where: 'on the PATH', environment: {} },
  { where: 'only in its package', environment: { PATH: '' } },
])("a video's tile has a poster with FFmpeg $where", async ({ environment }) => {
  const service = await startTestService({ environment })
  const { id, upload } = await openProject(service)
  const video = await readFile(await writeSampleVideo(join(await temporaryFolder(), 'clip.mp4')))
  await upload('clip.mp4', 'video/mp4', video)
  await upload('cut.mp4', 'video/mp4', video.subarray(0, 100))
  const tile = (name: string) =>
    service.request(`/projects/${id}/files/raw?path=${IMPORTED}/${name}&thumbnail=tile`)

  const poster = await tile('clip.mp4')
  expect(poster.headers.get('content-type')).toBe('image/jpeg')
  expect(await sharp(await poster.arrayBuffer()).metadata()).toMatchObject({ width: 64, height: 48 })
  expect((await tile('cut.mp4')).status).toBe(204)
})
