import { trimmedText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { LONGEST_WAIT_MS } from '../../agent/agent-errors/requested-wait.ts'
import { keepingKeys, withoutKeys } from '../../core/network/keeping-keys.ts'
import { sendingMs } from '../../core/network/sending-time.ts'
import { WITHOUT_TIMEOUTS } from '../../core/network/without-timeouts.ts'
import { MediaError } from '../media-error.ts'
import { NoAnswerError, readAnswer, watched, withinTimeout } from './bounded-answer.ts'
import { throttleWait, waitOutThrottle } from './throttle.ts'

const MAX_ANSWER_BYTES = 16 * 1024 * 1024
/** Set for every request with a body, since `fetch` takes a long upload for silence. */
const ORDER_TIMEOUT_MS = 5 * 60_000
/** A gateway has stopped waiting. The provider behind it works on, and bills. */
const GATEWAY_TIMEOUTS = [504, 524]

/** Where a provider's requests go, and how they are signed. */
export interface MediaConnection {
  baseUrl: string
  apiKey: string
  headers?: Record<string, string>
  /** "none" sends no key. */
  authentication?: 'api_key' | 'none'
  /** Sends the key in this header instead of as a bearer token. */
  apiKeyHeader?: string
}

export interface KeyedRequest {
  url: string | URL
  /** POST when there is a body, else GET. */
  method?: string
  headers: Record<string, string>
  /** Sent as JSON, with its content type. */
  json?: unknown
  body?: RequestInit['body']
  /** The longest silence, beside what sending the body takes. */
  timeoutMs?: number
  /** The largest answer; 16 MiB by default. */
  maxBytes?: number
  /** "error" counts a redirect as no answer instead of as a refusal. */
  redirect?: 'error'
  /** Gives a throttled answer back at once, for a caller that waits itself. */
  returnsThrottled?: boolean
  /** Nobody is billed for it, though it has a body. */
  isFree?: boolean
}

/** A provider's whole answer. In a refusal the request's keys are already removed. */
export class ProviderAnswer {
  readonly ok: boolean
  readonly status: number
  readonly headers: Headers
  readonly bytes: Buffer
  #sentHeaders: Headers
  #parsed: { value: unknown } | undefined

  constructor({ ok, status, headers }: Response, bytes: Buffer, sentHeaders: Headers) {
    this.ok = ok
    this.status = status
    this.headers = headers
    this.bytes = bytes
    this.#sentHeaders = sentHeaders
  }

  /** `undefined` when the body isn't JSON. */
  get json(): unknown {
    return (this.#parsed ??= { value: parseJson(this.bytes.toString()) }).value
  }

  /** The JSON object; empty for any other body. */
  get body(): Record<string, unknown> {
    return isRecord(this.json) ? this.json : {}
  }

  /** The body's `error`, as a text or an object's `message`; empty when it has none. */
  get errorText(): string {
    const { error } = this.body
    return this.withoutKeys(trimmedText(isRecord(error) ? error.message : error))
  }

  /** For any other text of a successful answer that is going to be shown, such as why a task failed. */
  withoutKeys(text: string): string {
    return withoutKeys(text, this.#sentHeaders)
  }
}

/**
 * Sends a request that carries a key, once; one with a body also after each refusal that waiting helps against. It
 * follows no redirect: that comes back as a refusal with the redirect's status. Throws the signal's reason when
 * cancelled, else `NoAnswerError` or `AnswerTooLargeError`.
 */
export function sendKeyed(
  request: typeof fetch,
  keyed: KeyedRequest,
  signal?: AbortSignal,
): Promise<ProviderAnswer> {
  return streamKeyed(
    request,
    keyed,
    async (response, sentHeaders) => {
      const bytes = await readAnswer(response, keyed.maxBytes ?? MAX_ANSWER_BYTES)
      return new ProviderAnswer(response, bytes, sentHeaders)
    },
    signal,
  )
}

/** Like `sendKeyed`, for a caller that reads and bounds the body itself. A `MediaError` of `read` passes unchanged. */
export async function streamKeyed<Result>(
  request: typeof fetch,
  keyed: KeyedRequest,
  read: (response: Response, sentHeaders: Headers) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  for (let waitedMs = 0; ;) {
    const returnsThrottled = keyed.returnsThrottled || waitedMs > LONGEST_WAIT_MS
    const answer = await exchange(request, { ...keyed, returnsThrottled, waitedMs }, read, signal)
    if ('result' in answer) return answer.result
    await waitOutThrottle(answer.waitMs, signal)
    waitedMs += answer.waitMs
  }
}

function exchange<Result>(
  request: typeof fetch,
  keyed: KeyedRequest & { waitedMs: number },
  read: (response: Response, sentHeaders: Headers) => Promise<Result>,
  signal?: AbortSignal,
): Promise<{ result: Result } | { waitMs: number }> {
  const { url, method, json, body: raw, timeoutMs, redirect, returnsThrottled, waitedMs } = keyed
  const body = json === undefined ? raw : JSON.stringify(json)
  const limitMs = body === undefined ? timeoutMs : (timeoutMs ?? ORDER_TIMEOUT_MS) + sendingMs(body)
  return withinTimeout(limitMs, signal, async (limit, moved) => {
    const headers = checkedHeaders(keyed.headers)
    if (json !== undefined) headers.set('content-type', 'application/json')
    const init = {
      method: method ?? (body === undefined ? 'GET' : 'POST'),
      headers,
      body,
      signal: limit,
      ...(limitMs !== undefined && WITHOUT_TIMEOUTS),
    }
    const response = watched(await keepingKeys(request)(url, init), moved)
    if (redirect === 'error' && !response.ok && response.status < 400)
      throw new Error('The request was redirected')
    if (body !== undefined && GATEWAY_TIMEOUTS.includes(response.status)) {
      await response.body?.cancel()
      throw new NoAnswerError(undefined, true)
    }
    const mayWait = body !== undefined && !returnsThrottled && response.status === 429
    const waitMs = mayWait ? throttleWait(response, await response.clone().text(), waitedMs) : undefined
    return waitMs === undefined ? { result: await read(response, headers) } : { waitMs }
  }).catch((error: unknown) => {
    if (error instanceof NoAnswerError) error.isOrder = !keyed.isFree && body !== undefined
    throw error
  })
}

/** The connection's own headers, then its key. Names are in lower case, so that a later one replaces an earlier one. */
export function keyHeaders(connection: MediaConnection): Record<string, string> {
  const { apiKey, headers = {}, authentication, apiKeyHeader } = connection
  const own = Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
  if (authentication === 'none') return own
  return apiKeyHeader ? { ...own, [apiKeyHeader]: apiKey } : { ...own, authorization: `Bearer ${apiKey}` }
}

/** `path` under a base address, with or without its last slash. */
export function endpoint(baseUrl: string, path: string): string {
  return baseUrl.replace(/\/$/, '') + path
}

function checkedHeaders(headers: Record<string, string>) {
  try {
    return new Headers(headers)
  } catch {
    // The platform's own message quotes the value, which may be the key.
    throw new MediaError("The provider's API key or headers contain characters that can't be sent", 503)
  }
}
