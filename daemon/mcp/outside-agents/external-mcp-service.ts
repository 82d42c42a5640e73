import { randomBytes } from 'node:crypto'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { asText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import { textStart } from '#shared/core/text-start.ts'
import type { RecentClient } from '#shared/mcp/api.ts'
import {
  EXTERNAL_MCP_CONTRACT_VERSION,
  EXTERNAL_MCP_FILES,
  EXTERNAL_MCP_FOLDER,
  EXTERNAL_MCP_SERVER_NAME,
} from '#shared/mcp/external-mcp.ts'
import { answerMcpBody, answerMcpMessage } from '#shared/mcp/mcp-messages.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { matchesBearerToken } from '../../core/http/access.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { ToolDefinition } from '../../tools/tool-definition.ts'
import { ClientSessions, type ClientSession } from './client-sessions.ts'
import { GenerationJobs } from './generation-jobs.ts'
import { callTool, type ProjectTools } from './tool-calls.ts'
import { INSTRUCTIONS, listed, publicTools, type ListedTool } from './tool-catalogue.ts'

const MAX_CLIENT_NAME = 80

export interface ExternalMcpOptions extends ProjectTools {
  dataDirectory: string
  /** Tools from which the public list is made: no project is needed to read their names and schemas. */
  catalogue: () => ToolDefinition[]
  /** Ends what a session owns in a project. */
  release: (projectId: string, sessionId: string) => Promise<unknown>
  warn: (message: string, error: unknown) => void
  now?: () => number
  /** How long a generation's call waits for the result. */
  waitMs?: number
}

export interface ExternalMcpRequest {
  authorization: string | undefined
  sessionId: string | undefined
  /** The roots header. */
  roots: string | undefined
  body: unknown
  signal: AbortSignal
}

export interface ExternalMcpReply {
  status: number
  headers?: Record<string, string>
  body?: unknown
}

/** The MCP server for agents outside the application. While it is on, its address and token lie in the data folder. */
export class ExternalMcpService {
  readonly #options: ExternalMcpOptions
  readonly #sessions: ClientSessions
  readonly #jobs: GenerationJobs
  /** The switch and the published files change one step at a time. */
  readonly #steps = new KeyedQueue()
  #isOn = false
  /** What the settings file says, as far as this process knows. */
  #savedOn: boolean | undefined
  #url: string | undefined
  /** Exists exactly while the endpoint is published. `revoked` ends the calls that the token has allowed. */
  #access: { token: string; revoked: AbortController } | undefined

  constructor(options: ExternalMcpOptions) {
    this.#options = options
    const { projects, release, now = Date.now, waitMs } = options
    this.#sessions = new ClientSessions({ projects, release, now })
    this.#jobs = new GenerationJobs(now, waitMs)
  }

  get enabled(): boolean {
    return this.#isOn
  }

  /** Rejects when the settings can't be read. The switch is off then, and its next change replaces the file. */
  async load(): Promise<void> {
    const text = await readFile(this.#path('settings'), 'utf8').catch(ifMissing('{}'))
    const { version, enabled } = asRecord(JSON.parse(text))
    this.#isOn = this.#savedOn = version === 1 && enabled === true
  }

  /**
   * Turning off ends every client's access before it is saved. Turning on counts only once it is saved and published. A
   * failure is thrown, and the same change can be tried again.
   */
  setEnabled(enabled: boolean): Promise<void> {
    return this.#step(async () => {
      if (enabled === this.#isOn && enabled === this.#savedOn) return
      if (!enabled) {
        this.#isOn = false
        await this.#revoke()
        return this.#save(false)
      }
      await this.#save(true)
      try {
        await this.#publish()
      } catch (error) {
        await this.#save(false).catch(() => {})
        throw error
      }
      this.#isOn = true
    })
  }

  /** Call once the service listens. When the endpoint can't be written, the switch counts as off until the next start. */
  listening(url: string): Promise<void> {
    return this.#step(async () => {
      this.#url = url
      if (!this.#isOn) return
      await this.#publish().catch((error: unknown) => {
        this.#isOn = false
        throw error
      })
    })
  }

  /** Also answers the calls that still run. May be called again to wait for the end. */
  async close(): Promise<void> {
    this.#jobs.close()
    await this.#step(async () => {
      this.#url = undefined
      await this.#revoke()
    })
  }

  recentClients(): RecentClient[] {
    return this.#sessions.recentClients()
  }

  async handle(request: ExternalMcpRequest): Promise<ExternalMcpReply> {
    const { authorization, sessionId, roots, body } = request
    const access = this.#accessWith(authorization)
    if (!access) return { status: 401, body: { error: 'Unknown or revoked Brivalto token' } }
    this.#sessions.endIdle()
    this.#jobs.forgetOld()

    const messages = (Array.isArray(body) ? body : [body]).map(asRecord)
    const introduction = messages.find(({ method }) => method === 'initialize')
    if (!introduction && sessionId === undefined)
      return { status: 400, body: { error: 'Mcp-Session-Id header is required' } }
    const session = introduction
      ? this.#sessions.open(clientName(introduction))
      : this.#sessions.get(sessionId!)
    if (!session) return { status: 404, body: { error: 'Session not found; initialize again' } }

    this.#sessions.use(session, messages.filter(({ method }) => method === 'tools/call').length)
    await this.#sessions.followRoots(session, roots)
    const signal = AbortSignal.any([request.signal, access.revoked.signal])
    const answer = await answerMcpBody(body, (message) => this.#answer(session, message, signal))
    const headers = { 'mcp-session-id': session.id }
    return answer ? { status: 200, headers, body: answer } : { status: 202, headers }
  }

  /** Ends a session. Returns the HTTP status. */
  async end(authorization: string | undefined, sessionId: string | undefined): Promise<number> {
    if (!this.#accessWith(authorization)) return 401
    const session = this.#sessions.get(sessionId ?? '')
    if (!session) return 404
    await this.#sessions.end(session)
    return 204
  }

  #answer(session: ClientSession, message: unknown, signal: AbortSignal) {
    const services = { ...this.#options, sessions: this.#sessions, jobs: this.#jobs }
    return answerMcpMessage(message, {
      serverName: EXTERNAL_MCP_SERVER_NAME,
      instructions: () => INSTRUCTIONS,
      list: async () => [...this.#publicTools(), ...(await this.#pluginTools(session))],
      async call(id, { name, arguments: args }) {
        const call = { name: asText(name), args, callId: `${session.id}:${asText(id)}`, signal }
        const { result, isError } = await callTool(services, session, call)
        const { content, structuredContent } = result
        return {
          content,
          ...(structuredContent !== undefined && { structuredContent }),
          ...(isError && { isError }),
        }
      },
    })
  }

  #publicTools(): ListedTool[] {
    return publicTools(this.#options.catalogue())
  }

  async #pluginTools(session: ClientSession): Promise<ListedTool[]> {
    const project = this.#sessions.project(session)
    return project ? listed(await this.#options.pluginTools(project).catch(() => [])) : []
  }

  #accessWith(authorization: string | undefined) {
    return this.#access && matchesBearerToken(authorization, this.#access.token) ? this.#access : undefined
  }

  async #publish() {
    if (this.#url === undefined || this.#access) return
    const version = { version: 1, contractVersion: EXTERNAL_MCP_CONTRACT_VERSION }
    // First, so that a launcher that finds the endpoint also finds the tools.
    await this.#write('catalogue', { ...version, instructions: INSTRUCTIONS, tools: this.#publicTools() })
    const token = randomBytes(32).toString('base64url')
    // Before the file is there, because a waiting launcher connects at once.
    this.#access = { token, revoked: new AbortController() }
    try {
      await this.#write('endpoint', { ...version, url: this.#url, token, pid: process.pid })
    } catch (error) {
      this.#access = undefined
      throw error
    }
  }

  /** Running generations go on. */
  async #revoke() {
    this.#access?.revoked.abort(new Error('Brivalto no longer accepts other agents.'))
    this.#access = undefined
    await rm(this.#path('endpoint'), { force: true }).catch((error: unknown) =>
      this.#options.warn('Could not remove the endpoint file for outside agents', error),
    )
    await this.#sessions.endAll()
  }

  async #save(enabled: boolean) {
    await this.#write('settings', { version: 1, enabled })
    this.#savedOn = enabled
  }

  async #write(file: keyof typeof EXTERNAL_MCP_FILES, value: object) {
    await mkdir(join(this.#options.dataDirectory, EXTERNAL_MCP_FOLDER), { recursive: true, mode: 0o700 })
    await writeFileAtomic(this.#path(file), `${JSON.stringify(value, null, 2)}\n`)
  }

  #path(file: keyof typeof EXTERNAL_MCP_FILES) {
    return join(this.#options.dataDirectory, EXTERNAL_MCP_FOLDER, EXTERNAL_MCP_FILES[file])
  }

  #step<T>(step: () => Promise<T>) {
    return this.#steps.run('publication', step)
  }
}

function clientName({ params }: Record<string, unknown>): string | undefined {
  const { name } = asRecord(asRecord(params).clientInfo)
  return (typeof name === 'string' && textStart(name.trim(), MAX_CLIENT_NAME)) || undefined
}
