/*
 * Joins the parts that run agent conversations around one shared live state and offers them as a
 * single class. Messages go to the turn runner. Events from the sessions come back through
 * callbacks set in the constructor, first to the reports of tool calls, then to the live items or
 * to the turns that agents begin themselves. Those callbacks read the manager's fields when they
 * are called, so no event may arrive before the constructor has assigned them. `close` shuts the
 * parts down in an order that lets waiting runs finish.
 */
import type { AgentState, PendingPrompt } from '#shared/agent/conversation-view.ts'
import type { NativeActivity } from '#shared/agent/native-activity.ts'
import type {
  ApprovalDecision,
  ApprovalRequest,
  QuestionnaireReply,
  QuestionnaireRequest,
} from '#shared/agent/requests.ts'
import type { ThreadItem } from '#shared/agent/turns.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { conversationKey } from '../conversation-key.ts'
import type { StoredConversation } from '../conversations/index.ts'
import { LiveItems } from '../live-items/index.ts'
import { promptContextLabels } from '../messages/prompt-context.ts'
import type { AnswerEntry } from '../messages/questionnaire.ts'
import type { AgentContextUsage, AgentSession, AgentSessionEvent } from './agent-session.ts'
import { AgentTurns, isAgentTurnStart } from './agent-turns.ts'
import { Approvals } from './approvals.ts'
import { LiveState } from './live-state.ts'
import { MessageQueue } from './message-queue.ts'
import type { AgentManagerOptions } from './options.ts'
import { Questionnaires, type AskOptions } from './questionnaires.ts'
import { AgentRefusal } from './refusal.ts'
import { Rewind } from './rewind.ts'
import { RunEnd } from './run-end.ts'
import { SessionChanges } from './session-changes.ts'
import { SessionPool } from './session-pool.ts'
import { TurnRunner, type NewMessage, type SentMessage } from './turn-runner.ts'

/**
 * The fields that `#tellOfCall` reads from a tool event. They are reached by a cast, without a
 * check at run time.
 */
interface ToolEvent {
  toolCallId: string
  toolName: string
  onlyReads?: boolean
  began?: number
  hasRun?: boolean
}

/** Owns each conversation's live state: its agent session, running turn, queued messages and open questions. */
export class AgentManager {
  readonly #options: AgentManagerOptions
  readonly #state: LiveState
  readonly #sessions: SessionPool
  readonly #queue: MessageQueue
  readonly #items: LiveItems
  readonly #end: RunEnd
  readonly #runner: TurnRunner
  readonly #agentTurns: AgentTurns
  readonly #questionnaires: Questionnaires
  readonly #approvals: Approvals
  /** By project, those whose end is told only once no subagent is running, since that may write between calls. */
  readonly #endedCalls = new Map<string, string[]>()

  /** Edits of the last message, restores and undos. */
  readonly rewind: Rewind

  readonly closeCutOff: RunEnd['closeCutOff']
  readonly setModel: SessionChanges['setModel']
  readonly setReasoningLevel: SessionChanges['setReasoningLevel']
  readonly replaceSession: SessionChanges['replaceSession']
  readonly compact: SessionChanges['compact']
  readonly release: SessionChanges['release']
  readonly releaseAccountProfileSessions: SessionChanges['releaseAccountProfileSessions']

  /**
   * Builds the parts in the order in which they need each other. A part that exists already is
   * handed on as a local; one that is made later, such as the queue for the session pool, is
   * reached through `this` inside a callback.
   */
  constructor(events: Pick<RuntimeEventBus, 'publish' | 'expireThrough'>, options: AgentManagerOptions) {
    // The parts look up turns in this one object, so a turn that one of them adds or removes is at
    // once the same for the others.
    const state = new LiveState(options)
    const sessions = new SessionPool(state, {
      open: (project, conversation) => options.createSession(project, conversation),
      onEvent: (projectId, conversationId, event) => {
        this.#tellOfCall(projectId, conversationId, event)
        // `begin` publishes the start of such a turn itself, so this event isn't forwarded to the
        // live items as well.
        if (isAgentTurnStart(event)) this.#agentTurns.begin(projectId, conversationId, event)
        else this.#items.forwardEvent(projectId, conversationId, event)
      },
      // An agent without `onAgentTurnReady` never offers a turn. For the others the session is
      // passed along, so that `offer` can turn down one that is no longer the loaded session.
      onOpened: (projectId, conversationId, session) =>
        session.onAgentTurnReady?.((start) =>
          this.#agentTurns.offer(projectId, conversationId, session, start),
        ),
      // Must stay a direct call: after a delay, a new message could have taken the project before
      // the deferred turns had their chance.
      onProjectFree: (projectId) => this.#agentTurns.startDeferred(projectId),
      hasWaitingMessages: (key) => this.#queue.has(key),
    })
    const queue = new MessageQueue(state, sessions, events, options.waitingMessages)
    // The live items get functions instead of the state, the pool and the queue. Each lookup
    // happens at the time of the call, so after a session was replaced the new one is found.
    const items = new LiveItems({
      events,
      activeTurn: (projectId, conversationId) => state.turns.get(conversationKey(projectId, conversationId)),
      loadedSession: (projectId, conversationId) =>
        sessions.loaded(conversationKey(projectId, conversationId))?.session,
      nextQueued: (projectId, conversationId, text) =>
        queue.next(conversationKey(projectId, conversationId), text),
      takeQueued: (projectId, conversationId, message) =>
        queue.take(conversationKey(projectId, conversationId), message),
      // The message now has an entry in the conversation, so it is no longer kept as a waiting
      // one. `lastMessages` holds one entry for each conversation: a later message replaces the
      // earlier.
      messageStored: ({ projectId, conversationId }, turnId, entryId) => {
        state.lastMessages.set(conversationKey(projectId, conversationId), { turnId, entryId })
        options.waitingMessages.forget(turnId)
      },
      setState: (projectId, conversationId, agentState, limitReached) =>
        state.setState(projectId, conversationId, agentState, limitReached),
      onMcpToolFailed: options.onMcpToolFailed,
      errorDiagnostics: options.errorDiagnostics,
      warn: options.warn,
    })
    const approvals = new Approvals(state, sessions, items)
    const end = new RunEnd({
      state,
      sessions,
      queue,
      events,
      options,
      // Settles both kinds of open request, so that no tool call goes on waiting for an answer.
      // The questionnaires are made further down, hence the field instead of a local.
      closeRequests: ({ projectId, conversationId }) => {
        const key = conversationKey(projectId, conversationId)
        approvals.denyAll(key)
        this.#questionnaires.cancelAll(key)
      },
    })
    // Takes the parts made so far, while the agents' own turns, the rewind and the session changes
    // need the runner and so have to follow it.
    const runner = new TurnRunner({ state, sessions, queue, items, approvals, end, events, options })

    this.#options = options
    this.#state = state
    this.#sessions = sessions
    this.#queue = queue
    this.#items = items
    this.#end = end
    this.#runner = runner
    this.#agentTurns = new AgentTurns({ state, sessions, queue, runner, events })
    this.#questionnaires = new Questionnaires(state, sessions, items, options.questionTimeoutSeconds)
    this.#approvals = approvals

    this.closeCutOff = end.closeCutOff.bind(end)
    this.rewind = new Rewind({ state, sessions, queue, runner, options })

    // No field keeps this object; the bound functions below hold it. Without `bind`, a call such
    // as `manager.setModel()` would run with the manager as its `this`.
    const changes = new SessionChanges({ state, sessions, queue, items, runner, events })
    this.setModel = changes.setModel.bind(changes)
    this.setReasoningLevel = changes.setReasoningLevel.bind(changes)
    this.replaceSession = changes.replaceSession.bind(changes)
    this.compact = changes.compact.bind(changes)
    this.release = changes.release.bind(changes)
    this.releaseAccountProfileSessions = changes.releaseAccountProfileSessions.bind(changes)
  }

  /** Starts a message as a turn, or queues it behind the one that runs; refuses what can't be done now. */
  prompt(project: ProjectRecord, conversation: StoredConversation, message: NewMessage): SentMessage {
    return this.#runner.send(project, conversation, message)
  }

  /** Resolves when the agent has stopped. Does nothing unless `turnId` is the running turn. */
  cancel(projectId: string, conversationId: string, turnId: string): Promise<void> {
    return this.#runner.cancel(projectId, conversationId, turnId)
  }

  removePending(projectId: string, conversationId: string, turnId: string): Promise<boolean> {
    return this.#queue.remove(projectId, conversationId, turnId)
  }

  steerPending(projectId: string, conversationId: string, turnId: string): Promise<boolean> {
    return this.#queue.steer(projectId, conversationId, turnId)
  }

  /**
   * Hands on only what may be shown of a waiting message. The private `attachmentContext` is
   * reduced to its labels, and the text meant for the session is left out. `contexts` and
   * `steering` are absent, not empty or false, when there is nothing to say.
   */
  pendingPrompts(projectId: string, conversationId: string): PendingPrompt[] {
    return this.#queue.list(conversationKey(projectId, conversationId)).map(({ message, steering }) => {
      const { turnId, prompt, mentions, references, images, attachments, attachmentContext } = message
      const contexts = promptContextLabels(attachmentContext)
      return {
        turnId,
        prompt,
        mentions,
        references,
        images,
        attachments,
        ...(contexts.length > 0 && { contexts }),
        ...(steering && { steering }),
      }
    })
  }

  turnsClosed(projectId: string): Promise<void> {
    return this.#state.turnsClosed(projectId)
  }

  isProjectBusy(projectId: string): boolean {
    return this.#state.isProjectBusy(projectId)
  }

  agentState({ summary }: StoredConversation): AgentState {
    return this.#state.agentState(summary.projectId, summary.id)
  }

  /**
   * Gives one entry per project, however many turns it has, and 'running' wins: a status is
   * replaced only while it isn't 'running'. Turns that are cancelling, running and cancelling, in
   * this order, give 'running'. A turn that has ended but is still listed doesn't count.
   */
  projectActivity(): { projectId: string; status: 'running' | 'cancelling' }[] {
    const activity = new Map<string, 'running' | 'cancelling'>()
    for (const { projectId, status, ended } of this.#state.turns.values())
      if (!ended && activity.get(projectId) !== 'running') activity.set(projectId, status)
    return [...activity].map(([projectId, status]) => ({ projectId, status }))
  }

  /**
   * A turn that has ended but isn't closed yet gives undefined, the same as no turn.
   */
  activeTurnId(projectId: string, conversationId: string): string | undefined {
    const turn = this.#state.turns.get(conversationKey(projectId, conversationId))
    return turn?.ended ? undefined : turn?.turnId
  }

  /** The running turn as the conversation shows it. */
  activeItems(projectId: string, conversationId: string): ThreadItem[] {
    return this.#items.activeItems(projectId, conversationId)
  }

  /** The event that started the running turn. */
  activeStart(projectId: string, conversationId: string): { id: number; timestamp: string } | undefined {
    return this.#items.activeStart(projectId, conversationId)
  }

  /** Counts the turn ends written since the service started. A reader retries when the count changed during its read. */
  turnEndsRecorded(projectId: string, conversationId: string): number {
    return this.#end.recorded(projectId, conversationId)
  }

  /** The outside agent behind the loaded session. */
  sessionRuntime(projectId: string, conversationId: string): string | undefined {
    return this.#loaded(projectId, conversationId)?.runtime
  }

  /**
   * Undefined can mean that no session is loaded, that the agent has no such activity to report,
   * or that there is none now.
   */
  nativeActivity(projectId: string, conversationId: string): NativeActivity | undefined {
    return this.#loaded(projectId, conversationId)?.nativeActivity?.()
  }

  /**
   * Refuses without a loaded session too, and doesn't open one: a task could only belong to a
   * session that is already there.
   */
  async cancelNativeTask(projectId: string, conversationId: string, taskId: string): Promise<void> {
    const session = this.#loaded(projectId, conversationId)
    if (!session?.cancelNativeTask) throw new AgentRefusal('The agent has no active native tasks')
    await session.cancelNativeTask(taskId)
  }

  /**
   * By default this opens a session when none is loaded. Pass `loadSession: false` for a mere look
   * that must not have this effect.
   */
  async contextUsage(
    project: ProjectRecord,
    conversation: StoredConversation,
    { loadSession = true } = {},
  ): Promise<AgentContextUsage | undefined> {
    const key = conversationKey(project.id, conversation.summary.id)
    if (loadSession && !this.#sessions.loaded(key)) await this.#sessions.get(project, conversation)
    return this.#sessions.contextUsage(key)
  }

  /**
   * A loaded session answers for itself, and if it lacks `getSkills` the list is empty. The
   * options are asked only when no session is loaded.
   */
  async skills(project: ProjectRecord, conversation: StoredConversation): Promise<ComposerSkill[]> {
    const session = this.#loaded(project.id, conversation.summary.id)
    return session ? (session.getSkills?.() ?? []) : this.#options.loadSkills(project, conversation)
  }

  askQuestionnaire(
    projectId: string,
    conversationId: string,
    toolCallId: string,
    request: QuestionnaireRequest,
    options?: AskOptions & { signal?: AbortSignal },
  ): Promise<QuestionnaireReply> {
    return this.#questionnaires.ask(projectId, conversationId, toolCallId, request, options)
  }

  holdQuestionnaire(projectId: string, conversationId: string, requestId: string) {
    this.#questionnaires.hold(projectId, conversationId, requestId)
  }

  /** Stops the countdown of all open questionnaires, after automatic answers were turned off. */
  holdQuestionnaires() {
    this.#questionnaires.holdAll()
  }

  answerQuestionnaire(
    projectId: string,
    conversationId: string,
    requestId: string,
    answers: readonly AnswerEntry[] = [],
    cancelled = false,
  ): Promise<void> {
    return this.#questionnaires.answer(projectId, conversationId, requestId, answers, cancelled)
  }

  /** Never fails: whatever ends without a decision is denied. */
  askApproval(
    projectId: string,
    conversationId: string,
    requestId: string,
    request: ApprovalRequest,
    signal?: AbortSignal,
  ): Promise<ApprovalDecision> {
    return this.#approvals.ask(projectId, conversationId, requestId, request, signal)
  }

  /**
   * Throws when neither the open requests nor the loaded outside agent accepts the answer, and
   * when 'allow-always' is given to a request that doesn't offer it.
   */
  answerApproval(projectId: string, conversationId: string, requestId: string, decision: ApprovalDecision) {
    this.#approvals.answer(projectId, conversationId, requestId, decision)
  }

  /** Call after the settings, tools or skills that the project's sessions were built from have changed. */
  invalidateProjectSessions(projectId: string) {
    this.#sessions.invalidateProject(projectId)
  }

  releaseRuntimeSessions(runtime: string) {
    this.#sessions.releaseRuntime(runtime)
  }

  forgetProject(projectId: string) {
    this.#sessions.forgetProject(projectId)
    this.#state.forgetStates(projectId)
  }

  /** Stops every run and waits until each is closed and every session has shut down. */
  async close(): Promise<void> {
    const state = this.#state
    // Comes first, so that a turn which an agent offers from now on is dropped instead of started
    // during the shutdown.
    state.closing = true
    for (const turn of state.turns.values()) {
      // Changing the turn itself matters as well as telling the state: a run that asks for
      // approval after this is denied at once, since its turn isn't 'running'.
      turn.status = 'cancelling'
      state.setState(turn.projectId, turn.conversationId, { status: 'cancelling' })
    }
    // A run may be waiting for one of these answers. Both must be closed before the runs are
    // awaited below, or that wait might never end.
    this.#questionnaires.close()
    this.#approvals.close()
    await this.#sessions.close(async () => {
      // `allSettled` waits for every run even if one fails, where `Promise.all` would stop waiting
      // at the first failure.
      await Promise.allSettled(state.runs)
      await state.mutations.idle()
    })
  }

  /**
   * Reports tool calls to the options. An end is held back while the session has a running
   * subagent, and a later tool event that finds none tells all that were held. If calls a and b
   * end during a subagent's work, the list is [a, b]; when c starts after that work, a and b are
   * told as ended, then c as started.
   */
  #tellOfCall(projectId: string, conversationId: string, event: AgentSessionEvent) {
    if (event.type !== 'tool_execution_start' && event.type !== 'tool_execution_end') return
    const { toolCallId, toolName, onlyReads, began, hasRun } = event as AgentSessionEvent & ToolEvent
    const session = this.#loaded(projectId, conversationId)
    const ended = this.#endedCalls.get(projectId) ?? []
    if (event.type === 'tool_execution_end') ended.push(toolCallId)
    // An agent without native activity has no tasks here, so the end of its call is told at once.
    const tasks = session?.nativeActivity?.()?.tasks ?? []
    const goesOn = tasks.some(({ kind, status }) => kind === 'subagent' && status === 'running')
    // Stores a new array instead of emptying the old one, which the loop below still reads. As
    // this happens before the callbacks, an id isn't told twice if one of them throws or causes
    // another tool event.
    this.#endedCalls.set(projectId, goesOn ? ended : [])
    if (!goesOn) for (const id of ended) this.#options.onCallEnded(projectId, id)
    // Starts are told for outside agents only, those with a `runtime`, whereas ends are told for
    // the built-in agent too.
    if (event.type === 'tool_execution_start' && session?.runtime !== undefined)
      this.#options.onCallStarted(projectId, { id: toolCallId, tool: toolName, onlyReads, began, hasRun })
  }

  /**
   * Finds a session only if it is loaded already, and never opens one, so callers must handle
   * undefined.
   */
  #loaded(projectId: string, conversationId: string): AgentSession | undefined {
    return this.#sessions.loaded(conversationKey(projectId, conversationId))?.session
  }
}
