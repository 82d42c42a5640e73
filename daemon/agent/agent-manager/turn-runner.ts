import { randomUUID } from 'node:crypto'
import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { withWriteWatcher } from '../../core/files/watched-writes.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import { thrownAgentError } from '../agent-errors/index.ts'
import { PLANNING_CONTEXT } from '../agent-prompts/common.ts'
import { conversationKey } from '../conversation-key.ts'
import type { StoredConversation } from '../conversations/index.ts'
import type { LiveItems } from '../live-items/index.ts'
import { toPiImage } from '../messages/message-content.ts'
import { withProjectDesignContext } from '../messages/prompt-context.ts'
import { appendPromptDetails } from '../messages/prompt-details.ts'
import { shownParts } from '../messages/user-message-items.ts'
import { wireText } from '../messages/wire-prompt.ts'
import {
  emptyStreamState,
  type ActiveTurn,
  type QueuedPrompt,
  type TurnMessage,
  type TurnMode,
} from './active-turn.ts'
import type { AgentSession } from './agent-session.ts'
import type { Approvals } from './approvals.ts'
import type { LiveState } from './live-state.ts'
import { queuedEventData, waitingMessage, type MessageQueue } from './message-queue.ts'
import type { AgentManagerOptions, RunOutcome } from './options.ts'
import { AgentRefusal, ARCHIVING, CLOSING, PUTTING_BACK } from './refusal.ts'
import type { RunEnd } from './run-end.ts'
import type { SessionPool } from './session-pool.ts'

/** Tools that look back in the conversation are part of every run that has them. */
const RECALL_TOOLS = ['recall_image', 'recall_history']
const NOT_ACTIVE = 'Agent run is no longer active'

export interface NewMessage extends Partial<TurnMessage> {
  prompt: string
  mode?: TurnMode
  turnId?: string
  /** The plugin that sends the message instead of the person. */
  source?: { plugin: string }
}

export interface SentMessage {
  turnId: string
  /** The message waits behind a turn. */
  queued: boolean
  /** Started: the run's outcome. Queued: settles once the agent has the message. */
  result: Promise<RunOutcome | void>
  /** Resolves once a started message is persisted. Without that it doesn't reach the agent. */
  kept?: Promise<void>
}

interface TurnRunnerParts {
  state: LiveState
  sessions: SessionPool
  queue: MessageQueue
  items: LiveItems
  approvals: Approvals
  end: RunEnd
  events: Pick<RuntimeEventBus, 'publish'>
  options: AgentManagerOptions
}

/** Decides what happens to a message: it is refused, started as a turn, or queued behind the running turn. */
export class TurnRunner {
  readonly #parts: TurnRunnerParts

  constructor(parts: TurnRunnerParts) {
    this.#parts = parts
  }

  send(project: ProjectRecord, conversation: StoredConversation, message: NewMessage): SentMessage {
    const { state, queue } = this.#parts
    const key = conversationKey(project.id, conversation.summary.id)
    const active = state.turns.get(key)
    const mode = message.mode ?? 'normal'

    if (!message.prompt.trim() && !message.images?.length && !message.attachmentContext?.trim())
      throw new AgentRefusal('Prompt must not be empty')
    if (state.closing) throw new AgentRefusal(CLOSING)
    if (state.archiving.has(key)) throw new AgentRefusal(ARCHIVING)
    if (message.source && state.isProjectBusy(project.id))
      throw new AgentRefusal('Wait for the project to finish before sending a plugin message', 'agent_busy')
    if (active?.ended) return this.#sendAfterClosing(active, message)
    if (state.puttingBack.has(project.id)) throw new AgentRefusal(PUTTING_BACK, 'workspace_busy')
    if (state.revisions.has(key))
      throw new AgentRefusal('A message edit is already starting in this conversation')
    if (!active && state.isProjectBusy(project.id))
      throw new AgentRefusal('Wait for the other conversation in this project to finish', 'agent_busy')
    if (active) {
      if (mode !== 'normal')
        throw new AgentRefusal('Wait for the agent to finish before changing plan mode', 'agent_busy')
      if (active.status === 'cancelling') throw new AgentRefusal('Wait for the agent to stop', 'agent_busy')
      return this.#queue(active, message)
    }
    queue.clear(project.id, conversation.summary.id)
    return this.start(project, conversation, message)
  }

  /** Starts a turn without the admission checks. `left` is the branch that an edit of the last message abandons. */
  start(
    project: ProjectRecord,
    conversation: StoredConversation,
    message: NewMessage,
    edit?: { left: SessionEntry[] },
  ): SentMessage {
    const { state, events, options } = this.#parts
    const turn = newTurn(project, conversation, message)
    turn.left = edit?.left
    const { projectId, conversationId, turnId } = turn
    state.turns.set(conversationKey(projectId, conversationId), turn)
    state.setState(projectId, conversationId, { status: 'running' })

    const revision = edit && { revision: 'last-turn' as const }
    const replayData = turn.images.length > 0 ? { prompt: turn.prompt, ...revision } : undefined
    const started = events.publish(
      projectId,
      'agent.started',
      { prompt: turn.prompt, ...shownParts(turn), ...revision },
      { conversationId, turnId },
      replayData,
    )
    turn.startedEventId = started.id
    turn.startedAt = Date.parse(started.timestamp)
    // Loading the session and the first snapshot can take a while before the message is in the conversation's file.
    const kept = turn.source
      ? undefined
      : options.waitingMessages.keep(waitingMessage(projectId, conversationId, turn))
    kept?.catch(() => {}) // the run reports it
    // Whoever sent the message didn't write what the agent writes.
    const run = withWriteWatcher(undefined, () => this.#run(turn, kept))
    return { turnId, queued: false, result: this.track(turn, run), kept }
  }

  /** Follows a run to its end and closes its turn, whatever the outcome. */
  track(turn: ActiveTurn, run: Promise<RunOutcome>): Promise<RunOutcome> {
    const { state, end } = this.#parts
    const completion = run.then(
      async (outcome) => {
        state.runs.delete(completion)
        await end.finish(turn, outcome)
        return outcome
      },
      async (error) => {
        state.runs.delete(completion)
        await end.finish(turn, undefined)
        throw error
      },
    )
    state.runs.add(completion)
    completion.catch(() => {}) // the turn's items report the failure
    return completion
  }

  /** The outcome of a run that returned normally. Its last answer may still have failed. */
  complete(turn: ActiveTurn): RunOutcome {
    const { state, items, events } = this.#parts
    const { projectId, conversationId, turnId, lastError } = turn
    if (turn.status === 'cancelling') return this.#cancelled(turn)
    // The session's last message may be of an earlier turn: some failures are taken out of its context.
    if (lastError) {
      items.markError(turn, lastError)
      throw new Error(lastError.message)
    }
    items.completeOpenItems(turn, 'completed')
    state.setState(projectId, conversationId, { status: 'idle' })
    events.publish(projectId, 'agent.completed', {}, { conversationId, turnId })
    return 'completed'
  }

  async cancel(projectId: string, conversationId: string, turnId: string): Promise<void> {
    const { state, sessions, queue, approvals } = this.#parts
    const key = conversationKey(projectId, conversationId)
    const turn = state.turns.get(key)
    if (turn?.turnId !== turnId || turn.status !== 'running' || turn.ended) return

    turn.status = 'cancelling'
    turn.stop.abort(new AgentRefusal(NOT_ACTIVE))
    state.setState(projectId, conversationId, { status: 'cancelling' })
    approvals.denyAll(key)
    const session = sessions.loaded(key)?.session
    if (!session) return queue.clear(projectId, conversationId)
    await state.mutations.run(key, () => queue.stop(projectId, conversationId))
    session.abortCompaction?.()
    await session.abort()
  }

  async #run(turn: ActiveTurn, kept?: Promise<void>): Promise<RunOutcome> {
    try {
      await this.#prompt(turn, kept)
    } catch (error) {
      if (turn.status === 'cancelling') return this.#cancelled(turn)
      const failure = thrownAgentError(error)
      this.#parts.items.markError(
        turn,
        turn.lastError?.message === failure.message ? turn.lastError : failure,
      )
      throw error
    }
    return this.complete(turn)
  }

  async #prompt(turn: ActiveTurn, kept?: Promise<void>): Promise<void> {
    const session = await this.#session(turn)
    await kept
    turn.attachmentContext = await this.#designContext(turn, turn.attachmentContext)
    if (turn.status === 'cancelling') return

    session.setActiveToolsByName?.(this.#toolNames(turn.mode, session))
    const wirePrompt = wireText(turn, turn.source) + turn.attachmentContext
    appendPromptDetails(session.sessionManager, turn, wirePrompt)
    await session.prompt(wirePrompt, {
      ...(turn.images.length > 0 && { images: turn.images.map(toPiImage) }),
      ...(turn.mode === 'planning' && { context: PLANNING_CONTEXT }),
    })
  }

  /** Stop doesn't wait for a session that is still loading, but the turn isn't closed before. */
  async #session({ project, conversation, stop }: ActiveTurn): Promise<AgentSession> {
    return (await untilAborted(this.#parts.sessions.get(project, conversation), stop.signal)).session
  }

  #cancelled(turn: ActiveTurn): RunOutcome {
    this.#parts.items.markCancelled(turn)
    return 'cancelled'
  }

  #toolNames(mode: TurnMode, session: AgentSession): string[] {
    const names = this.#parts.options.activeToolNames(mode, session)
    const registered = new Set(session.getAllTools?.().map(({ name }) => name))
    return [...new Set([...names, ...RECALL_TOOLS.filter((name) => registered.has(name))])]
  }

  /** Adds the project's current design to the message's private context. */
  async #designContext(
    { project, projectId, conversationId }: ActiveTurn,
    privateContext: string,
  ): Promise<string> {
    const managed = this.#parts.sessions.loaded(conversationKey(projectId, conversationId))
    const design = await this.#parts.options.designContext(project, Boolean(managed?.designContext))
    if (managed) managed.designContext = design
    return withProjectDesignContext(privateContext, design)
  }

  #queue(turn: ActiveTurn, message: NewMessage): SentMessage {
    const turnId = message.turnId ?? randomUUID()
    const key = conversationKey(turn.projectId, turn.conversationId)
    return {
      turnId,
      queued: true,
      result: this.#inQueue(key, () => this.#deliver(turn, { ...message, turnId })),
    }
  }

  /** The turn's run has ended, so the message is sent again once the turn is closed. */
  #sendAfterClosing(turn: ActiveTurn, message: NewMessage): SentMessage {
    const turnId = message.turnId ?? randomUUID()
    const key = conversationKey(turn.projectId, turn.conversationId)
    const result = this.#inQueue(key, () => {
      if (this.#parts.state.turns.get(key) === turn) throw new AgentRefusal(NOT_ACTIVE)
      return this.#sendAgain(turn, { ...message, turnId })
    })
    return { turnId, queued: true, result }
  }

  /** Awaiting later work inside the queue would deadlock, so a mutation returns that promise in a field. */
  #inQueue(key: string, mutation: () => Promise<Waiting> | Waiting): Promise<void> {
    const result = this.#parts.state.mutations.run(key, mutation).then(({ delivered }) => delivered)
    result.catch(() => {}) // the sender may not be waiting
    return result
  }

  async #deliver(turn: ActiveTurn, message: NewMessage & { turnId: string }): Promise<Waiting> {
    const { queue } = this.#parts
    const { projectId, conversationId } = turn
    const queued = await this.#addToQueue(turn, message)
    try {
      if (await this.#handOver(turn, queued)) return { delivered: undefined }
    } catch (error) {
      // Stop has given it back to the person.
      if (!queue.holds(conversationKey(projectId, conversationId), queued)) return { delivered: undefined }
      queue.drop(projectId, conversationId, queued)
      throw error
    }
    queue.drop(projectId, conversationId, queued)
    return this.#sendAgain(turn, message)
  }

  /** Hands a queued message to the session. Returns false when the run has ended. */
  async #handOver(turn: ActiveTurn, message: QueuedPrompt): Promise<boolean> {
    const { state, queue } = this.#parts
    const key = conversationKey(turn.projectId, turn.conversationId)
    const session = await this.#session(turn)
    const active = state.turns.get(key)
    if (active?.status !== 'running') throw new AgentRefusal(NOT_ACTIVE)
    if (active.ended) return false
    if (!queue.holds(key, message)) return true // already sent when a compaction ended
    if (!session.followUp) throw new AgentRefusal('The current agent session cannot queue follow-ups')
    await session.followUp(message.wirePrompt, message.images.map(toPiImage))
    return true
  }

  async #addToQueue(turn: ActiveTurn, message: NewMessage & { turnId: string }): Promise<QueuedPrompt> {
    const { projectId, conversationId } = turn
    const { turnId } = message
    const content = completeMessage(message)
    const attachmentContext = await this.#designContext(turn, content.attachmentContext)
    const wirePrompt = wireText(content) + attachmentContext
    const waiting = { ...content, turnId, attachmentContext, wirePrompt }
    const { data, replayData } = queuedEventData(waiting)
    const scope = { conversationId, turnId }
    const event = this.#parts.events.publish(projectId, 'prompt.queued', data, scope, replayData)
    const queued = { ...waiting, queuedEventId: event.id }
    await this.#parts.queue.add(projectId, conversationId, queued)
    return queued
  }

  #sendAgain({ project, conversation }: ActiveTurn, message: NewMessage): Waiting {
    const sent = this.send(project, conversation, message)
    return { delivered: sent.queued ? sent.result.then(() => {}) : undefined }
  }
}

interface Waiting {
  delivered: Promise<void> | undefined
}

export function newTurn(
  project: ProjectRecord,
  conversation: StoredConversation,
  message: NewMessage,
): ActiveTurn {
  return {
    ...completeMessage(message),
    ...emptyStreamState(),
    project,
    projectId: project.id,
    conversationId: conversation.summary.id,
    conversation,
    turnId: message.turnId ?? randomUUID(),
    ...(message.source && { source: message.source }),
    mode: message.mode ?? 'normal',
    status: 'running',
    stop: new AbortController(),
    ended: false,
    hasCheckpoint: false,
    userMessageStarted: false,
  }
}

function completeMessage(message: NewMessage): TurnMessage {
  const {
    prompt,
    mentions = [],
    references = [],
    images = [],
    attachments = [],
    uploads = [],
    attachmentContext = '',
  } = message
  return { prompt, mentions, references, images, attachments, uploads, attachmentContext }
}
