import { setTimeout as pause } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { asText } from '#shared/core/outside-values.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { runtimeStartupError } from '../compatibility.ts'
import {
  NativeSessionExpiredError,
  STOPPED_UNSENT,
  type DriverContext,
  type NativeDriver,
  type NativeTurnInput,
  type NativeTurnOutcome,
  type NativeTurnSink,
} from '../session/driver.ts'
import { BRIDGE_SERVER_NAME, TOOL_PICKUP_MS } from '../session/tool-bridge.ts'
import { openCodeEnvironment, SEALED_AGENT } from './configuration.ts'
import { decidePermission, REJECTED } from './permissions.ts'
import { OpenCodeServer, sessionRoute } from './server.ts'
import { OpenCodeSession } from './session.ts'
import { OpenCodeTurn } from './turn.ts'

const BRIDGE_ROUTE = `/experimental/mcp/${BRIDGE_SERVER_NAME}`
const DELETE_TIMEOUT_MS = 2000

/** One server serves all turns. When it has ended, the next turn starts another and goes on in the same session. */
export class OpenCodeDriver implements NativeDriver {
  readonly #context: DriverContext
  readonly #session: OpenCodeSession
  #server: OpenCodeServer | undefined
  #starting: Promise<OpenCodeServer> | undefined
  /** The names of our tools that the current server has picked up. */
  #knownTools: string | undefined
  #turn: OpenCodeTurn | undefined
  #disposal: Promise<void> | undefined

  constructor(context: DriverContext) {
    this.#context = context
    this.#session = new OpenCodeSession(context)
  }

  async warm() {
    await this.#start()
  }

  async runTurn(
    input: NativeTurnInput,
    sink: NativeTurnSink,
    signal: AbortSignal,
  ): Promise<NativeTurnOutcome> {
    let server
    try {
      server = await this.#openSession(sink, signal)
    } catch (error) {
      if (signal.aborted) return STOPPED_UNSENT
      if (error instanceof NativeSessionExpiredError) throw error
      return { status: 'failed', error: runtimeStartupError(error).message }
    }
    if (!server) return STOPPED_UNSENT
    let wasSent = false
    const outcome = await this.#execute({ sink, signal, readOnly: input.readOnly }, async (turn) => {
      await this.#connectBridge(server, turn)
      await this.#session.prepare(server, input, turn.over)
      wasSent = true
      await this.#session.prompt(server, input)
    })
    return signal.aborted && !wasSent ? STOPPED_UNSENT : outcome
  }

  async compact(sink: NativeTurnSink, signal: AbortSignal) {
    const server = await this.#openSession(sink, signal)
    if (!server) return
    sink.compaction('start')
    const withoutRepeats = { ...sink, compaction() {} }
    const outcome = await this.#execute({ sink: withoutRepeats, signal, readOnly: false }, () =>
      this.#session.post(server, 'compact', {}),
    )
    sink.compaction('end', outcome.status === 'failed' ? { error: outcome.error } : {})
    if (outcome.status === 'failed') throw new Error(outcome.error)
  }

  async interrupt() {
    if (this.#server && this.#session.id) await this.#session.post(this.#server, 'interrupt').catch(() => {})
  }

  dispose(): Promise<void> {
    return (this.#disposal ??= this.#shutDown())
  }

  /** Returns the server, or `undefined` when the turn was stopped meanwhile. */
  async #openSession(sink: NativeTurnSink, signal: AbortSignal): Promise<OpenCodeServer | undefined> {
    if (signal.aborted) return undefined
    const server = await this.#start()
    if (signal.aborted) return undefined
    sink.nativeSession(await this.#session.open(server))
    return signal.aborted || this.#disposal ? undefined : server
  }

  async #start(): Promise<OpenCodeServer> {
    this.#throwIfDisposed()
    if (!this.#starting && this.#server?.running) return this.#server
    return (this.#starting ??= this.#launch().finally(() => (this.#starting = undefined)))
  }

  async #launch(): Promise<OpenCodeServer> {
    const { binaryPath, workspacePath, processDirectory, sealed } = this.#context
    await this.#server?.stop() // two servers must never share the session
    const env = { ...this.#context.env, ...(await openCodeEnvironment(this.#context)) }
    this.#throwIfDisposed()
    const server = new OpenCodeServer(
      { binaryPath, workspacePath, env, processDirectory },
      {
        event: ({ type, data }) => this.#event(server, asText(type), asRecord(data)),
        lost: (error) => this.#turn?.end({ status: 'failed', error }),
      },
    )
    this.#server = server
    this.#knownTools = undefined
    await server.ready([...(sealed ? [SEALED_AGENT] : []), 'build', 'plan'])
    return server
  }

  /** Runs `begin`, and waits for the event that ends the execution. */
  async #execute(
    options: { sink: NativeTurnSink; signal: AbortSignal; readOnly: boolean },
    begin: (turn: OpenCodeTurn) => Promise<unknown>,
  ): Promise<NativeTurnOutcome> {
    const turn = (this.#turn = new OpenCodeTurn({ ...options, contextWindow: this.#context.contextWindow }))
    begin(turn).catch((error: unknown) => turn.end({ status: 'failed', error: errorMessage(error) }))
    const outcome = await turn.outcome
    this.#turn = undefined
    return outcome
  }

  /** The token is valid for this turn only. */
  async #connectBridge(server: OpenCodeServer, turn: OpenCodeTurn) {
    const { url, token } = this.#context.httpBridge({
      signal: turn.over,
      active: () => !turn.over.aborted,
      observe: (call, outcome) => turn.recordBridged(call, outcome),
    })
    server.keepSecret(token)
    const headers = { Authorization: `Bearer ${token}` }
    const config = { type: 'remote', url, disabled: false, oauth: false, codemode: false, headers }
    await server.api('PUT', BRIDGE_ROUTE, { config })
    turn.over.throwIfAborted()
    await server.api('POST', `${BRIDGE_ROUTE}/connect`)
    const isConnected = asList(await server.api('GET', '/mcp'))
      .map(asRecord)
      .some(({ name, status }) => name === BRIDGE_SERVER_NAME && asRecord(status).status === 'connected')
    if (!isConnected) throw new Error("OpenCode could not connect Brivalto's tool bridge")

    // "connected" comes before the tools do: on a new server, and when planning begins or ends.
    const tools = JSON.stringify(this.#context.bridge.list().map(({ name }) => name))
    if (tools !== this.#knownTools) await pause(TOOL_PICKUP_MS, undefined, { signal: turn.over })
    this.#knownTools = tools
  }

  #event(server: OpenCodeServer, type: string, data: Record<string, unknown>) {
    // A reply can fail only when OpenCode has stopped waiting for it.
    if (type === 'permission.asked') void this.#answerPermission(server, data).catch(() => {})
    else if (data.sessionID === this.#session.id) this.#turn?.receive(type, data)
  }

  async #answerPermission(server: OpenCodeServer, request: Record<string, unknown>) {
    const { id, sessionID } = request
    if (typeof id !== 'string' || typeof sessionID !== 'string') return
    const turn = this.#turn
    const mayAsk = turn && !this.#context.sealed && (await this.#session.includes(server, sessionID))
    const reply = mayAsk ? await decidePermission(this.#context, turn, request) : REJECTED
    await server.api('POST', `${sessionRoute(sessionID)}/permission/${encodeURIComponent(id)}/reply`, reply)
  }

  async #shutDown() {
    const [turn, server] = [this.#turn, this.#server]
    this.#turn = undefined
    turn?.end({ status: 'aborted' })
    if (!server) return
    await settlesWithin(this.#session.discardIfEphemeral(server), DELETE_TIMEOUT_MS).catch(() => {})
    await server.stop()
  }

  #throwIfDisposed() {
    if (this.#disposal) throw new Error('The agent session was closed')
  }
}
