/*
 * Talks to the cloud service that runs 3D jobs for a signed-in account: it verifies the account,
 * submits a job, asks for its status and downloads the result. The calls share one base address
 * and `fetch`, and each builds its authorization header from the account it is given. Plain calls
 * go through `#send`, which turns a refusal or a non-JSON answer into an error; status and
 * download use helpers that take a retry interval instead. Answers are checked only as far as this
 * code relies on them, so several fields reach the caller as `unknown`.
 */
import Type from 'typebox'
import { jsonCheck, type JsonCheck } from '#shared/core/json-check.ts'
import { isRecord } from '#shared/core/record.ts'
import type {
  CloudCatalog,
  CloudModel,
  CloudProvider,
  CloudQuota,
  CloudQuotaSnapshot,
} from '#shared/media/model3d/cloud-models.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import { NoAnswerError } from '../../requests/bounded-answer.ts'
import {
  endpoint,
  sendKeyed,
  streamKeyed,
  type KeyedRequest,
  type ProviderAnswer,
} from '../../requests/keyed-request.ts'
import { askStatus, untilDownloaded } from '../../requests/paid-task.ts'
import { readModel3DResult } from '../model3d.ts'

const GET_TIMEOUT = 70_000
const POST_TIMEOUT = 90_000
/**
 * `URL` keeps the brackets in the hostname of an IPv6 address, so a bare "::1" would not match.
 */
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** The signed-in account. A renewed token is written into this object, so that a long job goes on with it. */
export interface CloudAccount {
  token: string
  userId: string
}

export interface CloudJob {
  id: string
  /** "queued", "running", "succeeded"; any other value is an unsuccessful end. */
  status: unknown
  /**
   * Passed on unchecked, so the caller must make sure that it is a usable number before waiting by
   * it.
   */
  pollAfterMs: unknown
  message: string
}

/**
 * These checks cover the fields that an entry can't do without; other fields of an entry are not
 * looked at.
 */
const checkProvider = jsonCheck(
  Type.Object({ id: Type.String(), name: Type.String(), capabilities: Type.Array(Type.String()) }),
)
const checkModel = jsonCheck(
  Type.Object({ provider: Type.String(), id: Type.String(), name: Type.String(), capability: Type.String() }),
)
const checkQuota = jsonCheck(Type.Object({ provider: Type.String(), availability: Type.String() }))

/** The cloud's HTTP API. A refusal is a `Model3DGenerationError` with the cloud's status, silence a `NoAnswerError`. */
export class CloudApi {
  #apiUrl: string
  #request: typeof fetch
  #retryMs: number

  constructor(apiUrl: string, request: typeof fetch, retryMs: number) {
    const { protocol, hostname, username, password } = new URL(apiUrl)
    const isPrivate = protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname))
    if (!isPrivate || username || password)
      throw new Error('Cloud API must use HTTPS (or local development HTTP)')
    this.#apiUrl = apiUrl
    this.#request = request
    this.#retryMs = retryMs
  }

  /** The catalog and the quotas, proven to be this account's. */
  async verify(
    account: CloudAccount,
    signal: AbortSignal,
  ): Promise<{ catalog: CloudCatalog; snapshot: CloudQuotaSnapshot }> {
    const [{ body: catalog }, { body: snapshot }] = await Promise.all([
      this.#send(this.#keyed(account, '/v1/cloud/catalog'), signal),
      this.#send(this.#keyed(account, '/v1/me/quotas'), signal),
    ])
    const providers = usableEntries<CloudProvider>(catalog.providers, checkProvider)
    const models = usableEntries<CloudModel>(catalog.models, checkModel)
    const quotas = usableEntries<CloudQuota>(snapshot.quotas, checkQuota)
    // Another user's quotas or a missing list fail with 401, as a refused token would. Empty lists
    // are fine, and so are lists that lost malformed entries.
    if (snapshot.userId !== account.userId || !providers || !models || !quotas)
      throw new Model3DGenerationError('Could not verify the cloud account', 401)
    // Other snapshot fields are kept as they came; the checked values come last, so that they
    // replace the raw ones.
    return { catalog: { providers, models }, snapshot: { ...snapshot, userId: account.userId, quotas } }
  }

  async jobs(account: CloudAccount, signal: AbortSignal): Promise<unknown> {
    return (await this.#send(this.#keyed(account, '/v1/cloud/jobs'), signal)).json
  }

  /** The cloud makes one job of all submissions with the same idempotency key. */
  async submit(
    account: CloudAccount,
    { key, json }: { key: string; json: object },
    signal: AbortSignal,
  ): Promise<CloudJob> {
    const { url, headers } = this.#keyed(account, '/v1/cloud/3d/jobs')
    const answer = await this.#send(
      { url, headers: { ...headers, 'idempotency-key': key }, json, timeoutMs: POST_TIMEOUT },
      signal,
    )
    const { id } = answer.body
    // Without an id the job can't be followed, though the cloud may have made it. Submitting again
    // with the same key leads to that job and not to a second one.
    if (typeof id !== 'string' || !id) throw new NoAnswerError('The answer names no job', false)
    return cloudJob(id, answer)
  }

  async job(account: CloudAccount, id: string, signal: AbortSignal): Promise<CloudJob> {
    const answer = await askStatus(
      this.#request,
      { ...this.#keyed(account, jobPath(id)), timeoutMs: GET_TIMEOUT, retryMs: this.#retryMs },
      signal,
    )
    // `askStatus` can return a refusal as an ordinary answer, so it has to be turned into an error
    // here.
    if (!answer.ok) throw refusal(answer.status, answer.json)
    return cloudJob(id, answer)
  }

  async result(account: CloudAccount, id: string, signal: AbortSignal): Promise<Buffer> {
    // Reads the body as a model only on success. A refusal's body may not be JSON, and then its
    // status alone is kept.
    const read = async (response: Response) => {
      const { ok, status } = response
      if (ok) return { status, bytes: await readModel3DResult(response) }
      return { status, json: await response.json().catch(() => undefined) }
    }
    // The header is built inside the function, so a repeated attempt takes the token that the
    // account holds by then.
    const download = () =>
      streamKeyed(this.#request, this.#keyed(account, `${jobPath(id)}/result`), read, signal)
    const { status, bytes, json } = await untilDownloaded(download, this.#retryMs, signal)
    // Missing bytes mean a refusal. An empty `Buffer` would still be truthy, so size plays no part
    // here.
    if (!bytes) throw refusal(status, json)
    return bytes
  }

  #keyed({ token }: CloudAccount, path: string): KeyedRequest {
    return { url: endpoint(this.#apiUrl, path), headers: { authorization: `Bearer ${token}` } }
  }

  async #send(request: KeyedRequest, signal: AbortSignal): Promise<ProviderAnswer> {
    // The request is spread after the default, so its own timeout wins: `submit` waits up to 90
    // seconds, the other calls here 70.
    const answer = await sendKeyed(this.#request, { timeoutMs: GET_TIMEOUT, ...request }, signal)
    // Refusals are handled before the JSON check, so one with an HTML body keeps its status.
    if (!answer.ok) throw refusal(answer.status, answer.json)
    // A hotel's sign-in page answers 200 too, and must not end the session.
    if (answer.json === undefined) throw new NoAnswerError('The answer is not JSON', false)
    return answer
  }
}

function jobPath(id: string) {
  // Encoding keeps an id within one path segment: "a/b" becomes "a%2Fb" and can't address another
  // route.
  return `/v1/cloud/jobs/${encodeURIComponent(id)}`
}

function cloudJob(id: string, answer: ProviderAnswer): CloudJob {
  const { status, pollAfterMs, message } = answer.body
  // The message comes from outside and may be shown or logged, so keys are taken out of it;
  // anything but a string becomes empty.
  return { id, status, pollAfterMs, message: typeof message === 'string' ? answer.withoutKeys(message) : '' }
}

/** A refused redirect counts as 502: a route can't answer with its status. */
function refusal(status: number, json: unknown) {
  const message = isRecord(json) && typeof json.message === 'string' && json.message
  // A 302 becomes 502 and a 404 stays 404. An empty or missing message gives the general text.
  return new Model3DGenerationError(message || 'Free cloud request failed', status < 400 ? 502 : status)
}

/** `undefined` for what isn't a list. One malformed entry is left out, so that it can't break every provider list. */
function usableEntries<Entry>(list: unknown, check: JsonCheck<Partial<Entry>>): Entry[] | undefined {
  // Callers can tell the two apart: `{}` gives `undefined`, while a list with only malformed
  // entries gives `[]`.
  return Array.isArray(list) ? list.filter((entry) => check(entry).value) : undefined
}
