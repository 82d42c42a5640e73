import { setTimeout as pause } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { redactCredentials } from '#shared/core/redaction/redact-credentials.ts'
import { NativeSessionExpiredError, type BridgeRegistration, type DriverContext } from '../session/driver.ts'
import { BRIDGE_SERVER_NAME, TOOL_PICKUP_MS } from '../session/tool-bridge.ts'
import {
  acpChoices,
  knowsPlanning,
  planningMode,
  updateChoices,
  workingMode,
  type AcpChoices,
  type ChoiceKind,
} from './choices.ts'
import { AcpConnection, AcpSignedOutError, needsSignIn, type AcpAgent } from './connection.ts'
import { answerPermission } from './permissions.ts'
import type { AcpTurn } from './turn.ts'

const METHOD_NOT_FOUND = -32_601
/** How a choice is set when it isn't a config option. */
const OWN_METHODS: Partial<Record<ChoiceKind, { method: string; field: string }>> = {
  model: { method: 'session/set_model', field: 'modelId' },
  mode: { method: 'session/set_mode', field: 'modeId' },
}

/** Kimi Code waits a minute for a tool, whatever it hears of progress. This is the longest time that it takes. */
const PATIENCE = { KIMI_MCP_TOOL_TIMEOUT_MS: '2147483647' }

type Fields = Record<string, unknown>

/** One agent process with its protocol session. */
export class AcpSession {
  /** The session to continue; after `open`, the session's own. */
  id: string | undefined
  /** Which instructions the next prompt carries; `undefined` once the session has them. */
  instruct: 'new' | 'again' | undefined
  readonly #context: DriverContext
  readonly #agent: AcpAgent
  /** The driver's turn, unless it was stopped. */
  readonly #runningTurn: () => AcpTurn | undefined
  readonly #connection: AcpConnection
  readonly #lifetime = new AbortController()
  readonly #secrets: string[] = []
  #tools: BridgeRegistration | undefined
  #capabilities: Fields = {}
  #choices: AcpChoices = {}
  #workingMode: string | undefined
  /** The agent replays the history, which the conversation already shows. */
  #isLoading = false

  constructor(context: DriverContext, agent: AcpAgent, runningTurn: () => AcpTurn | undefined) {
    const { binaryPath, workspacePath, env, processDirectory } = context
    this.#context = context
    this.#agent = agent
    this.#runningTurn = runningTurn
    this.#connection = new AcpConnection(
      { binaryPath, args: agent.args, cwd: workspacePath, env: { ...env, ...PATIENCE }, name: agent.name },
      {
        processDirectory,
        notification: (method, params) => this.#notification(method, params),
        request: (method, params) => this.#answer(method, params),
        exit: () => this.#lifetime.abort(),
      },
    )
  }

  get running(): boolean {
    return this.#connection.process.running && !this.#lifetime.signal.aborted
  }

  /** Some agents are offered our tools, but don't connect to them. */
  get toolsUse(): 'connected' | 'ignored' | 'unsupported' {
    if (!this.#tools) return 'unsupported'
    return this.#tools.wasReached() ? 'connected' : 'ignored'
  }

  get acceptsImages(): boolean {
    return asRecord(this.#capabilities.promptCapabilities).image === true
  }

  get hasPlanningMode(): boolean {
    return knowsPlanning(this.#choices.mode)
  }

  /** Starts a session, or continues that one. Returns its id. A failure stops the process. */
  async open(resume: string | undefined): Promise<string> {
    try {
      this.#capabilities = await this.#connection.initialize()
      const params = { cwd: this.#context.workspacePath, mcpServers: this.#lendTools() }
      const answer = asRecord(
        await (resume ? this.#continue(resume, params) : this.#begin('session/new', params)),
      )
      this.id = resume ?? optionalText(answer.sessionId)
      if (!this.id) throw new Error(`${this.#agent.name} did not start a session`)

      this.instruct = resume ? 'again' : 'new'
      this.#choices = acpChoices(answer)
      await this.#choose('model', this.#context.model)
      await this.#choose('thought', this.#context.reasoningLevel)
      if (params.mcpServers.length > 0) await pause(TOOL_PICKUP_MS)
      return this.id
    } catch (error) {
      await this.stop()
      throw error
    }
  }

  /** If the agent refuses, the turn goes on in the mode that it has. */
  async setMode(readOnly: boolean) {
    // A continued session may name its modes only after it has opened.
    this.#workingMode ??= workingMode(this.#choices.mode)
    const mode = readOnly ? planningMode(this.#choices.mode) : this.#workingMode
    // What the person always allows may have changed the mode without a word.
    if (readOnly && mode) this.#recordCurrent('mode', '')
    await this.#choose('mode', mode).catch(() => {})
  }

  /** Resolves when the agent has ended the turn, however long it works. It refuses one that its vendor has failed. */
  async prompt(prompt: object[]): Promise<{ stopReason?: unknown; usage?: unknown; failure?: string }> {
    this.instruct = undefined
    try {
      return asRecord(await this.#request('session/prompt', { sessionId: this.id, prompt }, Infinity))
    } catch (error) {
      if (!this.running) throw error
      return { failure: errorMessage(error) }
    }
  }

  cancel() {
    this.#connection.process.answer({
      jsonrpc: '2.0',
      method: 'session/cancel',
      params: { sessionId: this.id },
    })
  }

  stop(): Promise<void> {
    this.#lifetime.abort()
    return this.#connection.stop()
  }

  /** The agent connects once per session, so the token lasts as long as the process. Tools run only during a turn. */
  #lendTools(): object[] {
    if (asRecord(this.#capabilities.mcpCapabilities).http !== true) return []
    const { url, token } = (this.#tools = this.#context.httpBridge({
      signal: this.#lifetime.signal,
      listAll: true,
      active: () => this.#runningTurn() !== undefined,
      callSignal: () => this.#runningTurn()?.signal,
      onStart: (call) => this.#runningTurn()?.bridgeStarted(call),
      observe: (call, outcome) => this.#runningTurn()?.bridgeFinished(call, outcome),
    }))
    this.#secrets.push(token)
    const headers = [{ name: 'Authorization', value: `Bearer ${token}` }]
    return [{ type: 'http', name: BRIDGE_SERVER_NAME, url, headers }]
  }

  async #continue(sessionId: string, params: Fields): Promise<unknown> {
    const { loadSession, sessionCapabilities } = this.#capabilities
    if (loadSession !== true && !isRecord(asRecord(sessionCapabilities).resume))
      throw new NativeSessionExpiredError(`${this.#agent.name} cannot continue an earlier session`)
    this.id = sessionId
    this.#isLoading = true
    try {
      return await this.#begin(loadSession === true ? 'session/load' : 'session/resume', {
        sessionId,
        ...params,
      })
    } catch (error) {
      throw error instanceof AcpSignedOutError ? error : new NativeSessionExpiredError(errorMessage(error))
    } finally {
      this.#isLoading = false
    }
  }

  #begin(method: string, params: Fields): Promise<unknown> {
    return this.#request(method, params).catch((error: unknown) => {
      throw needsSignIn(error) ? new AcpSignedOutError(this.#agent) : error
    })
  }

  /** Sends nothing for a value that the agent doesn't offer: it keeps its own. */
  async #choose(kind: ChoiceKind, value: string | undefined) {
    const choice = this.#choices[kind]
    if (!choice || choice.current === value || !choice.values.some((each) => each.value === value)) return
    const { configId } = choice
    if (configId === undefined) {
      const { method, field } = OWN_METHODS[kind]! // a thought level is always a config option
      await this.#request(method, { sessionId: this.id, [field]: value })
    } else {
      const answer = await this.#request('session/set_config_option', { sessionId: this.id, configId, value })
      this.#choices = updateChoices(this.#choices, asRecord(answer))
    }
    this.#recordCurrent(kind, value)
  }

  #recordCurrent(kind: ChoiceKind, value: unknown) {
    const choice = this.#choices[kind]
    if (choice && typeof value === 'string') choice.current = value
  }

  /** An agent's error or last words may quote the bridge's token. */
  #request(method: string, params: Fields, timeoutMs?: number): Promise<unknown> {
    return this.#connection.request(method, params, timeoutMs).catch((error: Error) => {
      throw Object.assign(error, { message: redactCredentials(error.message, this.#secrets) })
    })
  }

  #notification(method: string, { sessionId, update }: Fields) {
    if (method !== 'session/update' || this.#isLoading || sessionId !== this.id || !isRecord(update)) return
    if (update.sessionUpdate === 'config_option_update') this.#choices = updateChoices(this.#choices, update)
    else if (update.sessionUpdate === 'current_mode_update') this.#recordCurrent('mode', update.currentModeId)
    else this.#runningTurn()?.receive(update)
  }

  async #answer(method: string, params: Fields) {
    if (method !== 'session/request_permission')
      throw Object.assign(new Error(`Method not found: ${method}`), { rpcCode: METHOD_NOT_FOUND })
    const turn = params.sessionId === this.id ? this.#runningTurn() : undefined
    const optionId = turn && (await answerPermission(this.#context, turn, params))
    return { outcome: optionId === undefined ? { outcome: 'cancelled' } : { outcome: 'selected', optionId } }
  }
}
