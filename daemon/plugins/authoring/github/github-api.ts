import { errorMessageWithCause } from '#shared/core/network-errors.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { readLimited } from '../../../core/network/read-limited.ts'
import { sendingMs } from '../../../core/network/sending-time.ts'
import { WITHOUT_TIMEOUTS } from '../../../core/network/without-timeouts.ts'

/** Beside sending the body. */
const REQUEST_TIMEOUT_MS = 30_000
/** A listing of 100,000 files, which is the most that GitHub gives, takes about 30 MB. */
const ANSWER_MAX_BYTES = 64 * 1024 * 1024

export interface GitHubOptions {
  /** The OAuth app's client id. It is public; without it nobody can sign in. */
  clientId: string | undefined
  /** Where people sign in, and the REST API. Neither ends with a slash. */
  webAddress: string
  apiAddress: string
  fetch: typeof fetch
  wait: (milliseconds: number, signal?: AbortSignal) => Promise<void>
}

export class GitHubError extends RequestError {
  constructor(message: string, statusCode = 502, options?: ErrorOptions) {
    super(statusCode, message, {}, options)
  }
}

/** GitHub no longer accepts the person's token. */
export class GitHubSignInError extends GitHubError {
  constructor() {
    super('Your GitHub sign-in has expired or was revoked. Sign in to GitHub again.', 409)
  }
}

export interface GitHubAnswer {
  status: number
  data: Record<string, unknown>
}

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** GitHub's REST API with one person's token. */
export class GitHubApi {
  readonly #token: string
  readonly #options: Pick<GitHubOptions, 'apiAddress' | 'fetch'>

  constructor(token: string, options: Pick<GitHubOptions, 'apiAddress' | 'fetch'>) {
    this.#token = token
    this.#options = options
  }

  /** The data of a request that must succeed. */
  async ask(method: Method, path: string, body?: object): Promise<Record<string, unknown>> {
    return this.check(method, path, await this.request(method, path, body))
  }

  /** `undefined` when there is no such thing. Every other failure throws: it says nothing about what exists. */
  async find(path: string): Promise<Record<string, unknown> | undefined> {
    const answer = await this.request('GET', path)
    return answer.status === 404 ? undefined : this.check('GET', path, answer)
  }

  check(method: Method, path: string, { status, data }: GitHubAnswer): Record<string, unknown> {
    if (status < 300) return data
    const [address] = this.#address(path).split('?')
    const reason = typeof data.message === 'string' ? data.message : `HTTP ${status}`
    throw new GitHubError(`GitHub refused ${method} ${address}: ${reason}`)
  }

  /** `path` may also be a whole address that GitHub gave. Bytes are sent as a ZIP archive, the rest as JSON. */
  async request(method: Method, path: string, body?: object): Promise<GitHubAnswer> {
    const isArchive = body instanceof Uint8Array
    const sent = isArchive ? (body as Uint8Array<ArrayBuffer>) : body && JSON.stringify(body)
    const response = await reach(
      this.#options.fetch(this.#address(path), {
        method,
        headers: {
          accept: 'application/vnd.github+json',
          'x-github-api-version': '2022-11-28',
          'user-agent': 'Brivalto',
          authorization: `Bearer ${this.#token}`,
          ...(body && { 'content-type': isArchive ? 'application/zip' : 'application/json' }),
        },
        body: sent,
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS + sendingMs(sent)),
        ...WITHOUT_TIMEOUTS,
      }),
    )
    if (response.status === 401) throw new GitHubSignInError()
    return { status: response.status, data: await readAnswer(response) }
  }

  #address(path: string) {
    return path.startsWith('/') ? this.#options.apiAddress + path : path
  }
}

export function reach(sent: Promise<Response>): Promise<Response> {
  return sent.catch(unreachable)
}

/** Empty when the body isn't a JSON object. */
export async function readAnswer(response: Response): Promise<Record<string, unknown>> {
  return asRecord(parseJson((await readLimited(response, ANSWER_MAX_BYTES).catch(unreachable)).toString()))
}

function unreachable(cause: unknown): never {
  throw new GitHubError(`Couldn't reach GitHub: ${errorMessageWithCause(cause)}`, 502, { cause })
}

/** Whether GitHub refused to make something because it is there already. */
export function alreadyExists({ status, data }: GitHubAnswer): boolean {
  const isSo = ({ code, message }: Record<string, unknown>) =>
    code === 'already_exists' || String(message).includes('already exists')
  return status === 422 && asList(data.errors).map(asRecord).some(isSo)
}
