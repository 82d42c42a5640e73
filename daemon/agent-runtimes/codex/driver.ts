import { randomUUID } from 'node:crypto'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import type { ApprovalDecision } from '#shared/agent/requests.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { asText, optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, ownEntry } from '#shared/core/record.ts'
import { AgentRefusal } from '../../agent/agent-manager/refusal.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import { runtimeStartupError } from '../compatibility.ts'
import type { RpcId } from '../processes/json-rpc-process.ts'
import {
  NativeSessionExpiredError,
  STOPPED_UNSENT,
  type DriverContext,
  type NativeDriver,
  type NativeTurnInput,
  type NativeTurnOutcome,
  type NativeTurnSink,
} from '../session/driver.ts'
import { NativeActivityStore } from '../session/native-activity.ts'
import { AgentTurns } from './agent-turns.ts'
import { codexLimits, CodexRequestError, type CodexAppServer } from './app-server.ts'
import { importCodexImage } from './images.ts'
import { LONGEST_UNREPORTED } from './items.ts'
import { expiredThread, idOf, textInput, type Notification } from './protocol.ts'
import { childRequest, turnRequest, type ServerRequest } from './requests.ts'
import { acquireCodexServer, type CodexLease } from './server-pool.ts'
import { CodexTasks, type TaskControl } from './tasks.ts'
import { resumeThread, startThread, turnSettings } from './thread.ts'
import { CodexTurn, type TurnSetup, type TurnThread } from './turn.ts'
import { ThreadSpending, usageReport } from './usage.ts'

const INTERRUPT_TIMEOUT_MS = 5000
const TERMINAL_TIMEOUT_MS = 5000
const STOP_TASKS_MS = 3000
const HOOK_PHASES = { 'hook/started': 'start', 'hook/completed': 'end' } as const
const MISSING_KEY = /^Missing environment variable/
const DISCONNECTED = 'The native agent is disconnected'

/**
 * One conversation as one Codex thread, on a server that other conversations may share. So a turn is stopped by
 * interrupting it, and disposal only gives the lease back.
 */
export class CodexDriver implements NativeDriver {
  readonly #context: DriverContext
  /** Absent for a sealed thread, which has neither commands nor subagents. */
  readonly #tasks?: CodexTasks
  readonly #agentTurns = new AgentTurns()
  readonly #spending = new ThreadSpending()
  readonly #endedTurns = new Set<string>()
  readonly #closing = new AbortController()
  #threadId?: string
  #lease?: CodexLease
  #starting?: Promise<CodexLease>
  #limits: UsageLimit[] = []
  #latestTurn?: CodexTurn
  #disposal?: Promise<void>

  constructor(context: DriverContext) {
    this.#context = context
    this.#threadId = context.resume
    if (!context.sealed)
      this.#tasks = new CodexTasks(new NativeActivityStore(context.onNativeActivity), this.#taskControl())
  }

  async runTurn(
    input: NativeTurnInput,
    sink: NativeTurnSink,
    signal: AbortSignal,
  ): Promise<NativeTurnOutcome> {
    let lease: CodexLease
    try {
      lease = await this.#prepare(sink, signal)
    } catch (error) {
      if (error instanceof NativeSessionExpiredError) throw error
      if (signal.aborted) return STOPPED_UNSENT
      const resumable = this.#threadId !== undefined
      return { status: 'failed', error: runtimeStartupError(error).message, resumable, inputAccepted: false }
    }
    this.#reportLimits(sink)

    const turn = this.#beginTurn({ sink, signal, readOnly: input.readOnly })
    turn.pending = this.#agentTurns.absorbInto(turn)
    this.#startTurn(turn, input, lease).catch((error: unknown) => {
      void this.#interrupt(turn) // has an id only when showing its first notifications failed
      failTurn(turn, error)
    })
    const outcome = await turn.outcome
    if (outcome.status === 'failed' && MISSING_KEY.test(outcome.error) && !this.hasBackgroundWork()) {
      this.#lease = undefined
      await lease.release() // a new server reads the person's variables again
    }
    return outcome
  }

  async interrupt(): Promise<void> {
    const turn = this.#turn
    await turn?.identified
    if (!turn || turn.isClosed) return
    this.#context.onUnreportedTool?.(Date.now() - LONGEST_UNREPORTED)
    await this.#interrupt(turn)
  }

  async compact(sink: NativeTurnSink, signal: AbortSignal): Promise<void> {
    const { server } = await this.#prepare(sink, signal)
    sink.compaction('start')
    const turn = this.#beginTurn({ sink, signal, readOnly: false, isCompaction: true })
    server
      .request('thread/compact/start', { threadId: this.#threadId })
      .catch((error: unknown) => turn.settle({ status: 'failed', error: errorMessage(error) }))

    const outcome = await turn.outcome
    sink.compaction('end', outcome.status === 'failed' ? { error: outcome.error } : {})
    if (outcome.status === 'failed') throw new Error(outcome.error)
  }

  onAgentTurn(handler: (() => boolean) | undefined) {
    this.#agentTurns.handler = handler
  }

  agentTurnPending(): boolean {
    return this.#agentTurns.isPending
  }

  async runAgentTurn(
    readOnly: boolean,
    sink: NativeTurnSink,
    signal: AbortSignal,
  ): Promise<NativeTurnOutcome> {
    const waiting = this.#turn ? undefined : this.#agentTurns.shift()
    if (!waiting) return { status: 'completed' }
    const turn = this.#beginTurn({ sink, signal, readOnly })
    turn.identify(waiting.turnId)
    sink.nativeSession(this.#threadId!)
    this.#reportLimits(sink)
    waiting.take(turn)
    for (const event of waiting.events) this.#threadNotification(event)
    this.#agentTurns.offerAgentTurn()
    return turn.outcome
  }

  hasBackgroundWork(): boolean {
    return this.#agentTurns.isPending || (this.#tasks?.hasBackgroundWork() ?? false)
  }

  nativeActivity() {
    return this.#tasks?.snapshot()
  }

  answerNativeApproval(requestId: string, decision: ApprovalDecision): boolean {
    return this.#tasks?.answer(requestId, decision) ?? false
  }

  async cancelNativeTask(id: string): Promise<void> {
    if (!this.#tasks || !this.#lease) throw new AgentRefusal(DISCONNECTED)
    await this.#tasks.cancel(id)
  }

  dispose(): Promise<void> {
    return (this.#disposal ??= this.#dispose())
  }

  async #dispose() {
    const [turn, lease] = [this.#turn, this.#lease]
    this.#closing.abort(new Error('The agent session was closed'))
    this.#agentTurns.handler = undefined
    this.#agentTurns.giveUp()
    turn?.close()
    if (turn) await this.#interrupt(turn)
    if (lease && this.#tasks) await settlesWithin(this.#tasks.stopAll(), STOP_TASKS_MS)
    this.#tasks?.close()
    this.#lease = undefined
    await lease?.release()
    turn?.settle({ status: 'aborted' })
  }

  get #turn(): CodexTurn | undefined {
    return this.#latestTurn?.isClosed ? undefined : this.#latestTurn
  }

  #beginTurn(setup: TurnSetup): CodexTurn {
    return (this.#latestTurn = new CodexTurn(this.#turnThread(), setup))
  }

  async #interrupt({ id }: CodexTurn) {
    if (id && this.#lease) await interruptTurn(this.#lease.server, this.#threadId!, id)
  }

  #reportLimits(sink: NativeTurnSink) {
    if (this.#limits.length > 0) sink.limits?.(this.#limits)
  }

  /** The server, with the thread loaded in it. Disposal ends the wait at once. */
  async #prepare(sink: NativeTurnSink, signal: AbortSignal): Promise<CodexLease> {
    const closing = this.#closing.signal
    const stopped = AbortSignal.any([closing, signal])
    stopped.throwIfAborted()
    const lease = await untilAborted(this.#start(), closing)
    stopped.throwIfAborted()

    const known = this.#threadId
    const opening = known ? resumeThread(lease, this.#context, known) : startThread(lease, this.#context)
    this.#threadId = await untilAborted(opening, closing)
    lease.bind(this.#threadId)
    sink.nativeSession(this.#threadId)
    stopped.throwIfAborted()
    return lease
  }

  async #start(): Promise<CodexLease> {
    const lease = this.#lease
    if (lease && (await lease.server.isAlive())) return lease
    return (this.#starting ??= this.#acquire().finally(() => (this.#starting = undefined)))
  }

  async #acquire(): Promise<CodexLease> {
    const { codexServer, privateDirectory, binaryPath, env, processDirectory, skillDirectories } =
      this.#context
    const server = codexServer ?? { key: `private-${randomUUID()}`, directory: privateDirectory }
    const lease = await acquireCodexServer(
      { ...server, shared: codexServer !== undefined, binaryPath, env, processDirectory, skillDirectories },
      {
        notification: (method, params) => this.#notification({ method, params }),
        request: (method, params, id) => this.#request({ method, params, id }),
        exit: (failure) => this.#serverLost(failure),
      },
    )
    if (this.#closing.signal.aborted) await lease.release()
    this.#closing.signal.throwIfAborted()
    this.#limits = lease.limits
    return (this.#lease = lease)
  }

  async #startTurn(turn: CodexTurn, input: NativeTurnInput, { server, skillsRoot }: CodexLease) {
    const threadId = this.#threadId!
    const started = await server.request('turn/start', {
      threadId,
      ...turnSettings(input, this.#context, skillsRoot),
    })
    const turnId = idOf(asRecord(started).turn)
    if (turn.isClosed) {
      // Disposed while waiting: on a shared server the turn would run on unseen.
      if (turnId) await interruptTurn(server, threadId, turnId)
      return
    }
    if (!turnId) throw new Error('Codex did not identify the turn')
    const pending = turn.pending ?? []
    turn.pending = undefined
    turn.identify(turnId)
    for (const notification of pending) this.#route(notification)
  }

  #serverLost(error: string) {
    const turn = this.#turn
    this.#lease = undefined
    this.#tasks?.disconnect()
    this.#agentTurns.giveUp()
    if (turn?.signal.aborted) turn.settle({ status: 'aborted' })
    else
      turn?.settle({
        status: 'failed',
        error,
        resumable: true,
        ...(turn.pending && { inputAccepted: false }),
      })
  }

  #notification(notification: Notification) {
    const { method, params } = notification
    const turn = this.#turn
    if (method === 'account/rateLimits/updated') {
      this.#limits = codexLimits(params)
      turn?.sink.limits?.(this.#limits)
      return
    }
    const isOwn = this.#threadId !== undefined && params.threadId === this.#threadId
    const child = isOwn ? undefined : this.#tasks?.child(params.threadId)
    if (!isOwn && !child) return
    const hookPhase = ownEntry(HOOK_PHASES, method)
    if (hookPhase && turn) {
      const run = asRecord(params.run)
      this.#context.onHook?.(asText(run.eventName), `${asText(params.turnId)}:${idOf(run)}`, hookPhase)
    }
    // The tasks come first, so that a subagent has its title when its card is shown.
    this.#tasks?.notification(notification, (child ?? turn)?.readOnly ?? false)
    this.#route(notification)
  }

  #route(notification: Notification) {
    const { threadId } = notification.params
    const turn = this.#turn
    if (turn?.pending) turn.pending.push(notification)
    else if (threadId === this.#threadId) this.#threadNotification(notification)
    else {
      const child = this.#tasks?.child(threadId)
      if (child) turn?.showChild(child, notification)
    }
  }

  /** Finds the turn that a notification of the conversation's own thread belongs to. */
  #threadNotification(notification: Notification) {
    const { method, params } = notification
    const turn = this.#turn
    if (method === 'serverRequest/resolved')
      return turn?.inputRequests.get(params.requestId as RpcId)?.abort()

    const [named, nested] = [optionalText(params.turnId), idOf(params.turn)]
    const turnId = named ?? nested
    if ((nested && turnId !== nested) || (turnId && this.#endedTurns.has(turnId))) return
    const waiting = this.#agentTurns.find(turnId)
    if (waiting) return void waiting.events.push(notification)
    if (method === 'turn/started' && turnId) {
      if (!turn || turn.finishing) return this.#agentTurns.register(turnId)
      if (!turn.id) turn.identify(turnId) // a compaction learns its id only here
      // Codex ignores an interrupt that came before this.
      if (turnId === turn.id && turn.signal.aborted) void this.#interrupt(turn)
    }
    if (turn && (turn.finishing || !turn.owns(turnId))) return

    if (method === 'thread/tokenUsage/updated') {
      // Counted between turns too: a resumed thread's total is the base of the next turn's spending.
      const spent = this.#spending.countSpent(this.#threadId!, usageReport(params))
      if (spent) turn?.sink.spent(spent)
    }
    if (method !== 'turn/completed') return turn?.show(notification)
    if (!turn || !turnId) return
    this.#endedTurns.add(turnId)
    if (turnId !== turn.id) return // an absorbed turn doesn't end the message's
    for (const id of turn.absorbed) this.#endedTurns.add(id)
    void turn.completeTurn(asRecord(params.turn))
  }

  async #request(request: ServerRequest): Promise<unknown> {
    const { threadId, turnId } = request.params
    const [context, tasks] = [this.#context, this.#tasks]
    const child = threadId === this.#threadId ? undefined : tasks?.child(threadId)
    if (tasks && child) return childRequest(request, child, { turn: this.#turn, tasks, context })

    const waiting = this.#agentTurns.find(turnId)
    const turn = waiting ? await waiting.taken : this.#turn
    await turn?.identified
    const isMatch = turn?.isRunning && threadId === this.#threadId && turn.owns(turnId)
    return turnRequest(request, isMatch ? turn : undefined, context)
  }

  #turnThread(): TurnThread {
    const threadId = this.#threadId!
    return {
      titleOf: (childId) => this.#tasks?.child(childId)?.title,
      importImage: (item) => importCodexImage(item, threadId, this.#context),
      endCommands: async (turnId) => this.#tasks?.endTurn(threadId, turnId),
      steer: async (expectedTurnId, text) => {
        const answer = await this.#server().request('turn/steer', {
          threadId,
          expectedTurnId,
          input: [textInput(text)],
        })
        if (asRecord(answer).turnId !== expectedTurnId)
          throw new Error('Codex did not confirm the answer for this turn')
      },
    }
  }

  #taskControl(): TaskControl {
    return {
      bind: (threadId) => this.#lease?.bind(threadId),
      interrupt: async (threadId, turnId) => interruptTurn(this.#server(), threadId, turnId),
      terminate: async (threadId, processId) =>
        this.#server().request(
          'thread/backgroundTerminals/terminate',
          { threadId, processId },
          TERMINAL_TIMEOUT_MS,
        ),
      terminals: async (threadId) => {
        const answer = await this.#server().request(
          'thread/backgroundTerminals/list',
          { threadId },
          TERMINAL_TIMEOUT_MS,
        )
        return asList(asRecord(answer).data)
          .map(asRecord)
          .flatMap(({ itemId, processId }) =>
            typeof itemId === 'string' ? { itemId, processId: optionalText(processId) } : [],
          )
      },
    }
  }

  #server(): CodexAppServer {
    const server = this.#lease?.server
    if (!server?.process.running) throw new AgentRefusal(DISCONNECTED)
    return server
  }
}

/** Ends a turn whose "turn/start" failed. */
function failTurn(turn: CodexTurn, cause: unknown) {
  if (turn.isClosed) return
  const expired = expiredThread(cause)
  if (expired) return turn.fail(expired)
  // Only a refusal proves that Codex didn't take the message.
  const refused = cause instanceof CodexRequestError && { resumable: true, inputAccepted: false }
  turn.settle({ status: 'failed', error: errorMessage(cause), ...refused })
}

/** A failure is ignored: the turn may have ended by itself. */
async function interruptTurn(server: CodexAppServer, threadId: string, turnId: string) {
  await server.request('turn/interrupt', { threadId, turnId }, INTERRUPT_TIMEOUT_MS).catch(() => {})
}
