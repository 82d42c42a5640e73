import { createHash } from 'node:crypto'
import { join } from 'node:path'
import type { AgentSession } from '@earendil-works/pi-coding-agent'
import { errorMessage } from '#shared/core/error-message.ts'
import { isRecord } from '#shared/core/record.ts'
import { postsJson, withBody, withSignalOf } from '../json-request.ts'
import { fileForEach } from '../provider-files/file-for-each.ts'
import type { UsedFile } from '../provider-files/file-records.ts'
import { collectImages, type ImagePart } from './collect-images.ts'
import { DEEPSEEK_ORIGIN, isDeepSeekFileModel, officialUrl } from './file-models.ts'
import { rejectedFiles } from './rejected-files.ts'
import { DeepSeekUploads, FilesUnavailableError } from './uploads.ts'

const MIB = 1024 * 1024
/** Largest request that DeepSeek takes. */
export const DEEPSEEK_REQUEST_LIMIT = 48 * MIB
const INLINE_IMAGE_LIMIT = 32 * MIB
const MODEL_PATHS = new Set(
  ['', '/v1', '/beta'].flatMap((base) => [`${base}/chat/completions`, `${base}/responses`]),
)

type Fetch = typeof fetch
interface ImageRequest {
  headers: Headers
  signal: AbortSignal
  delegate: Fetch
}

/** Lets a session's images reach DeepSeek as they are, uploaded as files. */
export function installDeepSeekImageFiles(
  session: Pick<AgentSession, 'agent' | 'settingsManager' | 'model'>,
  files: DeepSeekImageFiles,
) {
  const { agent, settingsManager } = session
  const isResizing = settingsManager.getImageAutoResize.bind(settingsManager)
  settingsManager.getImageAutoResize = () => !isDeepSeekFileModel(session.model) && isResizing()

  const request = agent.streamFunction
  agent.streamFunction = (model, context, options) => {
    if (model.api !== 'openai-completions' && model.api !== 'openai-responses')
      return request(model, context, options)
    return request(model, context, { ...options, fetch: files.wrapFetch(options?.fetch ?? fetch) })
  }
}

/** Sends the images of requests to DeepSeek's own API as uploaded files, each uploaded once per account. */
export class DeepSeekImageFiles {
  readonly #folder: string
  readonly #uploads = new DeepSeekUploads()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Requests to anywhere else pass untouched. */
  wrapFetch(delegate: Fetch): Fetch {
    return async (input, init) => {
      if (!isModelRequest(input, init)) return delegate(input, init)
      const request = new Request(input, init)
      const send = withSignalOf(input, init, delegate)
      request.signal.throwIfAborted()
      let text: string
      let payload: Record<string, unknown>
      let parts: ImagePart[]
      try {
        text = await request.text()
        payload = parseObject(text)
        parts = collectImages(payload)
      } catch (error) {
        request.signal.throwIfAborted()
        return localError(error)
      }
      const incoming = { request, text, size: Buffer.byteLength(text) }
      if (parts.length > 0) return this.#sendImages(incoming, payload, parts, send)
      request.signal.throwIfAborted()
      if (incoming.size > DEEPSEEK_REQUEST_LIMIT) return localError(requestSizeError(incoming.size))
      return send(withBody(request, text))
    }
  }

  /** A file that DeepSeek lost is uploaded again, once. */
  async #sendImages(
    incoming: IncomingRequest,
    payload: Record<string, unknown>,
    parts: ImagePart[],
    delegate: Fetch,
  ): Promise<Response> {
    const { request } = incoming
    const { signal, headers } = request
    for (let isRetry = false; ; isRetry = true) {
      signal.throwIfAborted()
      let used: UsedFile[]
      let body: string
      try {
        used = await this.#replaceImages(parts, { headers, signal, delegate })
        body = JSON.stringify(payload)
        const size = Buffer.byteLength(body)
        if (size > DEEPSEEK_REQUEST_LIMIT) throw requestSizeError(size)
      } catch (error) {
        signal.throwIfAborted()
        if (!(error instanceof FilesUnavailableError)) return localError(error)
        const obstacle = inlineObstacle(incoming, parts)
        if (!obstacle) return delegate(withBody(request, incoming.text))
        const message = `${error.message} Inline fallback is unavailable. ${obstacle} All original content was retained locally.`
        return localError(new Error(message, { cause: error }))
      }
      const response = await delegate(withBody(request, body))
      const rejected = await rejectedFiles(response, used)
      signal.throwIfAborted()
      if (rejected.length === 0) return response
      try {
        await Promise.all(rejected.map(({ path, id }) => this.#uploads.expire(path, id)))
      } catch (error) {
        signal.throwIfAborted()
        return localError(error)
      }
      if (isRetry) return response
      await response.body?.cancel()
    }
  }

  /** Replaces the blocks only after every image has been uploaded. */
  async #replaceImages(parts: ImagePart[], request: ImageRequest): Promise<UsedFile[]> {
    const { headers, signal, delegate } = request
    const authorization = headers.get('authorization')
    if (!authorization) throw new Error("DeepSeek image upload requires the request's Authorization header.")
    const folder = join(this.#folder, accountFolder(authorization))
    const images = [...new Map(parts.map((part) => [part.hash, part])).values()]
    const found = await fileForEach(images, signal, async (image, limit) => {
      const path = join(folder, `${image.hash}.json`)
      const { id } = await this.#uploads.file(path, image, { authorization, delegate, signal: limit })
      return { hash: image.hash, path, id }
    })
    const ids = new Map(found.map(({ hash, id }) => [hash, id]))
    for (const { block, hash, responses } of parts) {
      delete block.image_url
      if (!responses) block.type = 'file'
      block.file_id = ids.get(hash)
    }
    return found.map(({ path, id }) => ({ path, id }))
  }
}

interface IncomingRequest {
  request: Request
  text: string
  size: number
}

function isModelRequest(input: string | URL | Request, init: RequestInit | undefined): boolean {
  const url = officialUrl(input instanceof Request ? input.url : String(input))
  return url !== undefined && MODEL_PATHS.has(url.pathname) && postsJson(input, init)
}

function parseObject(text: string): Record<string, unknown> {
  const value: unknown = JSON.parse(text)
  if (!isRecord(value)) throw new Error('DeepSeek request must be a JSON object.')
  return value
}

/** Accounts never share files, and the key itself is kept nowhere. */
function accountFolder(authorization: string) {
  return createHash('sha256').update(`${DEEPSEEK_ORIGIN}\n${authorization}`).digest('hex')
}

/** Why the images can't travel within the request; `undefined` when they can. */
function inlineObstacle({ size }: IncomingRequest, parts: ImagePart[]): string | undefined {
  if (size > DEEPSEEK_REQUEST_LIMIT)
    return `The complete original-image request is ${inMib(size)} MiB, exceeding the 48 MiB request limit.`
  return parts.some(({ bytes }) => bytes.length > INLINE_IMAGE_LIMIT)
    ? "An original image exceeds DeepSeek's 32 MiB inline image limit."
    : undefined
}

function requestSizeError(size: number) {
  return new Error(
    `DeepSeek request is ${inMib(size)} MiB; the limit is 48 MiB. Text/history is too large. No content was removed; the request was not sent.`,
  )
}

function inMib(bytes: number) {
  return (bytes / MIB).toFixed(2)
}

/** A synthetic error response, which the agent takes as a refusal with this reason and doesn't retry. */
function localError(error: unknown): Response {
  const reason = errorMessage(error)
  const code = 'brivalto_deepseek_image_transport'
  return Response.json(
    { error: { message: `Brivalto: ${reason}`, type: 'invalid_request_error', code } },
    { status: 400 },
  )
}
