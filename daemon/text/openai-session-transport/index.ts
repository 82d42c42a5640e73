import type { Dispatcher } from 'undici'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { peekJson, postsJson, withHeader, withSignalOf } from '../json-request.ts'
import {
  isRejectedOpenAIFileError,
  openAIRequestScope,
  rejectedOpenAIFiles,
  type OpenAISessionFiles,
} from '../openai-session-files.ts'
import type { UsedFile } from '../provider-files/file-records.ts'
import {
  ImageBudgetError,
  localImageError,
  MODEL_REQUEST_HIGH_BYTES,
} from '../session-images/image-budget.ts'
import type { ImageScope, SessionImages } from '../session-images/index.ts'
import { continuationOf, continued, type Continuation, type ResponsesBody } from './continuation.ts'
import {
  isOfficialOpenAIResponses,
  isResponsesEndpoint,
  prefersResponsesWebSocket,
  type TransportChoice,
} from './endpoints.ts'
import {
  createResponseSocket,
  isOpen,
  opened,
  type ResponseSocket,
  type SocketFactory,
} from './response-socket.ts'
import { answerOverSocket, RESPONSE_TRANSPORT_HEADER } from './socket-answer.ts'
import { ConnectionError, SocketError } from './socket-errors.ts'

/** How long requests go over HTTP after a connection failed, and inline after an upload failed. */
const FALLBACK_MS = 5 * 60_000
/** OpenAI closes a socket after an hour. */
const MAX_SOCKET_AGE = 55 * 60_000
const IDLE_CLOSE = 2 * 60_000
const CONNECT_TIMEOUT = 15_000
const IDLE_TIMEOUT = 120_000
const MAX_ATTEMPTS = 4
const SIZE_CODES = new Set<unknown>([
  '1009',
  'request_too_large',
  'request_size_exceeded',
  'payload_too_large',
])
/** Error codes for a continuation that the provider has forgotten. The full request then succeeds. */
const LOST_CONTINUATION = new Set<unknown>([
  'previous_response_not_found',
  'websocket_connection_limit_reached',
])
/** Only platform keys may upload files, not the credentials of a sign-in. */
const PLATFORM_KEY = /^bearer\s+sk-/i

type Fetch = typeof fetch

interface TransportOptions extends TransportChoice {
  /** The only address that is handled. */
  endpoint?: string
  cacheRetention?: string
  /** 0 disables the timeout. */
  connectTimeoutMs?: number
  /** The longest gap between two events; 0 disables the timeout. */
  timeoutMs?: number
}

/** One model request on its way. */
interface Outgoing {
  request: Request
  body: ResponsesBody
  delegate: Fetch
  options: TransportOptions
  scope: ImageScope
}

/** An answer, or what to change before the next attempt. */
type Attempt = Response | 'again' | 'smaller'

/** Carries a session's Responses requests over one WebSocket, and over HTTP when that doesn't work. */
export class OpenAISessionTransport {
  readonly #images: SessionImages
  readonly #files: Pick<OpenAISessionFiles, 'replace' | 'invalidate'>
  readonly #createSocket: SocketFactory
  #socket: ResponseSocket | undefined
  #openedAt = 0
  #isBusy = false
  #idleTimer: NodeJS.Timeout | undefined
  /** Address and credentials that the connection belongs to. */
  #scope = ''
  #dispatcher: Dispatcher | undefined
  #continuation: Continuation | undefined
  #pendingResponse: { body: ResponsesBody; responseId: string } | undefined
  #fallbackUntil = 0
  #filesUnavailableUntil = 0
  #invalidations: Promise<unknown> = Promise.resolve()

  constructor(
    images: SessionImages,
    files: Pick<OpenAISessionFiles, 'replace' | 'invalidate'>,
    createSocket = createResponseSocket,
  ) {
    this.#images = images
    this.#files = files
    this.#createSocket = createSocket
  }

  /** Wraps `fetch` for one request of the agent framework. Anything but a Responses request passes through. */
  wrapFetch(delegate: Fetch, options: TransportOptions): Fetch {
    return async (input, init) => {
      const url = input instanceof Request ? input.url : String(input)
      if (!isResponsesEndpoint(url) || (options.endpoint !== undefined && url !== options.endpoint))
        return delegate(input, init)
      if (!postsJson(input, init)) return delegate(input, init)
      const request = new Request(input, init)
      const text = await request.text()
      const body = parseBody(text)
      if (!body) return localImageError(new ImageBudgetError())
      await this.#invalidations
      await this.#enterScope(request)
      request.signal.throwIfAborted()
      const scope = isOfficialOpenAIResponses(url) ? 'openai-inline' : 'inline'
      const send = withSignalOf(input, init, delegate)
      return this.#send({ request, body, delegate: send, options, scope }, text)
    }
  }

  /** The answer's message was read to its end, and `output` is how the next request will repeat it. */
  complete(responseId: string | undefined, output: readonly unknown[]) {
    const pending = this.#pendingResponse
    if (!pending || pending.responseId !== responseId) return
    this.#pendingResponse = undefined
    this.#continuation = continuationOf(pending.body, pending.responseId, output)
  }

  dispose() {
    clearTimeout(this.#idleTimer)
    const socket = this.#socket
    this.#socket = undefined
    this.#continuation = undefined
    this.#pendingResponse = undefined
    this.#isBusy = false
    socket?.close(1000, 'session_reset')
  }

  /** Makes the next request start afresh, unless another one is streaming over the socket. */
  reset() {
    if (!this.#isBusy) this.dispose()
  }

  /** A connection is never used with other credentials or past another proxy than it was made for. */
  async #enterScope(request: Request) {
    const { getGlobalDispatcher } = await import('undici')
    const scope = `${request.url}\n${openAIRequestScope(request.headers)}`
    const dispatcher = getGlobalDispatcher()
    if (scope === this.#scope && dispatcher === this.#dispatcher) return
    this.dispose()
    this.#scope = scope
    this.#dispatcher = dispatcher
    this.#fallbackUntil = 0
    this.#filesUnavailableUntil = 0
  }

  /** An attempt mutates its body, so each one parses the text again. */
  async #send(outgoing: Outgoing, text: string): Promise<Response> {
    const { request, scope } = outgoing
    let reduce = false
    let mayRecoverFiles = true
    for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
      const body = attempt === 1 ? outgoing.body : (parseBody(text) ?? {})
      const used = await this.#uploadImages(outgoing, body)
      let answer: Attempt
      try {
        this.#images.applyOmissions(body, scope)
        answer = await this.#attempt({ ...outgoing, body }, used, reduce, attempt === 1)
      } catch (error) {
        request.signal.throwIfAborted()
        if (error instanceof ImageBudgetError) return localImageError(error)
        throw error
      }
      if (answer === 'again') continue
      if (answer === 'smaller') {
        reduce = true
        continue
      }
      if (mayRecoverFiles && (await rejectedOpenAIFiles(answer, used))) {
        mayRecoverFiles = false
        await answer.body?.cancel()
        await this.#files.invalidate(used)
        this.reset()
      } else if (await isSizeRefusal(answer)) {
        if (reduce) return withHeader(answer, 'x-should-retry', 'false')
        reduce = true
        await answer.body?.cancel()
        this.reset()
      } else return answer
    }
    return localImageError(new ImageBudgetError())
  }

  /** Puts files in place of images where that is allowed; a failure leaves the images as they are. */
  async #uploadImages({ request, delegate, scope }: Outgoing, body: ResponsesBody): Promise<UsedFile[]> {
    const { headers, signal } = request
    const mayUpload =
      scope === 'openai-inline' &&
      PLATFORM_KEY.test(headers.get('authorization') ?? '') &&
      Date.now() >= this.#filesUnavailableUntil
    if (!mayUpload) return []
    try {
      return await this.#files.replace(body, headers, delegate, signal)
    } catch {
      signal.throwIfAborted()
      this.#filesUnavailableUntil = Date.now() + FALLBACK_MS
      return []
    }
  }

  async #attempt(
    outgoing: Outgoing,
    used: readonly UsedFile[],
    reduce: boolean,
    isFirst: boolean,
  ): Promise<Attempt> {
    const { request, options } = outgoing
    const takesSocket =
      prefersResponsesWebSocket(request.url, options) && Date.now() >= this.#fallbackUntil && !this.#isBusy
    if (!takesSocket) {
      this.reset()
      return this.#overHttp(outgoing, reduce)
    }
    const message = this.#socketMessage(outgoing, reduce)
    if (Buffer.byteLength(message) > MODEL_REQUEST_HIGH_BYTES) throw new ImageBudgetError()
    try {
      return await this.#overSocket(outgoing, message, used)
    } catch (error) {
      request.signal.throwIfAborted()
      this.reset()
      if (!(error instanceof SocketError)) {
        this.#fallbackUntil = Date.now() + FALLBACK_MS
        return this.#overHttp(outgoing, reduce)
      }
      if (isFirst && LOST_CONTINUATION.has(error.code)) return 'again'
      if (!reduce && (error.status === 413 || SIZE_CODES.has(error.code))) return 'smaller'
      return refusalResponse(error)
    }
  }

  /** What goes over the socket: only the new part where the provider has the rest. */
  #socketMessage({ body, options, scope }: Outgoing, reduce: boolean): string {
    const isFresh = isOpen(this.#socket) && Date.now() - this.#openedAt < MAX_SOCKET_AGE
    if (!isFresh) this.dispose()
    const delta = keepsContinuation(options) ? continued(body, this.#continuation) : undefined
    if (!delta) this.#continuation = undefined
    const hasOmitted = this.#images.budget(delta ?? body, scope, reduce)
    if (!delta) return createMessage(body)
    if (!hasOmitted) return createMessage(delta)
    // The provider would still have the images that were left out.
    this.dispose()
    this.#images.budget(body, scope)
    return createMessage(body)
  }

  async #overSocket(outgoing: Outgoing, message: string, used: readonly UsedFile[]): Promise<Response> {
    const { request, body, options } = outgoing
    this.#isBusy = true
    clearTimeout(this.#idleTimer)
    let socket: ResponseSocket
    try {
      socket = await this.#connect(request, options.connectTimeoutMs ?? CONNECT_TIMEOUT)
    } catch (error) {
      this.#isBusy = false
      throw error
    }
    return answerOverSocket({
      socket,
      message,
      signal: request.signal,
      idleTimeout: options.timeoutMs ?? IDLE_TIMEOUT,
      rejectsFiles: (failure) => isRejectedOpenAIFileError(failure, used),
      onFilesRejected: () => {
        this.#invalidations = this.#invalidations.then(() => this.#files.invalidate(used)).catch(() => {})
      },
      onCompleted: (responseId) => {
        if (responseId && keepsContinuation(options)) this.#pendingResponse = { body, responseId }
      },
      onIncomplete: () => {
        this.#continuation = undefined
        this.#pendingResponse = undefined
      },
      onEnd: (error) => this.#ended(socket, request.signal, error),
    })
  }

  #ended(socket: ResponseSocket, signal: AbortSignal, error: unknown) {
    if (socket !== this.#socket) return // closed on purpose
    if (error instanceof ConnectionError && !signal.aborted) this.#fallbackUntil = Date.now() + FALLBACK_MS
    this.#isBusy = false
    if (error !== undefined) return this.dispose()
    this.#idleTimer = setTimeout(() => this.dispose(), IDLE_CLOSE)
    this.#idleTimer.unref()
  }

  async #connect(request: Request, timeout: number): Promise<ResponseSocket> {
    if (isOpen(this.#socket)) return this.#socket
    const headers = new Headers(request.headers)
    for (const name of ['content-length', 'content-type', 'accept', 'connection']) headers.delete(name)
    const url = request.url.replace(/^http/, 'ws')
    const socket = await this.#createSocket(url, Object.fromEntries(headers))
    this.#socket = socket
    await opened(socket, request.signal, timeout)
    this.#openedAt = Date.now()
    return socket
  }

  async #overHttp({ request, body, delegate, scope }: Outgoing, reduce: boolean): Promise<Response> {
    this.#images.budget(body, scope, reduce)
    const { previous_response_id: _, ...whole } = body
    const headers = new Headers(request.headers)
    headers.delete('content-length')
    const answer = await delegate(request.url, {
      method: 'POST',
      headers,
      body: JSON.stringify(whole),
      redirect: scope === 'openai-inline' ? 'error' : request.redirect,
    })
    return withHeader(answer, RESPONSE_TRANSPORT_HEADER, 'sse')
  }
}

function parseBody(text: string): ResponsesBody | undefined {
  const body = parseJson(text)
  return isRecord(body) ? body : undefined
}

function keepsContinuation({ transport, cacheRetention }: TransportOptions) {
  return transport !== 'websocket' && cacheRetention !== 'none'
}

function createMessage(body: ResponsesBody): string {
  const { stream: _, background: __, ...message } = body
  return JSON.stringify({ ...message, type: 'response.create' })
}

/** With a status the agent sees a refusal; without one, a broken stream, which it may retry. */
function refusalResponse(error: SocketError): Response {
  const { status, code, reason: message } = error
  const header = { [RESPONSE_TRANSPORT_HEADER]: 'websocket' }
  if (status === undefined) {
    const body = new ReadableStream({ start: (controller) => controller.error(error) })
    return new Response(body, { headers: { ...header, 'content-type': 'text/event-stream' } })
  }
  return Response.json(
    { error: { ...(code && { code }), message } },
    { status, headers: { ...header, 'x-should-retry': 'false' } },
  )
}

async function isSizeRefusal(answer: Response): Promise<boolean> {
  if (answer.status !== 400) return answer.status === 413
  const body = await peekJson(answer)
  return isRecord(body) && isRecord(body.error) && SIZE_CODES.has(body.error.code)
}
