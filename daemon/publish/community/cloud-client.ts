import type { JsonCheck } from '#shared/core/json-check.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import { NO_COMMUNITY } from '#shared/publish/publish-v1.ts'
import { networkReason } from '../../core/network/network-reason.ts'
import { silenceLimit } from '../../core/network/silence-limit.ts'
import { WITHOUT_TIMEOUTS } from '../../core/network/without-timeouts.ts'
import { LOCAL_CLOUD_API_URL } from '../../media/model3d/cloud-models/index.ts'
import { RemotePublishError } from '../errors.ts'
import { FileUpload } from './file-upload.ts'

export interface CloudOptions {
  /** Without one, requests go to a development cloud on this computer. */
  apiUrl?: string
  fetch?: typeof fetch
  /** Aborts every request, when the service closes. */
  signal?: AbortSignal
}

export interface CloudRequest {
  method?: 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  token?: string
  /** Sent as JSON, unless it is an upload. */
  body?: object
  idempotencyKey?: string
  /** Never retried: for a request that the cloud would carry out twice. */
  once?: boolean
  signal?: AbortSignal
  /** Told how many bytes of an upload's file have left. A second attempt begins anew. */
  onSent?: (bytes: number) => void
}

const REQUEST_TIMEOUT_MS = 60_000
/** Without progress: on a slow line the largest game takes a quarter of an hour. */
const UPLOAD_TIMEOUT_MS = 10 * 60_000
const RETRIED_STATUSES = [502, 503, 504]

/** HTTP to the cloud API, with one retry. Every failure is a `RemotePublishError`. */
export class CloudClient {
  #options: CloudOptions

  constructor(options: CloudOptions) {
    this.#options = options
  }

  async json<Answer>(path: string, check: JsonCheck<Answer>, request: CloudRequest = {}): Promise<Answer> {
    const answer = parseAnswer(await this.send(path, request))
    const { value, problem } =
      answer === undefined ? { value: undefined, problem: 'it is not JSON' } : check(answer)
    if (problem === undefined) return value!
    const message = `The publish service gave an unexpected answer: ${problem}`
    throw withCode('publish_answer_invalid', new RemotePublishError(message))
  }

  /** Returns the body of a successful answer. */
  async send(path: string, request: CloudRequest = {}): Promise<Buffer> {
    const attempt = () => this.#attempt(path, request)
    const attemptTwice = async () => {
      const first = await attempt().catch(() => undefined)
      if (first && !RETRIED_STATUSES.includes(first.status)) return first
      const second = await attempt()
      // The first attempt may have deleted it, and only its answer was lost. A 404 of the cloud's own is JSON.
      const isGone =
        request.method === 'DELETE' && second.status === 404 && isRecord(parseAnswer(second.body))
      return isGone ? { ...second, ok: true } : second
    }
    const { ok, status, body } = await (request.once ? attempt() : attemptTwice()).catch((error: unknown) => {
      throw this.#unreachable(error)
    })
    if (!ok) throw refusal(status, parseAnswer(body))
    return body
  }

  async #attempt(path: string, { method, token, body, idempotencyKey, signal, onSent }: CloudRequest) {
    const { apiUrl = LOCAL_CLOUD_API_URL, fetch: send = fetch, signal: closing } = this.#options
    const isUpload = body instanceof FileUpload
    const limit = silenceLimit(isUpload ? UPLOAD_TIMEOUT_MS : REQUEST_TIMEOUT_MS)
    const progress = (bytes: number) => {
      limit.moved()
      onSent?.(bytes)
    }
    const signals = [closing, signal, limit.signal].filter((each) => each !== undefined)
    const response = await send(apiUrl.replace(/\/$/, '') + path, {
      method,
      headers: {
        ...(token && { authorization: `Bearer ${token}` }),
        ...(idempotencyKey && { 'idempotency-key': idempotencyKey }),
        ...(isUpload ? body.headers : body && { 'content-type': 'application/json' }),
      },
      signal: AbortSignal.any(signals),
      ...(isUpload ? uploadOptions(body.body(progress)) : body && { body: JSON.stringify(body) }),
    })
    return { ok: response.ok, status: response.status, body: Buffer.from(await response.arrayBuffer()) }
  }

  #unreachable(error: unknown) {
    if (this.#options.apiUrl === undefined)
      return new RemotePublishError(
        'This copy of Brivalto is not connected to a community.',
        502,
        NO_COMMUNITY,
      )
    const reason = networkReason(error)
    const message = `Could not reach the publish service${reason && `: ${reason}`}`
    return withCode('publish_unreachable', new RemotePublishError(message))
  }
}

function uploadOptions(body: AsyncIterable<Uint8Array>): RequestInit {
  const options = { ...WITHOUT_TIMEOUTS, body, duplex: 'half', redirect: 'error', window: null }
  return options as unknown as RequestInit
}

/** `undefined` when the body is not JSON. A member that is `null` counts as absent. */
function parseAnswer(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString(), (_key, value: unknown) => value ?? undefined)
  } catch {
    return undefined
  }
}

/** The "/v1" paths answer `{ error: { code, message } }`, the "/api" paths `{ error: code, message }`. */
function refusal(status: number, answer: unknown) {
  const fields = isRecord(answer) ? answer : {}
  const { code, message } = isRecord(fields.error)
    ? fields.error
    : { code: fields.error, message: fields.message }
  const errorStatus = status >= 400 ? status : 502
  if (typeof message === 'string' && message)
    return new RemotePublishError(message, errorStatus, typeof code === 'string' ? code : undefined)
  const error = new RemotePublishError(`Publish service returned ${status}`, errorStatus)
  return typeof code === 'string'
    ? Object.assign(error, { code })
    : withCode('publish_refused', error, { status })
}
