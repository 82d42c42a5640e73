// Image and video providers on this computer: OpenAI Images, Gemini, and OpenRouter's images and video jobs.
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { parseJson } from '#shared/core/parse-json.ts'
import {
  defaultImageSettings,
  defaultVideoSettings,
  type ModelUsages,
} from '#shared/models/custom-models/index.ts'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import { solidImage } from './sample-media.ts'

export const MEDIA_KEY = 'media-test-key'

export interface MediaRequest {
  /** Such as "POST /v1/videos". */
  line: string
  headers: IncomingHttpHeaders
  /** The JSON, or the `FormData` of an edit. */
  // oxlint-disable-next-line typescript/no-explicit-any -- tests look into it freely
  body: any
}

/** Answers one request in place of the usual answer: a status, a JSON body with 200, or whatever the function does. */
export type Answer = number | object | ((response: ServerResponse) => void)

export type MediaProviders = Awaited<ReturnType<typeof startMediaProviders>>

/** One server for all four protocols. It ends with the test. */
export async function startMediaProviders() {
  const requests: MediaRequest[] = []
  const scripted = new Map<string, Answer[]>()
  /** What is generated. The video is only the first box of an MP4; a test that plays it puts a real one here (`writeSampleVideo`). */
  const results = { image: await testPicture(), video: Buffer.from('\0\0\0\x10ftypisom\0\0\0\0', 'latin1') }
  const polled = new Set<string>()
  let beforeAnswer: (request: MediaRequest) => unknown = () => {}
  const paid = () => requests.filter(({ line }) => line.startsWith('POST '))

  function usualAnswer(line: string): Answer {
    const base64 = results.image.toString('base64')
    if (/^POST \/v1\/images(?:\/generations|\/edits)?$/.test(line)) return { data: [{ b64_json: base64 }] }
    if (/^POST \/v1beta\/models\/[^/]+:generateContent$/.test(line)) {
      const parts = [[{ text: 'Here it is.' }], [{ inlineData: { mimeType: 'image/png', data: base64 } }]]
      return { candidates: parts.map((each) => ({ content: { parts: each } })) }
    }
    if (line === 'POST /v1/videos') return { id: `job-${paid().length}` }
    if (/^GET \/v1\/videos\/job-\d+$/.test(line)) {
      const status = polled.has(line) ? 'completed' : 'in_progress'
      polled.add(line)
      return { status }
    }
    if (/^GET \/v1\/videos\/job-\d+\/content$/.test(line)) return (response) => response.end(results.video)
    if (line === 'GET /picture') return (response) => response.end(results.image)
    return MODEL_LISTS[line] ?? 404
  }

  async function reply(request: IncomingMessage, response: ServerResponse) {
    const line = `${request.method} ${request.url}`
    const bytes = await buffer(request)
    const type = request.headers['content-type'] ?? ''
    const body = type.startsWith('multipart/')
      ? await new Response(bytes, { headers: { 'content-type': type } }).formData()
      : parseJson(bytes.toString())
    const received = { line, headers: request.headers, body }
    requests.push(received)
    await beforeAnswer(received)
    const answer = scripted.get(line)?.shift() ?? usualAnswer(line)
    if (typeof answer === 'function') answer(response)
    else if (typeof answer === 'number') response.writeHead(answer).end()
    else jsonAnswer(200, answer)(response)
  }

  const server = createServer(
    (request, response) => void reply(request, response).catch(() => response.destroy()),
  )
  const origin = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  const baseUrl = `${origin}/v1`

  return {
    origin,
    baseUrl,
    results,
    requests,
    /** The requests that a provider would bill. */
    paid,
    /** The next requests with this line get these answers, one each. */
    answer: (line: string, ...answers: Answer[]) => void scripted.set(line, answers),
    /** Runs when a request has been counted; its answer waits for it. */
    beforeAnswer: (hook: typeof beforeAnswer) => void (beforeAnswer = hook),
    /** The body that creates a custom provider with one model for each protocol, named after it. */
    customProvider: {
      name: 'Studio',
      api: 'openai-completions',
      baseUrl,
      authentication: 'api_key',
      apiKey: MEDIA_KEY,
      modelConfigurationVersion: 2,
      models: [
        ...(['openai-images', 'gemini-generate-content', 'openrouter-images'] as const).map((protocol) =>
          customModel(protocol, { image: defaultImageSettings(protocol) }),
        ),
        customModel('openrouter-videos', { video: defaultVideoSettings() }),
      ],
    } as const,
  }
}

export function jsonAnswer(status: number, body: unknown) {
  return (response: ServerResponse) =>
    void response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}

/** Sends the beginning of an answer and drops the connection. */
export function brokenOff(response: ServerResponse) {
  response.writeHead(200, { 'content-length': 1000 }).write('{', () => response.destroy())
}

export function redirectTo(location: string) {
  return (response: ServerResponse) => void response.writeHead(307, { location }).end()
}

/** An orange PNG; `alpha` is from 0 to 1. */
export function testPicture({ width = 8, height = 8, alpha = 1 } = {}): Promise<Buffer> {
  return solidImage(width, height, `rgba(240, 120, 20, ${alpha})`).png().toBuffer()
}

function customModel(id: string, usages: ModelUsages) {
  const language = { contextWindow: 128_000, maxTokens: 16_000, reasoning: false, supportsImages: false }
  return { id, name: id, api: 'openai-completions', ...language, usages }
}

const MODEL_LISTS: Record<string, object> = {
  'GET /v1/models': { data: ['gpt-5', 'gpt-image-1-mini', 'gpt-image-2.5-flare'].map((id) => ({ id })) },
  'GET /v1/images/models': { data: [{ id: 'acme/painter', architecture: { output_modalities: ['image'] } }] },
  'GET /v1/videos/models': {
    data: [
      {
        id: 'acme/director',
        supported_resolutions: ['720p'],
        supported_aspect_ratios: ['16:9'],
        supported_durations: [4, 8],
        supported_frame_images: ['first_frame', 'last_frame'],
      },
    ],
  },
}
