/*
 * Plays the vendor of the example media plugin over HTTPS, and starts a service that has this
 * plugin. A request is recorded, waits for the test's hook, has its key checked, and then gets
 * either a scripted answer or the usual one. Jobs, rigs and scripted answers live in maps and sets
 * that belong to one started vendor. A finished job names file addresses on the same host, so
 * downloads come back through the same handler.
 */
import { cp, mkdtemp, readFile, rm } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import sharp from 'sharp'
import { parseJson } from '#shared/core/parse-json.ts'
import { EXAMPLE_MEDIA_PLUGIN } from '../../plugins/plugin-folders.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { startTestService } from '../test-service.ts'
import { makeGlb } from './glb.ts'
import type { Answer } from './media-providers.ts'
import { ffmpeg, solidImage, writeSampleVideo } from './sample-media.ts'
import { startHttpsHosts } from './vendor-server/https-hosts.ts'

/**
 * Requests other than file downloads get 401 unless they carry exactly this key as a bearer token.
 */
export const STUDIO_KEY = 'studio/test+key-0123456789'
const HOST = 'api.studio.example'

interface StudioRequest {
  /** Such as "POST /v1/jobs". */
  line: string
  // oxlint-disable-next-line typescript/no-explicit-any -- tests look into it freely
  body: any
}

/** The vendor of `docs/example-media-plugin`, at its real address. Start it with `await using`. */
export async function startStudioVendor() {
  const requests: StudioRequest[] = []
  const jobs = new Map<string, { type: string; polls: number; input: Record<string, unknown> }>()
  const rigs = new Set<string>()
  const scripted = new Map<string, Answer[]>()
  let beforeAnswer: (request: StudioRequest) => unknown = () => {}
  // Made before the host starts, so that no request has to wait for FFmpeg.
  const files = await makeFiles()

  async function usualAnswer({ line, body }: StudioRequest): Promise<Answer> {
    const [method, path] = line.split(' ') as [string, string]
    const id = path.split('/').at(-1)!
    if (line === 'POST /v1/jobs') {
      // Jobs are not removed from the map, even by DELETE, so its size gives a new number each
      // time: job-1, job-2 and so on.
      const job = `job-${jobs.size + 1}`
      jobs.set(job, { type: body.type, polls: 0, input: body })
      return { id: job }
    }
    if (path.startsWith('/v1/jobs/')) return method === 'DELETE' ? {} : jobState(id)
    if (line === 'POST /v1/rigs') {
      // The set has grown by the time the answer is built, so both lines name the same rig: with
      // an empty set, "rig-1".
      rigs.add(`rig-${rigs.size + 1}`)
      return { id: `rig-${rigs.size}` }
    }
    if (path.startsWith('/v1/rigs/')) return rigs.has(id) ? {} : 404
    if (line === 'POST /v1/speech') return (response) => sendSpeech(response, files.speech, body.text)
    if (line === 'POST /v1/transcripts') return { text: ' Hello fox ', language: 'en' }
    // Has to come before the general `/files/` case, since `files` has no such entry.
    // "cut-out-job-3" leads back to job-3, whose input holds the picture as a data URL.
    if (path.startsWith('/files/cut-out-')) {
      const { image } = jobs.get(id.slice('cut-out-'.length))!.input
      return sendBytes(await cutOut(String(image)))
    }
    if (path.startsWith('/files/')) return sendBytes(files[id as keyof typeof files])
    // The query is cut off first, so "/v1/voices?page=2" finds "/v1/voices".
    return LISTS[path.split('?')[0]!] ?? 404
  }

  function jobState(id: string): Answer {
    const job = jobs.get(id)
    if (!job) return 404
    // The first poll of a job finds 0 and reports "running"; the second finds 1 and reports
    // "done", as do later ones.
    if (job.polls++ === 0) return { status: 'running' }
    const isFlipbook = job.input.model === 'flipbook'
    // Except for the cut-out, these names must be keys of what `makeFiles` returns. The cut-out's
    // name carries the job's id, because its picture is made from that job's input on download.
    const names = {
      picture: isFlipbook ? ['red', 'green', 'blue'] : ['picture'],
      'cut-out': [`cut-out-${id}`],
      video: ['video'],
      model: ['model'],
      animation: ['walk'],
    }[job.type]!
    return { status: 'done', files: names.map((name) => `https://${HOST}/files/${name}`) }
  }

  async function respond(incoming: IncomingMessage, response: ServerResponse) {
    const line = `${incoming.method} ${incoming.url}`
    const bytes = await buffer(incoming)
    // A body for which `parseJson` gives null or undefined is kept as raw bytes.
    const request = { line, body: parseJson(bytes.toString()) ?? bytes }
    requests.push(request)
    await beforeAnswer(request)
    const isFile = incoming.url!.startsWith('/files/')
    const isSigned = incoming.headers.authorization === `Bearer ${STUDIO_KEY}`
    // The usual answer is worked out even when a scripted one replaces it, so its effects remain:
    // a scripted "POST /v1/jobs" still adds a job, and a scripted poll still counts.
    const usual = isSigned || isFile ? await usualAnswer(request) : 401
    const answer = scripted.get(line)?.shift() ?? usual
    if (typeof answer === 'function') answer(response)
    else if (typeof answer === 'number') response.writeHead(answer).end('{}')
    else response.end(JSON.stringify(answer))
  }

  const internet = await startHttpsHosts([HOST], respond)
  // The service is pointed at a copy, so a test that changes the plugin there leaves the example
  // itself alone.
  const bundled = await temporaryFolder()
  await cp(EXAMPLE_MEDIA_PLUGIN, join(bundled, 'studio'), { recursive: true })
  return {
    files,
    requests,
    /** What the vendor bills. */
    paid: () => requests.filter(({ line }) => /^POST \/v1\/(?:jobs|rigs|speech)$/.test(line)),
    /** The next requests with this line get these answers, one each. */
    answer: (line: string, ...answers: Answer[]) => void scripted.set(line, answers),
    /** Runs when a request has been counted; its answer waits for it. */
    beforeAnswer: (hook: typeof beforeAnswer) => void (beforeAnswer = hook),
    request: internet.request,
    /** The options of a service that reaches this vendor, and has its plugin. */
    async serviceOptions(dataDirectory: string) {
      const { environment } = await internet.serviceOptions(dataDirectory)
      return { dataDirectory, environment: { ...environment, BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } }
    },
    [Symbol.asyncDispose]: () => internet[Symbol.asyncDispose](),
  }
}

/** The real service with the example plugin on in every project. `key` is stored as its key. */
export async function startStudioService(
  studio: Awaited<ReturnType<typeof startStudioVendor>>,
  key?: string,
) {
  const service = await startTestService(await studio.serviceOptions(await temporaryFolder()))
  const params = { publisher: 'example', name: 'studio' }
  await service.call('PUT /plugin-store/:publisher/:name/every-project', { params, body: { on: true } })
  // Without a key, or with an empty one, no configuration is stored.
  if (key)
    await service.call('PUT /plugin-store/:publisher/:name/configuration', { params, body: { apiKey: key } })
  return service
}

/**
 * The second painter has no title and the third no id, so whoever reads the list meets both gaps.
 */
const LISTS: Record<string, object> = {
  '/v1/painters': {
    painters: [{ id: 'sketcher', title: 'Sketcher' }, { id: 'painter' }, { title: 'No id' }],
  },
  '/v1/voices': { voices: [{ id: 'fox', name: 'Fox', previewUrl: 'https://elsewhere.example/fox.mp3' }] },
  '/v1/moves': { actions: [{ id: 'walk', name: 'Walk', category: 'Daily' }] },
  '/v1/credits': { balance: 42, frozen: 1 },
}

async function makeFiles() {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-studio-'))
  try {
    const paint = (colour: string) => solidImage(16, 16, colour).png().toBuffer()
    const sound = join(folder, 'speech.mp3')
    await ffmpeg('-f', 'lavfi', '-i', 'sine=duration=1', '-b:a', '32k', sound)
    // Every value is awaited inside the `try`, so the bytes are in memory before `finally` deletes
    // the folder.
    return {
      picture: await paint('orange'),
      red: await paint('red'),
      green: await paint('green'),
      blue: await paint('blue'),
      video: await readFile(await writeSampleVideo(join(folder, 'video.mp4'))),
      speech: await readFile(sound),
      model: await makeGlb(),
      walk: await makeGlb(['Walk']),
    }
  } finally {
    await rm(folder, { recursive: true })
  }
}

/**
 * Wraps the bytes in a function, because `respond` would turn a plain buffer into JSON.
 */
function sendBytes(bytes: Buffer) {
  return (response: ServerResponse) => void response.end(bytes)
}

/** The picture, in other colours, with its left half transparent. */
async function cutOut(dataUrl: string) {
  const picture = sharp(Buffer.from(dataUrl.split(',')[1]!, 'base64'))
  const { width, height } = await picture.metadata()
  // A picture of 16 × 16 gets a black box of 8 × 16 at x = 8, and columns 0 to 7 stay transparent.
  // The width must be even, as sharp takes whole pixels.
  const half = await solidImage(width / 2, height, 'black')
    .png()
    .toBuffer()
  const clear = solidImage(width, height, 'transparent').composite([{ input: half, left: width / 2, top: 0 }])
  return clear.png().toBuffer()
}

function sendSpeech(response: ServerResponse, speech: Buffer, text: string) {
  const line = (fields: object) => response.write(`${JSON.stringify(fields)}\n`)
  // A multiple of three, so the first part's base64 ends without padding: 100 bytes split into 48
  // and 52, and the 48 become exactly 64 characters.
  const middle = Math.floor(speech.length / 6) * 3
  // Each event is a JSON object on a line of its own, and the sound is spread over two of them, so
  // a client has to join the parts in order.
  line({ event: 'start', characters: text.length })
  line({ event: 'sound', sound: speech.subarray(0, middle).toString('base64') })
  line({ event: 'sound', sound: speech.subarray(middle).toString('base64') })
  line({ event: 'end' })
  response.end()
}
