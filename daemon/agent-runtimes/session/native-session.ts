import type { AgentMessage } from '@earendil-works/pi-agent-core'
import type { ImageContent, Message, UserMessage } from '@earendil-works/pi-ai'
import type { ContextUsage, SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import { AGENT_TURN_ENTRY } from '#shared/agent/native-entries.ts'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import type {
  AgentContextUsage,
  AgentSession,
  StartAgentTurn,
} from '../../agent/agent-manager/agent-session.ts'
import { AgentRefusal } from '../../agent/agent-manager/refusal.ts'
import { textContent } from '../../agent/messages/message-content.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { CHECKPOINT_ENTRY, recordCheckpoint } from '../../history/checkpoint-extension.ts'
import {
  NativeSessionExpiredError,
  type NativeDriver,
  type NativeTurnInput,
  type NativeTurnOutcome,
  type NativeTurnSink,
  type ProjectSkill,
  type UsageLimitWindow,
} from './driver.ts'
import { handoffSummary } from './handoff.ts'
import { NativeContext } from './native-context.ts'
import { turnInput, type SessionMessage } from './turn-input.ts'
import { TurnRecorder, type NativeSessionEvent, type RecordedSession } from './turn-recorder.ts'

const IDLE_PROCESS_MS = 10 * 60_000
const STOP_TIMEOUT = 1500
const OWN_TOOLS = ['read', 'write', 'edit', 'bash', 'grep', 'find', 'ls']
const WRITING_TOOLS = ['write', 'edit', 'bash']

export interface NativeSessionOptions {
  runtime: string
  /** Absent means the system account. */
  profileId?: string
  model: string
  nativeReasoningLevel?: string
  sessionManager: SessionManager
  createDriver: (
    resume: string | undefined,
    choice: { model: string; reasoningLevel?: string },
  ) => NativeDriver
  /** Snapshots the project's files; returns the commit. */
  snapshotBeforeMessage: (signal: AbortSignal) => Promise<string>
  /** The workspace restore notice that waits for the agent. */
  turnNotice: () => Promise<string | undefined>
  requestUserInput: NativeTurnSink['requestUserInput']
  requestApproval: (
    details: ApprovalRequest,
    toolCallId: string,
    signal?: AbortSignal,
  ) => Promise<ApprovalDecision>
  /** The tools on the session's bridge. */
  toolNames: readonly string[]
  setActiveTools: (names: string[]) => void
  onLimits: (limits: UsageLimitWindow[]) => void
  accountLimits: () => UsageLimitWindow[] | undefined
  skills: () => ComposerSkill[]
  projectSkills: readonly ProjectSkill[]
  /** Called once the agent's process has stopped, since it uses the generated files until then. */
  dispose: () => Promise<void> | void
  cancellationTimeoutMs?: number
  idleTimeoutMs?: number
}

/** A message with those queued behind it, a turn that the agent began, or a compaction. */
interface Run {
  controller: AbortController
  done: PromiseWithResolvers<void>
  /** The agent began it. */
  agent: boolean
  stopping?: Promise<void>
  /** The driver was disposed because it didn't stop in time. */
  forced?: boolean
}

/** A conversation's session on an outside coding agent. Each message is one turn of a driver. */
export class NativeCodingSession implements AgentSession, RecordedSession {
  readonly runtime: string
  readonly profileId?: string
  readonly sessionManager: SessionManager
  readonly emitsInitialUserMessage = true
  messages: AgentMessage[]

  readonly #options: NativeSessionOptions
  readonly #context: NativeContext
  readonly #listeners = new Set<(event: NativeSessionEvent) => void>()
  #steering: SessionMessage[] = []
  #followUps: SessionMessage[] = []
  /** Absent from the stop of one driver until the next is needed. */
  #driver?: NativeDriver
  /** Resolves when the earlier drivers have stopped: two processes must never share a native session. */
  #retired: Promise<unknown> = Promise.resolve()
  /** The current driver has offered a turn that the agent began. */
  #agentTurnOffered = false
  #scheduleAgentTurn: (start: StartAgentTurn) => void = (start) => void start()
  #run?: Run
  #readOnly = false
  #usage?: ContextUsage
  #idleTimer?: NodeJS.Timeout
  #disposal?: Promise<void>

  constructor(options: NativeSessionOptions) {
    this.#options = options
    this.runtime = options.runtime
    this.profileId = options.profileId
    this.sessionManager = options.sessionManager
    this.messages = branchMessages(options.sessionManager)
    this.#context = new NativeContext(options.sessionManager, options.runtime, options.profileId)
    this.#driver = this.#newDriver()
    this.#startIdleTimer() // a session may be opened only for an undo
  }

  get isAgentRunning(): boolean {
    return this.#driver !== undefined
  }

  async prompt(text: string, { images = [] }: { images?: ImageContent[] } = {}): Promise<void> {
    while (this.#run?.agent && !this.#disposal) await this.#run.done.promise
    if (this.#disposal) throw new Error('The agent session was closed')
    if (this.#run) throw new Error('The agent is already running')
    await this.#asRun((run) => this.#runMessages(run, { text, images }))
  }

  async followUp(text: string, images: ImageContent[] = []) {
    this.#followUps.push({ text, images })
  }

  /** Starts the next turn. It never joins the running one, where it would have no checkpoint of its own. */
  async steer(text: string, images: ImageContent[] = []) {
    this.#steering.push({ text, images })
  }

  clearQueue(): { steering: string[]; followUp: string[] } {
    const drain = (queue: SessionMessage[]) => queue.splice(0).map(({ text }) => text)
    return { steering: drain(this.#steering), followUp: drain(this.#followUps) }
  }

  async abort(): Promise<void> {
    this.clearQueue()
    if (this.#run) await (this.#run.stopping ??= this.#stop(this.#run))
  }

  abortCompaction() {
    void this.abort()
  }

  async compact(customInstructions?: string): Promise<void> {
    const driver = this.#currentDriver()
    if (!driver.compact) throw new AgentRefusal('This agent cannot compact its context')
    if (this.#run)
      throw new AgentRefusal('Wait for the agent to finish before compacting the session', 'agent_busy')
    // After compacting, the agent's context would be taken to hold the conversation.
    if (this.#context.needsHandoff)
      throw new AgentRefusal('Send a message first so this agent has the conversation, then compact it')

    await this.#asRun(async ({ controller: { signal } }) => {
      const sink = new TurnRecorder(this, this.#options.model).sink()
      const compaction: NativeTurnSink['compaction'] = (phase, result) =>
        sink.compaction(phase, signal.aborted ? { ...result, aborted: true } : result)
      this.#context.markActive()
      await this.#retired
      try {
        await driver.compact!({ ...sink, compaction }, signal, customInstructions)
      } catch (error) {
        await this.#resetContext()
        throw error
      }
      if (signal.aborted) await this.#resetContext()
      else this.#context.markReady()
    })
  }

  getContextUsage(): AgentContextUsage | undefined {
    const limits = this.#options.accountLimits()
    if (!limits?.length) return this.#usage
    return { tokens: null, contextWindow: 0, percent: null, ...this.#usage, limits }
  }

  async navigateTree(targetId: string): Promise<{ cancelled: false; editorText?: string }> {
    if (this.#run)
      throw new AgentRefusal(
        'Wait for the current response to finish before navigating the session tree.',
        'agent_busy',
      )
    const file = this.sessionManager
    const target = file.getEntry(targetId)
    if (!target) throw new Error(`Entry ${targetId} not found`)

    const edited = target.type === 'message' && target.message.role === 'user' ? target.message : undefined
    const leaf = edited ? target.parentId : target.id
    if (leaf) file.branch(leaf)
    else file.resetLeaf()
    this.messages = branchMessages(file)
    await this.#resetContext() // the native session may hold turns that are no longer on the branch
    return { cancelled: false, ...(edited && { editorText: textContent(edited.content) }) }
  }

  setActiveToolsByName(names: string[]) {
    this.#options.setActiveTools(names)
    this.#readOnly = !names.some((name) => WRITING_TOOLS.includes(name))
  }

  getAllTools(): { name: string }[] {
    return Array.from(new Set([...OWN_TOOLS, ...this.#options.toolNames]), (name) => ({ name }))
  }

  getSkills(): ComposerSkill[] {
    return this.#options.skills()
  }

  subscribe(listener: (event: NativeSessionEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  onAgentTurnReady(schedule: (start: StartAgentTurn) => void) {
    this.#scheduleAgentTurn = schedule
  }

  nativeActivity() {
    return this.#driver?.nativeActivity?.()
  }

  answerNativeApproval(requestId: string, decision: ApprovalDecision): boolean {
    return this.#driver?.answerNativeApproval?.(requestId, decision) ?? false
  }

  async cancelNativeTask(id: string): Promise<void> {
    if (!this.#driver?.cancelNativeTask) throw new AgentRefusal('The agent has no native tasks')
    await this.#driver.cancelNativeTask(id)
  }

  dispose(): Promise<void> {
    return (this.#disposal ??= this.#shutDown())
  }

  reportUsage(tokens: number | undefined, contextWindow: number | undefined) {
    if (!contextWindow) return
    const percent = tokens === undefined ? null : Math.min(100, (tokens / contextWindow) * 100)
    this.#usage = { tokens: tokens ?? null, contextWindow, percent }
  }

  reportLimits(limits: UsageLimitWindow[]) {
    this.#options.onLimits(limits)
  }

  recordNativeSession(sessionId: string) {
    this.#context.setSessionId(sessionId)
  }

  askUserInput(...question: Parameters<NativeTurnSink['requestUserInput']>) {
    return this.#options.requestUserInput(...question)
  }

  async approve(
    details: ApprovalRequest,
    toolCallId: string,
    signal?: AbortSignal,
  ): Promise<ApprovalDecision> {
    if (signal?.aborted || this.#disposal) return 'deny'
    return this.#options.requestApproval(details, toolCallId, signal)
  }

  emit(event: NativeSessionEvent) {
    for (const listener of this.#listeners) {
      try {
        listener(event)
      } catch {} // one listener's failure must not break the turn or the other listeners
    }
  }

  /** Returns the entry's id. */
  storeMessage(message: Message): string {
    const id = this.sessionManager.appendMessage(message)
    this.messages.push(message)
    return id
  }

  /** Holds the session for the work, and afterwards lets a waiting turn of the agent start. */
  async #asRun(work: (run: Run) => Promise<void>, agent = false): Promise<void> {
    const run: Run = { controller: new AbortController(), done: Promise.withResolvers(), agent }
    this.#run = run
    clearTimeout(this.#idleTimer)
    try {
      await work(run)
    } finally {
      this.#run = undefined
      run.done.resolve()
      this.#startIdleTimer()
      this.#offerAgentTurn()
    }
  }

  /** Runs the message and then the queued ones. One that doesn't complete drops the rest. */
  async #runMessages(run: Run, first: SessionMessage | undefined) {
    await this.#retired
    for (let message = first; message; message = this.#takeQueued(run)) {
      let isCompleted = false
      try {
        isCompleted = await this.#runMessage(run, message)
      } finally {
        if (!isCompleted) this.clearQueue()
      }
    }
  }

  #takeQueued({ controller }: Run): SessionMessage | undefined {
    if (controller.signal.aborted || this.#agentTurnWaits()) return undefined
    return this.#steering.shift() ?? this.#followUps.shift()
  }

  /** Returns whether the turn completed. */
  async #runMessage(run: Run, message: SessionMessage): Promise<boolean> {
    const { signal } = run.controller
    const history = this.sessionManager.getBranch()
    const messageId = await this.#storeUserMessage(message, signal)
    if (signal.aborted) {
      // The message stays in the conversation, so the next one must tell the agent of it.
      const { state, needsHandoff } = this.#context
      if (!needsHandoff)
        this.#context.markReady({ pendingUserMessageId: state.pendingUserMessageId ?? messageId })
      return false
    }

    const restoreNotice = await this.#options.turnNotice().catch(() => undefined)
    const { state } = this.#context
    const input = turnInput(message, {
      history,
      state,
      restoreNotice,
      readOnly: this.#readOnly,
      skillNames: this.getSkills().map(({ name }) => name),
      projectSkills: this.#options.projectSkills,
    })
    this.#context.markActive(messageId)
    const recorder = new TurnRecorder(this, this.#options.model)
    const outcome = await outcomeOf(signal, () => this.#send(input, history, recorder, signal))
    recorder.finish(outcome)

    const wasRefused = outcome.inputAccepted === false
    // A refused message takes its handoff summary with it, so the native session is worth nothing.
    if (!this.#canContinue(run, outcome) || (wasRefused && this.#context.needsHandoff)) {
      await this.#resetContext()
      return false
    }
    this.#context.needsHandoff = false
    const isPending = wasRefused && !outcome.isFinal
    this.#context.markReady({
      interrupted: outcome.status === 'aborted' || (wasRefused && this.#context.state.interrupted),
      pendingUserMessageId: isPending ? (this.#context.state.pendingUserMessageId ?? messageId) : undefined,
    })
    return outcome.status === 'completed'
  }

  /** Listeners look for the message's checkpoint when they hear of its end, before the message is stored. */
  async #storeUserMessage({ text, images }: SessionMessage, signal: AbortSignal): Promise<string> {
    const content: UserMessage['content'] = images.length > 0 ? [{ type: 'text', text }, ...images] : text
    const message: UserMessage = { role: 'user', content, timestamp: Date.now() }
    this.emit({ type: 'message_start', message })
    await recordCheckpoint(
      (data) => this.sessionManager.appendCustomEntry(CHECKPOINT_ENTRY, data),
      () => this.#options.snapshotBeforeMessage(signal),
    )
    this.emit({ type: 'message_end', message })
    return this.storeMessage(message)
  }

  /** When the agent has lost its native session, the message goes to a new one, once. */
  async #send(input: NativeTurnInput, history: SessionEntry[], recorder: TurnRecorder, signal: AbortSignal) {
    const attempt = () => {
      const summary = this.#context.needsHandoff ? handoffSummary(history) : undefined
      const text = summary ? `${summary}\n\n${input.text}` : input.text
      return this.#currentDriver().runTurn({ ...input, text }, recorder.sink(), signal)
    }
    try {
      return await attempt()
    } catch (error) {
      if (!(error instanceof NativeSessionExpiredError) || signal.aborted) throw error
      await this.#resetContext()
      return attempt()
    }
  }

  #canContinue({ forced }: Run, { status, resumable }: NativeTurnOutcome): boolean {
    if (status === 'completed') return true
    return resumable === true && !forced && !this.#disposal && this.#context.state.sessionId !== undefined
  }

  #agentTurnWaits(): boolean {
    // A message's turn may have taken the agent's turn over.
    return this.#agentTurnOffered && this.#driver?.agentTurnPending?.() !== false
  }

  #offerAgentTurn() {
    const canStart = () => this.#agentTurnWaits() && !this.#run && !this.#disposal
    if (!canStart()) return
    this.#scheduleAgentTurn(() => {
      if (!canStart()) return false
      this.#agentTurnOffered = false
      void this.#asRun((run) => this.#runAgentTurn(run), true).catch(() => {}) // nobody awaits such a run
      return true
    })
  }

  async #runAgentTurn(run: Run) {
    const { signal } = run.controller
    const driver = this.#currentDriver()
    this.emit({ type: 'agent_turn_start', done: run.done.promise })
    this.sessionManager.appendCustomEntry(AGENT_TURN_ENTRY, { version: 1 })
    this.#context.markActive()
    const recorder = new TurnRecorder(this, this.#options.model)
    const outcome = await outcomeOf(signal, () =>
      driver.runAgentTurn!(this.#readOnly, recorder.sink(), signal),
    )
    recorder.finish(outcome)

    if (this.#canContinue(run, outcome))
      this.#context.markReady({ interrupted: outcome.status === 'aborted' })
    else await this.#resetContext()
    if (outcome.status === 'completed') await this.#runMessages(run, this.#takeQueued(run))
    if (outcome.status === 'failed') this.clearQueue()
  }

  async #stop(run: Run) {
    const timeout = this.#options.cancellationTimeoutMs ?? STOP_TIMEOUT
    run.controller.abort()
    await settlesWithin(
      quietly(() => this.#driver?.interrupt()),
      timeout,
    )
    if (await settlesWithin(run.done.promise, timeout)) return
    run.forced = true
    await Promise.all([this.#retireDriver(), run.done.promise])
  }

  async #resetContext() {
    this.#usage = undefined
    const stopped = this.#retireDriver()
    this.#context.invalidate()
    await stopped
  }

  #startIdleTimer() {
    if (this.#disposal) return
    this.#idleTimer = setTimeout(() => {
      if (this.#agentTurnWaits() || this.#driver?.hasBackgroundWork?.()) this.#startIdleTimer()
      else void this.#retireDriver()
    }, this.#options.idleTimeoutMs ?? IDLE_PROCESS_MS).unref()
  }

  #currentDriver(): NativeDriver {
    if (this.#disposal) throw new Error('The agent session was closed')
    return (this.#driver ??= this.#newDriver())
  }

  #newDriver(): NativeDriver {
    const { createDriver, model, nativeReasoningLevel: reasoningLevel } = this.#options
    const driver = createDriver(this.#context.state.sessionId, { model, reasoningLevel })
    driver.onAgentTurn?.(() => {
      if (driver !== this.#driver || !driver.runAgentTurn) return false
      this.#agentTurnOffered = true
      this.#offerAgentTurn()
      return true
    })
    return driver
  }

  /** Stops the agent's process. The next driver resumes the native session, unless the context is reset. */
  #retireDriver(): Promise<unknown> {
    const driver = this.#driver
    this.#driver = undefined
    this.#agentTurnOffered = false
    driver?.onAgentTurn?.(undefined)
    const earlier = this.#retired
    return (this.#retired = quietly(() => driver?.dispose()).then(() => earlier))
  }

  async #shutDown() {
    const run = this.#run
    clearTimeout(this.#idleTimer)
    this.#listeners.clear()
    run?.controller.abort()
    await this.#retireDriver()
    // The conversation's next session opens the same file, so this one's last entries must be written by then.
    if (run) await settlesWithin(run.done.promise, this.#options.cancellationTimeoutMs ?? STOP_TIMEOUT)
    await quietly(() => this.#options.dispose())
  }
}

/** How the turn ended: stopped, if the stop came too late, and failed, if the driver threw an error. */
async function outcomeOf(
  signal: AbortSignal,
  turn: () => Promise<NativeTurnOutcome>,
): Promise<NativeTurnOutcome> {
  try {
    const outcome = await turn()
    return signal.aborted && outcome.status === 'completed' ? { status: 'aborted', resumable: true } : outcome
  } catch (error) {
    return signal.aborted ? { status: 'aborted' } : { status: 'failed', error: errorMessage(error) }
  }
}

/** For steps of stopping, after which the session goes on in the same way whether they worked or not. */
async function quietly(step: () => Promise<void> | void): Promise<void> {
  try {
    await step()
  } catch {}
}

function branchMessages(file: SessionManager): AgentMessage[] {
  return file.getBranch().flatMap((entry) => (entry.type === 'message' ? [entry.message] : []))
}
