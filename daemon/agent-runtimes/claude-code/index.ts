import { randomUUID } from 'node:crypto'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { asText } from '#shared/core/outside-values.ts'
import { asRecord, ownEntry } from '#shared/core/record.ts'
import { runtimeStartupError } from '../compatibility.ts'
import {
  NativeSessionExpiredError,
  STOPPED_UNSENT,
  type CompactionResult,
  type DriverContext,
  type NativeDriver,
  type NativeTurnInput,
  type NativeTurnOutcome,
  type NativeTurnSink,
} from '../session/driver.ts'
import { BRIDGE_SERVER_NAME } from '../session/tool-bridge.ts'
import {
  claudeArguments,
  DEFAULT_MODEL,
  FOREGROUND_ONLY,
  permissionModeFor,
  stageSessionPlugin,
} from './command-line.ts'
import { ClaudeConnection } from './connection.ts'
import { controlResponse, PRE_TOOL_HOOK } from './control-requests.ts'
import { claudeLimits, mergeLimits } from './limits.ts'
import { ClaudeTurn } from './turn.ts'
import { harmlessCommands, userMessage } from './user-message.ts'

const HOOK_PHASES = { hook_started: 'start', hook_response: 'end' } as const
const LOST_SESSION = /no (?:conversation|session) found|session .*(?:not found|does not exist)/is

/** One process serves all turns. When it has ended, the next turn starts another that resumes the session. */
export class ClaudeCodeDriver implements NativeDriver {
  readonly #context: DriverContext
  #connection: ClaudeConnection | undefined
  #starting: Promise<ClaudeConnection> | undefined
  #turn: ClaudeTurn | undefined
  #sessionId: string | undefined
  /** The current process was started to continue a session. */
  #resuming = false
  #permissionMode: string | undefined
  /** The person has let the current process do more without asking. */
  #hasNewRights = false
  #stagedSkills: string[] = []
  #limits: UsageLimit[] = []
  #disposed = false

  constructor(context: DriverContext) {
    this.#context = context
    this.#sessionId = context.resume
  }

  async warm() {
    await this.#start(false)
  }

  async runTurn(
    input: NativeTurnInput,
    sink: NativeTurnSink,
    signal: AbortSignal,
  ): Promise<NativeTurnOutcome> {
    if (signal.aborted) return STOPPED_UNSENT
    // Edits that were always allowed would let planning write files from the shell. A new process knows only saved rules.
    if (input.readOnly && this.#hasNewRights) await this.#connection?.stop()
    const connection = await this.#start(input.readOnly).catch((error: unknown) => {
      if (signal.aborted) return undefined
      this.#throwIfSessionLost(errorMessage(error))
      throw runtimeStartupError(error)
    })
    if (!connection || signal.aborted) return STOPPED_UNSENT
    await this.#setPermissionMode(connection, permissionModeFor(this.#context, input.readOnly))
    const commands = await harmlessCommands(input, this.#context)
    if (signal.aborted) return STOPPED_UNSENT

    const turn = (this.#turn = new ClaudeTurn(sink, signal, input.readOnly))
    turn.ended.addEventListener('abort', () => (this.#turn = undefined))
    try {
      connection.process.write(userMessage(input, this.#stagedSkills, commands))
    } catch (error) {
      turn.end({ status: 'failed', error: errorMessage(error) })
    }
    const outcome = await turn.outcome
    if (outcome.status === 'failed') {
      this.#throwIfSessionLost(outcome.error)
      // A new process reads a new sign-in. After a hook's refusal there may be no session yet that it could resume.
      if (outcome.resumable && !outcome.isFinal) await connection.stop()
    }
    return outcome
  }

  async compact(sink: NativeTurnSink, signal: AbortSignal, instructions?: string) {
    const input = {
      text: instructions ? `/compact ${instructions}` : '/compact',
      images: [],
      readOnly: false,
    }
    let result: CompactionResult = {}
    // The tool's own report is held back until the turn shows how the compaction ended.
    const compaction: NativeTurnSink['compaction'] = (_phase, reported = {}) => void (result = reported)
    sink.compaction('start')
    try {
      const outcome = await this.runTurn(input, { ...sink, compaction }, signal)
      if (outcome.status === 'failed') throw new Error(outcome.error)
    } catch (error) {
      result = { error: errorMessage(error) }
      throw error
    } finally {
      sink.compaction('end', result)
    }
  }

  async interrupt() {
    if (this.#turn) await this.#connection?.control({ subtype: 'interrupt' }).catch(() => {})
  }

  async dispose() {
    this.#disposed = true
    await this.#connection?.stop()
    this.#turn?.end({ status: 'aborted' })
  }

  async #start(readOnly: boolean): Promise<ClaudeConnection> {
    if (!this.#starting && this.#connection?.process.running) return this.#connection
    return (this.#starting ??= this.#launch(readOnly).finally(() => (this.#starting = undefined)))
  }

  async #launch(readOnly: boolean): Promise<ClaudeConnection> {
    const context = this.#context
    await this.#connection?.stop() // its last messages must not reach the next turn
    const plugin = await stageSessionPlugin(context)
    this.#throwIfDisposed()

    this.#stagedSkills = plugin.skills
    this.#permissionMode = permissionModeFor(context, readOnly)
    this.#resuming = this.#sessionId !== undefined
    this.#sessionId ??= randomUUID()
    const session = [this.#resuming ? '--resume' : '--session-id', this.#sessionId]
    const connection = this.#connect([
      ...claudeArguments(context, this.#permissionMode),
      ...plugin.args,
      ...session,
    ])
    this.#connection = connection
    this.#hasNewRights = false
    try {
      const hooks = { PreToolUse: [{ hookCallbackIds: [PRE_TOOL_HOOK] }] }
      await connection.control({ subtype: 'initialize', sdkMcpServers: [BRIDGE_SERVER_NAME], hooks })
      if (this.#resuming && context.model === DEFAULT_MODEL) await leaveEarlierModel(connection)
    } catch (error) {
      await connection.stop() // without our hook, nothing would keep a planning turn from writing
      throw error
    }
    this.#throwIfDisposed()
    return connection
  }

  #connect(args: string[]): ClaudeConnection {
    const { binaryPath, workspacePath, env, processDirectory } = this.#context
    return new ClaudeConnection(
      { binaryPath, args, cwd: workspacePath, env: { ...env, ...FOREGROUND_ONLY }, processDirectory },
      {
        message: (message) => this.#receive(message),
        request: async (request) => {
          const answer = await controlResponse(this.#context, this.#turn, request)
          this.#hasNewRights ||= 'updatedPermissions' in answer
          return answer
        },
        exit: (error) => {
          const isStopped = this.#disposed || this.#turn?.signal.aborted
          this.#turn?.end(isStopped ? { status: 'aborted' } : { status: 'failed', error })
        },
      },
    )
  }

  async #setPermissionMode(connection: ClaudeConnection, mode: string) {
    if (mode === this.#permissionMode) return
    try {
      await connection.control({ subtype: 'set_permission_mode', mode })
      this.#permissionMode = mode
    } catch (error) {
      // Only some models have that mode. The tool then goes on in the one that asks.
      if (mode !== 'auto' || !/auto mode unavailable/i.test(errorMessage(error))) throw error
      this.#permissionMode = 'default'
    }
  }

  #receive(message: Record<string, unknown>) {
    const { type, subtype, session_id, permissionMode } = message
    if (type === 'rate_limit_event')
      return this.#reportLimits(claudeLimits(asRecord(message.rate_limit_info)))
    if (type === 'system' && typeof session_id === 'string' && session_id) {
      this.#sessionId = session_id
      this.#turn?.sink.nativeSession(session_id)
    }
    // The agent can enter plan mode by itself, and only our next switch gets it out.
    if (type === 'system' && permissionMode === 'plan') this.#permissionMode = permissionMode
    this.#turn?.receive(message)
    const hookPhase = ownEntry(HOOK_PHASES, asText(subtype))
    if (hookPhase && this.#turn)
      this.#context.onHook?.(asText(message.hook_event), asText(message.hook_id), hookPhase)
  }

  #reportLimits(reported: UsageLimit[]) {
    if (reported.length === 0) return
    this.#limits = mergeLimits(this.#limits, reported)
    this.#turn?.sink.limits?.(this.#limits)
  }

  #throwIfSessionLost(failure: string) {
    if (this.#resuming && LOST_SESSION.test(failure)) throw new NativeSessionExpiredError(failure)
  }

  #throwIfDisposed() {
    if (this.#disposed) throw new Error('The agent session was closed')
  }
}

/** A continued session would keep the model that it had, unless `ANTHROPIC_MODEL` names one. */
async function leaveEarlierModel(connection: ClaudeConnection) {
  // Older versions refuse the question.
  const settings = await connection.control({ subtype: 'get_settings' }).catch(() => undefined)
  const { model, env } = asRecord(asRecord(settings).effective)
  if (asRecord(env).ANTHROPIC_MODEL) return
  // The tool asks the vendor about a name that it doesn't know, which can fail.
  await connection.control({ subtype: 'set_model', model: asText(model) || DEFAULT_MODEL }).catch(() => {})
}
