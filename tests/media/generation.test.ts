import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { CLOUD_SESSION, startCloudServer } from '../support/media/cloud-server.ts'
import { startMediaAgent } from '../support/media/media-agent.ts'
import { startMediaProviders, testPicture } from '../support/media/media-providers.ts'
import { probeVideo, solidImage } from '../support/media/sample-media.ts'
import { startTestService } from '../support/test-service.ts'

test('each image protocol, a video job and a cloud 3D job end in a recorded asset', async () => {
  const [providers, cloud] = await Promise.all([startMediaProviders(), startCloudServer()])
  const service = await startTestService({ environment: { CLOUD_API_URL: cloud.url } })
  const { call, saved, write } = await startMediaAgent(service)
  expect(await call('generate_image', { prompt: 'A fox' })).toContain('No image model is available.')
  const { id: provider } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    providers.customProvider,
  )
  await service.call('PUT /cloud/session', { body: CLOUD_SESSION })

  for (const id of ['openai-images', 'gemini-generate-content', 'openrouter-images'])
    expect(
      await saved(await call('generate_image', { prompt: id, imageModel: { provider, id } })),
    ).toMatchObject({
      name: `${id}.png`,
      origin: 'generated',
      prompt: id,
      bytes: providers.results.image,
    })

  providers.answer('GET /v1/videos/job-4', { status: 'completed' })
  const video = await saved(await call('generate_video', { prompt: 'It runs' }))
  expect(video).toMatchObject({ name: 'It-runs.mp4', bytes: providers.results.video })

  await write('fox.png', await testPicture())
  expect(await saved(await call('generate_3d_asset', { imagePath: 'fox.png' }))).toMatchObject({
    bytes: cloud.model,
    model3d: { provider: 'cloud-hyper3d', operation: 'image', triangles: 1 },
    preview: expect.stringMatching(/\.png$/),
  })
  expect([providers.paid().length, cloud.paidJobs.length]).toEqual([4, 1])
  expect(await readdir(join(service.dataDirectory, 'tools/runs'))).toEqual([])

  await service.call('PUT /media-models/image/off')
  expect(await call('generate_image', { prompt: 'A fox' })).toContain('Generating images is turned off')
})

test('undo and reapply of a generation restore every byte and pay nothing', async () => {
  const [providers, service] = await Promise.all([startMediaProviders(), startTestService()])
  const { call, saved, lastCheckpoint, project } = await startMediaAgent(service)
  await service.ask('/settings/models/providers/custom', providers.customProvider)
  // No checkpoint covers the job history, or the .gitignore that the service adds beside it.
  const files = async () => {
    const entries = await readdir(project.workspacePath, { recursive: true, withFileTypes: true })
    const paths = entries
      .filter(
        (entry) => entry.isFile() && basename(entry.parentPath) !== 'jobs' && entry.name !== '.gitignore',
      )
      .map(({ parentPath, name }) => join(parentPath, name))
    return new Map(
      await Promise.all(paths.map(async (path) => [path, await readFile(path, 'base64')] as const)),
    )
  }

  const nodeId = /node ([^,]+),/.exec(await call('generate_image', { prompt: 'A fox' }))![1]
  await lastCheckpoint()
  const before = await files()
  providers.results.image = await testPicture({ width: 96, height: 64 })
  const redone = await call('generate_image', { prompt: 'A wide fox', nodeId })
  const checkpoint = await lastCheckpoint()
  const after = await files()

  await service.ask(`${checkpoint}/undo`, {})
  expect(await files()).toEqual(before)
  await service.ask(`${checkpoint}/reapply`, {})
  expect(await files()).toEqual(after)
  expect([(await saved(redone)).bytes, providers.paid().length]).toEqual([providers.results.image, 2])
})

test('a paid picture that is refused is kept, and the agent is told where', async () => {
  const [providers, service] = await Promise.all([startMediaProviders(), startTestService()])
  const { call } = await startMediaAgent(service)
  const { id: provider } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    providers.customProvider,
  )
  const avif = await solidImage(8, 8).avif().toBuffer()
  const gif = await solidImage(8, 8).gif().toBuffer()
  const svg = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>')
  providers.answer('POST /v1beta/models/gemini-generate-content:generateContent', {
    candidates: [
      { content: { parts: [{ inlineData: { mimeType: 'image/gif', data: gif.toString('base64') } }] } },
    ],
  })

  for (const [id, bytes, name, reason] of [
    ['openai-images', avif, 'output.avif', 'returned no PNG, JPEG or WebP image'],
    ['openrouter-images', svg, 'output.svg', 'returned no PNG, JPEG or WebP image'],
    ['gemini-generate-content', gif, 'output.gif', 'Studio returned an unsupported image format'],
  ] as const) {
    providers.results.image = bytes
    const answer = await call('generate_image', { prompt: 'A fox', imageModel: { provider, id } })
    expect(answer).toContain(`${reason}\nWhat was generated is kept at `)
    const kept = /kept at (.+)/.exec(answer)![1]!
    expect([basename(kept), await readFile(kept)]).toEqual([name, bytes])
  }
  expect(providers.paid()).toHaveLength(3)
})

test('frames become an MP4 that a strip takes apart again, and a GIF its frames', async () => {
  const { call, saved, write, project } = await startMediaAgent(await startTestService())
  const framePaths = ['red', 'green', 'blue'].map((colour) => `${colour}.png`)
  for (const path of framePaths)
    await write(path, await solidImage(32, 16, path.slice(0, -4)).png().toBuffer())

  const { path: sourcePath } = await saved(await call('video_compose_frames', { framePaths, fps: 3 }))
  expect(await probeVideo(join(project.workspacePath, sourcePath))).toMatchObject({ width: 32, height: 16 })
  expect(await call('video_frame_strip', { sourcePath, fps: 3 })).toMatch(
    /^Created a 3-frame strip at \S+video-strip-.+\.zip$/,
  )

  const gif = await saved(await call('compose_gif', { framePaths }))
  expect(
    (await call('extract_gif_frames', { sourcePath: gif.path })).match(/^Saved .+-frame-000\d\.png$/gm),
  ).toHaveLength(3)
  expect(await call('image_grid_split', { sourcePath: 'red.png', columns: 4, rows: 2 })).toMatch(
    /^Split 8 cells into /,
  )
  const crop = await saved(
    await call('crop_image', { sourcePath: 'red.png', left: 0, top: 0, width: 4, height: 4 }),
  )
  expect(crop.name).toMatch(/^crop_image-.+-cropped\.png$/)
})
