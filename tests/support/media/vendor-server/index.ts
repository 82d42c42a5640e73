import { mkdtemp, readFile, rm } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { parseJson } from '#shared/core/parse-json.ts'
import { VENDOR_API_ORIGINS } from '#shared/media/vendors.ts'
import { makeGlb } from '../glb.ts'
import type { Answer, MediaRequest } from '../media-providers.ts'
import { ffmpeg, solidImage, writeSampleVideo } from '../sample-media.ts'
import { startHttpsHosts } from './https-hosts.ts'
import { FILES, vendorProtocols, type VendorResults } from './protocols.ts'

/** The one key that every vendor accepts. */
export const VENDOR_KEY = 'vendor-test-key-0123456789'
/** For a custom provider: it speaks every vendor's protocol, and wants no key. */
export const CUSTOM_ORIGIN = 'https://custom.vendor.test'

export interface VendorRequest extends MediaRequest {
  host: string
  /** `line` is without it. */
  query: string
  isPaid: boolean
}

export type VendorServer = Awaited<ReturnType<typeof startVendorServer>>

let samples: Promise<VendorResults> | undefined

/** Start it with `await using`. Paid requests get the task ids "task-1", "task-2" and so on. */
export async function startVendorServer(furtherHosts: string[] = []) {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-vendors-'))
  const origins = [...Object.values(VENDOR_API_ORIGINS), FILES, CUSTOM_ORIGIN]
  const hosts = [...origins.map((origin) => new URL(origin).host), ...furtherHosts]

  const results = { ...(await (samples ??= makeSamples(folder))) }
  const protocols = vendorProtocols(results)
  const requests: VendorRequest[] = []
  const scripted = new Map<string, Answer[]>()
  const paid = () => requests.filter(({ isPaid }) => isPaid)
  let beforeAnswer: (request: VendorRequest) => unknown = () => {}

  async function usualAnswer({ line, host, headers, body, isPaid }: VendorRequest): Promise<Answer> {
    const sentKey =
      headers['xi-api-key'] ?? headers['x-api-key'] ?? headers.authorization?.replace('Bearer ', '')
    if (!host.endsWith('.vendor.test') && sentKey !== VENDOR_KEY) return 401
    const reply = [...protocols.paid, ...protocols.free].find(([pattern]) => pattern.test(line))?.[1]
    return (
      reply?.({
        line,
        body,
        id: isPaid ? `task-${paid().length}` : decodeURIComponent(line.split('/').at(-1)!),
      }) ?? 404
    )
  }

  async function respond(incoming: IncomingMessage, response: ServerResponse) {
    const received = await readRequest(incoming)
    const request = { ...received, isPaid: protocols.paid.some(([pattern]) => pattern.test(received.line)) }
    requests.push(request)
    const answer = scripted.get(request.line)?.shift() ?? (await usualAnswer(request))
    await beforeAnswer(request)
    if (typeof answer === 'function') answer(response)
    else if (typeof answer === 'number') response.writeHead(answer).end()
    else response.end(Buffer.isBuffer(answer) ? answer : JSON.stringify(answer))
  }

  const internet = await startHttpsHosts(hosts, respond)

  return {
    results,
    requests,
    /** The requests that a vendor would bill. */
    paid,
    /** The next requests with this line get these answers, one each. A `Buffer` is sent as it is. */
    answer: (line: string, ...answers: Answer[]) => void scripted.set(line, answers),
    /** Runs when a request has been counted; its answer waits for it. */
    beforeAnswer: (hook: typeof beforeAnswer) => void (beforeAnswer = hook),
    /** A `fetch` that reaches the vendors from this process. */
    request: internet.request,
    serviceOptions: internet.serviceOptions,
    async [Symbol.asyncDispose]() {
      await internet[Symbol.asyncDispose]()
      await rm(folder, { recursive: true, force: true })
    },
  }
}

async function readRequest(incoming: IncomingMessage) {
  const { headers, method } = incoming
  const { host, pathname, search } = new URL(incoming.url!, `https://${headers.host}`)
  const bytes = await buffer(incoming)
  const type = headers['content-type'] ?? ''
  const body = type.startsWith('multipart/')
    ? await new Response(bytes, { headers: { 'content-type': type } }).formData()
    : parseJson(bytes.toString())
  return { line: `${method} ${pathname}`, host, query: search, headers, body }
}

/** One second each of video and of mono MP3. */
async function makeSamples(folder: string): Promise<VendorResults> {
  const tone = join(folder, 'tone.mp3')
  const [image, video, audio, model] = await Promise.all([
    solidImage(8, 8).png().toBuffer(),
    writeSampleVideo(join(folder, 'video.mp4')).then((path) => readFile(path)),
    ffmpeg('-f', 'lavfi', '-i', 'sine=duration=1:sample_rate=44100', tone).then(() => readFile(tone)),
    makeGlb(),
  ])
  return { image, video, audio, model }
}
