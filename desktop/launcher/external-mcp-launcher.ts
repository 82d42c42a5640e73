import { Readable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { asText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import { EXTERNAL_MCP_ROOTS_HEADER, EXTERNAL_MCP_SERVER_NAME } from '#shared/mcp/external-mcp.ts'
import { answerMcpMessage, MCP_PROTOCOL_VERSION } from '#shared/mcp/mcp-messages.ts'
import { askService } from '../service/ask-service.ts'
import type { Endpoint, ExternalMcpFiles } from './external-mcp-files.ts'

const START_TIMEOUT = 30_000
const START_POLL = 500
const CLOSE_TIMEOUT = 2000
const INTERNAL_ERROR = -32603

/** Only these are sent again when their answer is lost. Any other call may have been paid for, or have changed files. */
const READ_ONLY_TOOLS = new Set(['list_projects', 'get_project', 'get_job', 'wait_job', 'canvas_read'])
const PROJECT_INDEPENDENT_TOOLS = new Set([
  'list_projects',
  'open_project',
  'get_job',
  'wait_job',
  'cancel_job',
])
const ROOTS_REQUEST = 'brivalto-roots-'

const TURNED_OFF =
  'Brivalto is not accepting other agents. Open Brivalto and turn on the MCP Server switch in Settings → MCP Server.'
const NOT_RUNNING = 'Open the Brivalto app and try again.'

/** Sending the request again wouldn't help. */
class UnavailableError extends Error {}
/** The service refused the session, which it does before any tool runs. */
class SessionExpiredError extends Error {}

interface Options {
  files: ExternalMcpFiles
  /** Sends a message to the client. */
  write: (message: object) => void
  startApp?: () => void
  startTimeoutMs?: number
  environment?: NodeJS.ProcessEnv
  cwd?: string
}

interface Connection extends Endpoint {
  session: string
  /** The project that the launcher opened in this session. */
  projectId?: string
}

type Message = Record<string, unknown>

/**
 * An MCP server for one client. It introduces itself and lists the tools from a file, so that a client can start it in
 * any folder without opening the application; the first tool call does that, and is passed on to the service.
 */
export class ExternalMcpLauncher {
  readonly #options: Options
  readonly #running = new Map<unknown, AbortController>()
  /** The client's own `initialize` parameters, which every new session passes on. */
  #introduction: Message = {}
  #roots: string[] = []
  #rootsRequests = 0
  #connection: Connection | undefined
  /** The attempts under way, by whether they may start the application. */
  readonly #connecting = new Map<boolean, Promise<Connection>>()
  /** The endpoint that a restarting service has left, until it writes a new one. */
  #refused: string | undefined
  /** What the client opened last. It outlasts the service's sessions. */
  #projectId: string | undefined

  constructor(options: Options) {
    this.#options = options
  }

  /** Requests are answered as they finish, so don't wait for one before passing on the next. */
  async receive(message: Message): Promise<void> {
    const { id, method, params, result } = message
    if (method === undefined) return this.#readRoots(id, asRecord(result).roots)
    if (id === undefined || id === null) return this.#notice(method, asRecord(params))
    if (method === 'initialize') this.#introduction = asRecord(params)
    const { files, write } = this.#options
    try {
      const answer = await answerMcpMessage(message, {
        serverName: EXTERNAL_MCP_SERVER_NAME,
        instructions: async () => (await files.catalogue())?.instructions,
        list: async () => (await files.catalogue())?.tools ?? this.#listOfService(message),
        call: () => this.#forward(message, true).catch(toolError),
      })
      write(answer!)
    } catch (error) {
      write({ jsonrpc: '2.0', id, error: { code: INTERNAL_ERROR, message: errorMessage(error) } })
    } finally {
      this.#running.delete(id)
    }
  }

  /** Call when the client has gone. */
  async close(): Promise<void> {
    for (const request of this.#running.values()) request.abort()
    const connection = this.#connection
    if (!connection) return
    const headers = { 'mcp-session-id': connection.session }
    const signal = AbortSignal.timeout(CLOSE_TIMEOUT)
    await askService(connection, '', { method: 'DELETE', headers, signal }).catch(
      () => {}, // the service ends an idle session by itself
    )
  }

  #notice(method: unknown, { requestId }: Message) {
    if (method === 'notifications/cancelled') this.#running.get(requestId)?.abort()
    const asksForRoots =
      method === 'notifications/initialized' || method === 'notifications/roots/list_changed'
    if (!asksForRoots || asRecord(this.#introduction.capabilities).roots === undefined) return
    const id = `${ROOTS_REQUEST}${++this.#rootsRequests}`
    this.#options.write({ jsonrpc: '2.0', id, method: 'roots/list' })
  }

  #readRoots(id: unknown, roots: unknown) {
    if (typeof id !== 'string' || !id.startsWith(ROOTS_REQUEST) || !Array.isArray(roots)) return
    this.#roots = roots.map((root) => asRecord(root).uri).filter((uri) => typeof uri === 'string')
  }

  /** Before the server has ever been on, there is no file. */
  async #listOfService(message: Message): Promise<object[]> {
    const { tools } = await this.#forward(message, false).catch((): Message => ({}))
    return asList(tools) as object[]
  }

  async #forward(message: Message, mayStart: boolean): Promise<Message> {
    const tool = message.method === 'tools/call' ? asText(asRecord(message.params).name) : undefined
    const request = new AbortController()
    this.#running.set(message.id, request)
    for (let attempt = 1; ; attempt++) {
      let connection: Connection | undefined
      let isSent = false
      try {
        connection = await this.#connect(mayStart)
        const refusal = await this.#restoreProject(connection, tool, request.signal)
        if (refusal) return refusal
        isSent = true
        const result = await this.#send(connection, message, request.signal)
        if (tool === 'open_project' && !result.isError)
          this.#projectId = connection.projectId = openedProject(result)
        return result
      } catch (error) {
        if (error instanceof UnavailableError || request.signal.aborted) throw error
        if (connection) this.#drop(connection, error)
        const reason = errorMessage(error)
        const mayHaveRun = isSent && !(error instanceof SessionExpiredError) && !isRefused(error)
        if (mayHaveRun && tool !== undefined && !READ_ONLY_TOOLS.has(tool))
          throw new Error(
            `Brivalto's response to ${tool} was lost or failed (${reason}). Execution status is unknown; the call was not automatically retried. Check the project before starting it again.`,
            { cause: error },
          )
        if (attempt === 2)
          throw new Error(`Could not reach Brivalto (${reason}). Open the Brivalto app and try again.`, {
            cause: error,
          })
      }
    }
  }

  #connect(mayStart: boolean): Promise<Connection> | Connection {
    if (this.#connection) return this.#connection
    const underWay = this.#connecting.get(mayStart)
    if (underWay) return underWay
    const attempt = this.#open(mayStart).finally(() => this.#connecting.delete(mayStart))
    this.#connecting.set(mayStart, attempt)
    return attempt
  }

  async #open(mayStart: boolean): Promise<Connection> {
    const endpoint = await this.#endpoint(mayStart)
    const params = { ...this.#introduction, protocolVersion: MCP_PROTOCOL_VERSION }
    const message = { jsonrpc: '2.0', id: 0, method: 'initialize', params }
    const response = await this.#post(endpoint, message).catch((error: unknown) => {
      if (!isRefused(error)) throw error
      this.#refused = keyOf(endpoint)
    })
    if (!response) return this.#open(mayStart) // the service has just ended, so the next one is waited for
    this.#refused = undefined
    const session = asText(response.headers['mcp-session-id'])
    if (!response.ok || !session) throw new Error(`Brivalto refused the connection (${response.status})`)
    return (this.#connection = { ...endpoint, session })
  }

  async #endpoint(mayStart: boolean): Promise<Endpoint> {
    const { files, startApp, startTimeoutMs = START_TIMEOUT } = this.#options
    const current = await this.#usableEndpoint()
    if (current) return current
    if (!(await files.isTurnedOn())) throw new UnavailableError(TURNED_OFF)
    if (!mayStart) throw new UnavailableError(NOT_RUNNING)
    // An application that is starting, or whose service is, will publish an endpoint by itself.
    if (!(await files.isAppRunning())) {
      if (!startApp) throw new UnavailableError(NOT_RUNNING)
      startApp()
    }
    const deadline = Date.now() + startTimeoutMs
    while (Date.now() < deadline) {
      await delay(START_POLL)
      const started = await this.#usableEndpoint()
      if (started) return started
    }
    throw new UnavailableError(`Brivalto could not be started. ${NOT_RUNNING}`)
  }

  async #usableEndpoint() {
    const endpoint = await this.#options.files.endpoint()
    return endpoint && keyOf(endpoint) !== this.#refused ? endpoint : undefined
  }

  /** Returns the failure when the client's project is gone: its folder's project must not silently take the place. */
  async #restoreProject(connection: Connection, tool: string | undefined, signal: AbortSignal) {
    const project = this.#projectId
    if (project === undefined || project === connection.projectId) return undefined
    if (tool === undefined || PROJECT_INDEPENDENT_TOOLS.has(tool)) return undefined
    const params = { name: 'open_project', arguments: { project } }
    const result = await this.#send(
      connection,
      { jsonrpc: '2.0', id: 0, method: 'tools/call', params },
      signal,
    )
    if (result.isError) return result
    connection.projectId = project
    return undefined
  }

  async #send(connection: Connection, message: Message, signal: AbortSignal): Promise<Message> {
    const { ok, status, body } = await this.#post(connection, message, signal)
    if (status === 401 || status === 404) throw new SessionExpiredError(`Brivalto answered ${status}`)
    if (!ok) throw new Error(`Brivalto answered ${status}: ${body}`)
    const { error, result } = asRecord(JSON.parse(body))
    if (error) throw new Error(asText(asRecord(error).message))
    return asRecord(result)
  }

  #post(endpoint: Endpoint & { session?: string }, message: Message, signal?: AbortSignal) {
    const headers = {
      ...(endpoint.session && { 'mcp-session-id': endpoint.session }),
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
      [EXTERNAL_MCP_ROOTS_HEADER]: headerJson(this.#folders()),
    }
    const body = Readable.from(JSON.stringify(message))
    return askService(endpoint, '', { method: 'POST', headers, body, signal })
  }

  #folders(): string[] {
    if (this.#roots.length > 0) return this.#roots
    const { environment = process.env, cwd = process.cwd() } = this.#options
    // Claude Code names the project's folder to the servers that it starts.
    return [environment.CLAUDE_PROJECT_DIR ?? '', cwd].filter((folder) => folder !== '')
  }

  #drop(connection: Connection, error: unknown) {
    if (this.#connection === connection) this.#connection = undefined
    if (isRefused(error)) this.#refused = keyOf(connection)
  }
}

/** A header can't carry every character, so those beyond ASCII are escaped. */
function headerJson(value: unknown) {
  return JSON.stringify(value).replace(
    /[\u007f-\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
}

function keyOf({ token, url }: Endpoint) {
  return `${token} ${url}`
}

/** The connection was never opened, so nothing was sent. */
function isRefused(error: unknown): boolean {
  return asRecord(error).code === 'ECONNREFUSED'
}

function openedProject({ content }: Message): string {
  const text = asList(content)
    .map(asRecord)
    .find(({ type }) => type === 'text')?.text
  const { id } = asRecord(parseJson(asText(text)))
  if (typeof id !== 'string' || id === '') throw new Error('Brivalto returned no selected project ID')
  return id
}

/** Agents read a failed call and tell the person, unlike a protocol error. */
function toolError(error: unknown): Message {
  return { content: [{ type: 'text', text: errorMessage(error) }], isError: true }
}
