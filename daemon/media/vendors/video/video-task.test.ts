import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  brokenOff,
  jsonAnswer,
  redirectTo,
  type Answer,
} from '../../../../tests/support/media/media-providers.ts'
import { failureOf, NAMES_TASK, startVendorClients } from '../../../../tests/support/media/vendor-clients.ts'
import { CUSTOM_ORIGIN, VENDOR_KEY } from '../../../../tests/support/media/vendor-server/index.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import type { VideoReferenceFile, VideoRequest } from '../../video/video-generation.ts'
import { SEEDANCE, seedanceModels } from './seedance.ts'
import { runVideoTask } from './video-task.ts'

const SUBMIT = 'POST /api/v3/contents/generations/tasks'
const STATUS = 'GET /api/v3/contents/generations/tasks/task-1'
const image: VideoReferenceFile = { type: 'image', name: 'a.png', mediaType: 'IMAGE/PNG', absolutePath: '' }
const images = (count: number) => Array.from({ length: count }, () => image)

async function setUp() {
  const { server, clients } = await startVendorClients()
  const generate = (
    input: Partial<VideoRequest> = {},
    modelId = 'doubao-seedance-2-5-260628',
    signal?: AbortSignal,
  ) => {
    const vendor = clients.videos.findLast((each) => each.models().some(({ id }) => id === modelId))!
    return vendor.generate(
      vendor.models().find(({ id }) => id === modelId)!,
      { prompt: 'A fox', ...input },
      signal,
    )
  }
  return { server, clients, generate }
}

test('Seedance gets frames with their roles, and the download carries no key', async () => {
  const { server, generate } = await setUp()
  const absolutePath = join(await temporaryFolder(), 'a.png')
  await writeFile(absolutePath, 'abc')
  const references = images(2).map((each) => ({ ...each, absolutePath }))
  const video = await generate(
    { references, resolution: '4K', aspectRatio: '16:9' },
    'dreamina-seedance-2-0-260128',
  )

  expect(video).toEqual({ bytes: server.results.video, mediaType: 'video/mp4', requestId: 'task-1' })
  const frame = (role: string) => ({
    type: 'image_url',
    image_url: { url: 'data:image/png;base64,YWJj' },
    role,
  })
  expect(server.paid()[0]!.host).toBe('ark.ap-southeast.bytepluses.com')
  expect(server.paid()[0]!.body).toEqual({
    model: 'dreamina-seedance-2-0-260128',
    content: [{ type: 'text', text: 'A fox' }, frame('first_frame'), frame('last_frame')],
    resolution: '4k',
    ratio: '16:9',
    duration: 4,
    generate_audio: true,
    watermark: false,
  })
  expect(server.requests.at(-1)!.headers.authorization).toBeUndefined()
})

test('MiniMax gets its defaults, and a task id with slashes stays one segment', async () => {
  const { server, generate } = await setUp()
  const noCredit = { base_resp: { status_code: 1008, status_msg: 'insufficient balance' } }
  server.answer('POST /v2/video_generation', noCredit, { task_id: ' a/../b ' })
  server.answer('GET /v2/query/video_generation/a%2F..%2Fb', {}, { task: { status: 'Cancelled' } })
  expect(await failureOf(generate({}, 'MiniMax-H3-Max'))).toBe('502 MiniMax Global: insufficient balance')
  expect(await failureOf(generate({}, 'MiniMax-H3-Max'))).toBe(
    '400 MiniMax Global video generation cancelled',
  )
  const content = [{ type: 'text', text: 'A fox' }]
  expect(server.paid()[0]!.body).toEqual({
    model: 'MiniMax-H3-Max',
    content,
    resolution: '480P',
    ratio: '16:9',
    duration: 5,
  })
})

test('what a model does not take is refused before anything is sent', async () => {
  const { server, generate } = await setUp()
  const cases: [Partial<VideoRequest>, string][] = [
    [{ duration: 31 }, 'Video duration is not supported by the selected model'],
    [{ resolution: '4K' }, 'Video resolution is not supported by the selected model'],
    [
      { references: images(1), aspectRatio: '1:1' },
      'Video aspect ratio is not supported by the selected model and reference mode',
    ],
    [
      { references: [{ ...image, type: 'video' }] },
      'Official Seedance providers currently support image references only',
    ],
    [
      { references: [{ ...image, mediaType: 'text/plain' }] },
      'Official Seedance providers require image references',
    ],
    [{ references: images(3) }, 'The selected video mode supports up to 2 reference images'],
    [
      { references: images(31), referenceMode: 'reference' },
      'The selected video mode supports up to 30 reference images',
    ],
  ]
  for (const [input, message] of cases) expect(await failureOf(generate(input))).toBe(`400 ${message}`)
  expect(server.requests).toEqual([])
})

test('a paid task outlives passing failures', async () => {
  const { server, generate } = await setUp()
  server.answer(
    STATUS,
    429,
    brokenOff,
    502,
    brokenOff,
    { status: 'running' },
    503,
    Buffer.from('<html>'),
    Buffer.from('null'),
  )
  server.answer('GET /video', brokenOff, 500)
  expect((await generate()).bytes).toEqual(server.results.video)
  expect(server.paid()).toHaveLength(1)
})

test.each<[string, Answer[], string]>([
  [SUBMIT, [500], '502 Volcengine Ark video generation request failed'],
  [SUBMIT, [brokenOff], '502 Could not reach Volcengine Ark'],
  [
    SUBMIT,
    [jsonAnswer(400, { error: { message: ` Bad ${VENDOR_KEY} ` } })],
    '400 Volcengine Ark: Bad [redacted]',
  ],
  [
    SUBMIT,
    [redirectTo(`${CUSTOM_ORIGIN}/elsewhere`)],
    "502 Volcengine Ark: The provider's address leads to another one. Check its Base URL in Settings → Providers.",
  ],
  [SUBMIT, [{ id: 7 }], '502 Volcengine Ark returned no video task ID'],
  [STATUS, [403], `503 Volcengine Ark API key was rejected${NAMES_TASK}`],
  [STATUS, [{ status: 'Expired' }], '400 Volcengine Ark video generation expired'],
  [STATUS, [{ status: 'cancelled' }], '400 Volcengine Ark video generation cancelled'],
  [STATUS, [{ status: 'failed', error: { code: VENDOR_KEY } }], '400 [redacted]'],
  [STATUS, [{ status: 'SUCCEEDED' }], `502 Volcengine Ark completed without a video URL${NAMES_TASK}`],
  ['GET /video', [404], `404 Volcengine Ark video download failed (404)${NAMES_TASK}`],
  [
    'GET /video',
    [Buffer.from('<html>')],
    `502 The provider returned a file that is not a video${NAMES_TASK}`,
  ],
])('%s fails, case %#', async (line, answers, failure) => {
  const { server, generate } = await setUp()
  server.answer(line, ...answers)
  expect(await failureOf(generate())).toBe(failure)
  expect(server.paid()).toHaveLength(1)
})

test("a cancel during a request keeps the caller's reason", async () => {
  const { server, generate } = await setUp()
  const cancel = new AbortController()
  const reason = new Error('Shutting down')
  server.answer(STATUS, () => cancel.abort(reason))
  await expect(generate({}, undefined, cancel.signal)).rejects.toBe(reason)
})

test('a custom connection sends its own headers, and names a task that is given up', async () => {
  const { server } = await setUp()
  const connection = {
    name: 'Studio',
    baseUrl: `${CUSTOM_ORIGIN}/api/v3/`,
    apiKey: 'none',
    authentication: 'none',
    headers: { 'X-Team': 'art' },
  } as const
  const job = {
    protocol: SEEDANCE,
    connection,
    request: server.request,
    pollIntervalMs: 0,
    signal: undefined,
    journal: undefined,
  }
  server.answer(STATUS, { status: 'queued' }, 404)
  const failure = await failureOf(
    runVideoTask(job, seedanceModels('volcengine-ark')[0]!, { prompt: 'A fox' }),
  )
  expect(failure).toBe(`400 Studio video status request failed${NAMES_TASK}`)
  expect(server.requests.map(({ headers }) => [headers['x-team'], headers.authorization])).toEqual([
    ['art', undefined],
    ['art', undefined],
    ['art', undefined],
  ])
})
