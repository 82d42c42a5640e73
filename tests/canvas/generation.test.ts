import { expect, test } from 'vitest'
import type { CanvasAsset, CanvasMediaResult } from '#shared/canvas/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { node, nodeRef } from '../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../support/canvas/canvas-store.ts'
import { startMediaAgent } from '../support/media/media-agent.ts'
import { startMediaProviders, testPicture } from '../support/media/media-providers.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const NODE = '/projects/:projectId/canvas/boards/:boardId/nodes/:nodeId'
const GENERATE = 'POST /v1/images/generations'
/**
 * A source makes the node depend on another node's picture; without one it has an empty list and
 * can run first.
 */
const image = (id: string, source?: string) =>
  node(id, 'image', { prompt: id, images: source ? [nodeRef(source)] : [] })

async function startBoard(service: TestService) {
  const providers = await startMediaProviders()
  const agent = await startMediaAgent(service)
  const { id: provider } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    providers.customProvider,
  )
  await service.ask('/image-models/default', { provider, id: 'openai-images' }, 'PUT')
  // The nodes are written in the reverse of their dependencies, so a run in the order of the board
  // would start with c, whose source has no picture yet.
  await canvasFolder(agent.project.workspacePath).writeBoard([image('c', 'b'), image('b', 'a'), image('a')])
  const params = { projectId: agent.project.id, boardId: 'main', nodeId: 'a' }
  /** Starts a run that the provider never answers. */
  const startHanging = async () => {
    // The handler resolves the promise and sends no response. The job is returned once the
    // provider has the request, so what a test does next surely meets a run in progress.
    const asked = Promise.withResolvers()
    providers.answer(GENERATE, asked.resolve)
    const job = await service.call(`POST ${NODE}/generate`, { params })
    await asked.promise
    return job
  }
  return { providers, agent, params, startHanging }
}

test('a chain of three regenerates in order, and an unchanged node asks no provider again', async () => {
  const service = await startTestService()
  const { providers, agent, params, startHanging } = await startBoard(service)
  const jobs = () => service.call('GET /projects/:projectId/canvas/jobs', { params })
  expect((await service.call(`POST ${NODE}/regenerate`, { params })).nodes).toEqual(['a', 'b', 'c'])
  // The job list starts with the newest, so c, which ran last, comes first.
  await expect
    .poll(async () => (await jobs()).map(({ title, status }) => `${title} ${status}`))
    .toEqual(['c succeeded', 'b succeeded', 'a succeeded'])
  // A request body is either a plain object with a prompt or a form that is read with get, hence
  // the two ways to find it.
  expect(providers.paid().map(({ body }) => body.prompt ?? body.get('prompt'))).toEqual(['a', 'b', 'c'])

  const answer = await agent.call('generate_canvas_media', { boardId: 'main', nodeIds: ['a', 'b', 'c'] })
  // Three nodes report existing output and the count of paid requests stays at three, so the
  // agent's call has cost nothing.
  expect([answer.match(/already has output/g)?.length, providers.paid().length]).toEqual([3, 3])
  const versions = await service.call('GET /projects/:projectId/canvas/boards/:boardId/versions', { params })
  expect(Object.keys(versions)).toEqual(['a', 'b', 'c'])

  const { id: jobId } = await startHanging()
  expect(await agent.call('canvas_read', {})).toContain('[generating]')
  const cancelled = await service.call('POST /projects/:projectId/canvas/jobs/:jobId/cancel', {
    params: { ...params, jobId },
  })
  expect(cancelled).toMatchObject({ status: 'cancelled', known: { code: 'order_given_up' } })

  // A second run is left waiting, so the deletion has to succeed while a job is still in progress.
  await startHanging()
  await service.ask(`/projects/${params.projectId}`, undefined, 'DELETE')
})

test('a kill leaves a running job interrupted', async () => {
  const service = await startTestService()
  const { params, startHanging, providers } = await startBoard(service)
  await startHanging()
  await service.kill()

  // The same data directory lets the new service find the job that the killed one left behind.
  const restarted = await startTestService({ dataDirectory: service.dataDirectory })
  expect(await restarted.call('GET /projects/:projectId/canvas/jobs', { params })).toMatchObject([
    { status: 'cancelled', error: expect.stringContaining('may have received this order all the same') },
  ])
  // The count is still one after the restart: the interrupted order was not sent a second time.
  expect(providers.paid()).toHaveLength(1)
})

test('selected assets are cut and joined into new assets, as far as their board has room', async () => {
  const service = await startTestService()
  const project = await service.ask<ProjectRecord>('/projects', { name: 'Sheets', type: 'asset-canvas' })
  const { writeBoard } = canvasFolder(project.workspacePath)
  await writeBoard([])
  const url = `/projects/${project.id}/canvas`
  const upload = async (file: string, body: Uint8Array) => {
    const headers = { 'content-type': 'application/octet-stream' }
    const response = await service.request(`${url}/assets?${file}`, { body, headers })
    return (await response.json()) as CanvasAsset
  }
  const picture = await testPicture({ width: 64, height: 32 })
  const sheet = await upload('name=sheet.png&mediaType=image/png', picture)
  const run = async (operation: string, from: { id: string }[], options?: object) => {
    const result = await service.ask<CanvasMediaResult>(`${url}/media`, {
      operation,
      assetIds: from.map(({ id }) => id),
      options,
    })
    // Brings the three kinds of result to one list, so the output of one operation can be the
    // input of the next; a text result gives an empty list.
    return result.kind === 'text' ? [] : result.kind === 'asset' ? [result.asset] : result.assets
  }
  // Returns status and message as one string. By default it names the uploaded sheet, so a case
  // that is about its options needs no asset.
  const refusal = async (operation: string, options?: object, assetIds = [sheet.id]) => {
    const response = await service.request(`${url}/media`, { body: { operation, assetIds, options } })
    return `${response.status} ${((await response.json()) as { error: string }).error}`
  }

  // Without options the 64 by 32 picture is cut into four cells of 32 pixels in width, numbered
  // from 0.
  const cells = await run('split-image-grid', [sheet])
  expect(cells.map(({ name, width }) => `${name} ${width}`)).toEqual(
    [0, 1, 2, 3].map((at) => `frame-000${at}.png 32`),
  )
  const video = await run('compose-video', cells)
  // The chosen frames keep their numbers from the video: 1 and 3 do not become 0 and 1.
  expect(await run('video-frame-strip', video, { selectedFrames: [1, 3], format: 'jpg' })).toMatchObject([
    { name: 'frame-0001.jpg', origin: 'generated' },
    { name: 'frame-0003.jpg' },
  ])
  expect(await run('extract-gif-frames', await run('compose-gif', cells))).toHaveLength(4)
  expect(await run('crop-image', [sheet], { width: 4, height: 2, format: 'jpg' })).toMatchObject([
    { name: 'cropped.jpg', height: 2 },
  ])
  // A browser draws it 150 pixels wide, but what is cropped has 40.
  const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"/>')
  const icon = await upload('name=icon.svg&mediaType=image/svg%2Bxml', drawing)
  expect(await run('crop-image', [icon], { width: icon.width, height: icon.height })).toMatchObject([
    { width: 40, height: 40 },
  ])
  const layers = [{ x: 1, y: 1, scale: 1, opacity: 0.5, visible: true }]
  expect(await run('compose-image-layers', [sheet], { layers, width: 9, height: 9 })).toMatchObject([
    { width: 9 },
  ])

  // The calls run one after another, and each line matches the message at the same place below.
  // The second shows that an unknown asset is reported before an unknown operation. The names
  // "constructor" and "__proto__" exist on ordinary objects, so a plain property lookup would find
  // something for them.
  expect([
    await refusal('crop-image', {}, []),
    await refusal('constructor', {}, ['__proto__']),
    await refusal('constructor'),
    await refusal('split-image-grid', { columns: 10, rows: 11 }),
    await refusal('split-image-grid', { selectedFrames: [3, 1] }),
    await refusal('crop-image', { width: 4 }),
    await refusal('extract-gif-frames'),
    await refusal('compose-image-layers', { layers: [], width: 9, height: 9 }),
    await refusal('transcribe-audio'),
  ]).toEqual([
    '400 Choose at least one canvas asset',
    '404 Canvas asset not found: __proto__',
    '400 Unsupported media operation',
    '400 Invalid grid size',
    '400 Invalid selected frames',
    '400 Crop width and height are required',
    '400 GIF extraction requires a GIF asset',
    '400 Invalid layer settings or canvas dimensions',
    '400 This operation requires a audio',
  ])
  // With 1999 nodes on the board, four new cells would make 2003 and are refused, while a single
  // selected cell makes 2000 and still fits.
  await writeBoard(Array.from({ length: 1999 }, (_, at) => node(`n${at}`, 'text')))
  expect(await refusal('split-image-grid')).toBe('409 Canvas is full')
  expect(await run('split-image-grid', [sheet], { selectedFrames: [0] })).toHaveLength(1)
})
