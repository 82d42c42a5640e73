import { randomBytes } from 'node:crypto'
import { request, type IncomingMessage } from 'node:http'
import { isAbsolute } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { asText, optionalText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord, isRecord } from '#shared/core/record.ts'
import { redactCredentials } from '#shared/core/redaction/redact-credentials.ts'
import { MAX_LINE_BYTES } from '../../core/processes/line-reader.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { AgentRuntimeCompatibilityError, checkRuntimeVersionRequirement } from '../compatibility.ts'
import { AgentProcess, processFailure } from '../processes/process.ts'
import { readEvents, TOO_LARGE } from './event-stream.ts'

const SERVE = ['serve', '--stdio', '--hostname', '127.0.0.1', '--port', '0']
const ADDRESS = /^http:\/\/127\.0\.0\.1:\d+$/
/** On a slow line the first start takes a while: it fetches the person's plugins. */
const START_TIMEOUT_MS = 120_000
const REQUEST_TIMEOUT_MS = 30_000
const AGENTS_WAIT_MS = 5000
const AGENTS_POLL_INTERVAL_MS = 50
/** A dying server's sockets close just before its exit is reported, and only the exit tells why. */
const EXIT_NOTICE_MS = 250
const MAX_REFUSAL_TEXT = 500
/** This route's answer holds the providers' API keys, so no error quotes it. */
const CATALOG_ROUTE = '/model'

export class OpenCodeHttpError extends Error {
  readonly status: number

  constructor(route: string, status: number, body: string) {
    super(`OpenCode refused ${route}: ${body.slice(0, MAX_REFUSAL_TEXT) || status}`)
    this.status = status
  }
}

interface Launch {
  binaryPath: string
  workspacePath: string
  env: Record<string, string>
  processDirectory?: string
}

interface Handlers {
  event?(event: Record<string, unknown>): void
  /** Called once, when the server has ended other than through `stop`. */
  lost?(failure: string): void
}

/** One OpenCode server: its process, its requests and its event stream. */
export class OpenCodeServer {
  readonly #workspacePath: string
  readonly #handlers: Handlers
  readonly #process: AgentProcess
  readonly #auth: string
  readonly #secrets: string[]
  readonly #address = Promise.withResolvers<string | undefined>()
  /** Ends the stream and every pending request. */
  readonly #events = new AbortController()
  #url: string | undefined

  constructor({ binaryPath, workspacePath, env, processDirectory }: Launch, handlers: Handlers = {}) {
    const password = randomBytes(24).toString('base64url')
    const credentials = Buffer.from(`opencode:${password}`).toString('base64')
    this.#auth = `Basic ${credentials}`
    this.#secrets = [password, credentials]
    this.#workspacePath = workspacePath
    this.#handlers = handlers
    this.#process = new AgentProcess({
      binaryPath,
      args: SERVE,
      cwd: workspacePath,
      env: { ...env, OPENCODE_SERVER_PASSWORD: password },
      processDirectory,
      onLine: (line) => {
        const { url } = asRecord(parseJson(line))
        if (typeof url === 'string' && ADDRESS.test(url)) this.#address.resolve(url)
      },
      onExit: (...exit) => {
        this.#address.resolve(undefined)
        void this.#lose(processFailure('OpenCode', ...exit))
      },
    })
  }

  get running(): boolean {
    return this.#process.running && !this.#events.signal.aborted
  }

  /** Resolves when the server can take a session and lists these agents. Stops it when it can't. */
  async ready(agents: readonly string[]): Promise<void> {
    try {
      this.#url = await this.#announcedAddress()
      await this.#listen()
      const { version } = asRecord(await this.#call('GET', '/info'))
      checkRuntimeVersionRequirement('opencode-cli', optionalText(version))
      await this.#checkLocation()
      await this.#waitForAgents(agents)
    } catch (error) {
      await this.stop()
      throw error
    }
  }

  /** A request about the workspace, to a route under "/api". Returns the answer's `data`, if it has one. */
  api(method: string, route: string, body?: object): Promise<unknown> {
    const query = new URLSearchParams({ 'location[directory]': this.#workspacePath })
    return this.#call(method, route, { query: `?${query.toString()}`, body })
  }

  /** The server may quote what it was sent; this text is then taken out of its failures. */
  keepSecret(secret: string) {
    this.#secrets.push(secret)
  }

  stop(): Promise<void> {
    this.#events.abort(new Error('The agent session was closed'))
    return this.#process.stop()
  }

  async #announcedAddress(): Promise<string> {
    const address = this.#address.promise
    const url = (await settlesWithin(address, START_TIMEOUT_MS)) && (await address)
    if (url) return url
    await this.stop()
    const { child, stderr } = this.#process
    const lastWords = this.#redact(stderr.trim()) || 'did not start its server'
    throw new Error(processFailure('OpenCode', child?.exitCode, child?.signalCode, lastWords))
  }

  async #listen() {
    const connecting = this.#send('GET', '/event', this.#events.signal)
    const isConnected = await settlesWithin(connecting, START_TIMEOUT_MS).catch(async (error: unknown) => {
      throw await this.#explain(error)
    })
    if (!isConnected) throw new Error('OpenCode event stream did not connect')
    const stream = await connecting
    if (!isSuccess(stream)) throw new Error(`OpenCode event stream failed (${stream.statusCode})`)
    void this.#follow(stream).catch(async (error: unknown) => {
      const isCut = asRecord(error).code === 'ECONNRESET'
      await this.#lose((await this.#explain(isCut ? disconnected() : error)).message)
    })
  }

  async #follow(stream: IncomingMessage) {
    for await (const event of readEvents(stream.setEncoding('utf8'))) {
      try {
        this.#handlers.event?.(asRecord(event))
      } catch {} // the events that follow, such as the turn's end, still count
    }
    throw disconnected()
  }

  async #checkLocation() {
    const { directory, project } = asRecord(await this.api('GET', '/location'))
    if (typeof directory === 'string' && isAbsolute(directory) && typeof asRecord(project).id === 'string')
      return
    throw new AgentRuntimeCompatibilityError(
      'OpenCode did not report its location and project identity.',
      'location.directory / project.id',
    )
  }

  async #waitForAgents(needed: readonly string[]) {
    const began = Date.now()
    for (;;) {
      const agents = await this.api('GET', '/agent').catch((error: unknown) => {
        // On a busy machine OpenCode gives up on its own plugins, which are ready a moment later.
        const isStarting = error instanceof OpenCodeHttpError && error.status === 503
        if (!isStarting || Date.now() - began >= START_TIMEOUT_MS) throw error
      })
      const listed = asList(agents).map((agent) => asRecord(agent).id)
      if (needed.every((id) => listed.includes(id))) return
      if (agents && Date.now() - began >= AGENTS_WAIT_MS)
        throw new AgentRuntimeCompatibilityError(
          'OpenCode did not list its build and plan agents. Check its configuration and plugins, then check again.',
          'build/plan agents',
        )
      await pause(AGENTS_POLL_INTERVAL_MS)
    }
  }

  async #call(method: string, route: string, { query = '', body }: { query?: string; body?: object } = {}) {
    if (!this.#url) throw new Error('OpenCode is not running')
    this.#events.signal.throwIfAborted()
    const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
    const { response, text } = await this.#send(
      method,
      route + query,
      AbortSignal.any([this.#events.signal, timeout]),
      body,
    )
      .then(async (response) => ({ response, text: await readText(response) }))
      .catch(async (error: unknown) => {
        const unanswered = `OpenCode did not answer ${route}`
        throw await this.#explain(
          new Error(timeout.aborted ? unanswered : `${unanswered}: ${errorMessage(error)}`),
        )
      })
    if (!isSuccess(response))
      throw new OpenCodeHttpError(
        route,
        response.statusCode!,
        route === CATALOG_ROUTE ? '' : this.#redact(text),
      )
    if (!text) return undefined

    const value = parseJson(text) // the parser's own error would quote the answer
    if (value === undefined) throw new Error(`OpenCode's answer to ${route} is not JSON`)
    return isRecord(value) && Object.hasOwn(value, 'data') ? value.data : value
  }

  /** Not `fetch`, which follows redirects and ends a stream that has been silent for five minutes. */
  #send(method: string, path: string, signal: AbortSignal, body?: object): Promise<IncomingMessage> {
    const headers = { authorization: this.#auth, ...(body && { 'content-type': 'application/json' }) }
    return new Promise((resolve, reject) => {
      request(`${this.#url}/api${path}`, { method, headers, signal, agent: false }, resolve)
        .on('error', reject)
        .end(body && JSON.stringify(body))
    })
  }

  /** A connection's failure, or the server's end if that caused it. */
  async #explain(error: unknown): Promise<Error> {
    const { signal } = this.#events
    if (!signal.aborted) await settlesWithin(this.#process.exited(), EXIT_NOTICE_MS)
    return new Error(errorMessage(signal.aborted ? signal.reason : error))
  }

  async #lose(failure: string) {
    if (this.#events.signal.aborted) return
    const reason = this.#redact(failure)
    this.#events.abort(new Error(reason))
    this.#handlers.lost?.(reason)
    await this.#process.stop()
  }

  #redact(text: string): string {
    return redactCredentials(text, this.#secrets)
  }
}

function isSuccess({ statusCode = 0 }: IncomingMessage): boolean {
  return statusCode >= 200 && statusCode < 300
}

function disconnected(): Error {
  return new Error('OpenCode event stream disconnected')
}

async function readText(response: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    if ((size += chunk.length) > MAX_LINE_BYTES) throw new Error(TOO_LARGE)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

/** The route of a session whose id came from outside. */
export function sessionRoute(id: unknown): string {
  return `/session/${encodeURIComponent(asText(id))}`
}
