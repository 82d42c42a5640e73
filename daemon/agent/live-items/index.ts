import type { AgentError } from '#shared/agent/agent-error.ts'
import type { AgentState } from '#shared/agent/conversation-view.ts'
import { terminalAgentItemId, type ThreadItem } from '#shared/agent/turns.ts'
import type { RuntimeEventType } from '#shared/core/contracts.ts'
import type { RuntimeEventData } from '#shared/core/event-data.ts'
import type { RuntimeEvent, RuntimeEventBus } from '#shared/core/events.ts'
import { AGENT_ERROR_ENTRY, normalizeAgentError } from '../agent-errors/index.ts'
import type { ActiveTurn, QueuedPrompt } from '../agent-manager/active-turn.ts'
import type { AgentSession, AgentSessionEvent } from '../agent-manager/agent-session.ts'
import { APPROVAL_ENTRY } from '../conversations/conversation-items.ts'
import { shownParts, userMessageItems } from '../messages/user-message-items.ts'
import { closedItem, type RunStatus } from './closed-item.ts'
import { applySessionEvent } from './session-events.ts'

/** What `LiveItems` needs from the agent manager. */
interface LiveTurnHost {
  events: Pick<RuntimeEventBus, 'publish' | 'expireThrough'>
  activeTurn(projectId: string, conversationId: string): ActiveTurn | undefined
  loadedSession(projectId: string, conversationId: string): AgentSession | undefined
  /** The waiting message that begins with this text. */
  nextQueued(projectId: string, conversationId: string, text: string): QueuedPrompt | undefined
  /** Takes that message off its list. */
  takeQueued(projectId: string, conversationId: string, message: QueuedPrompt): void
  /** Called once the message that began as `turnId` is in the session file. */
  messageStored(turn: ActiveTurn, turnId: string, entryId: string): void
  setState(projectId: string, conversationId: string, state: AgentState, limitReached?: boolean): void
  onMcpToolFailed: (server: string, tool: string, message: string) => void
  errorDiagnostics: () => Record<string, unknown>
  warn: (message: string, error?: unknown) => void
}

/** The items of running turns. Everything here is synchronous, so events always match the turn's state. */
export class LiveItems {
  readonly host: LiveTurnHost

  constructor(host: LiveTurnHost) {
    this.host = host
  }

  /** Handles an event of a conversation's session. Events after the turn has closed are ignored. */
  forwardEvent(projectId: string, conversationId: string, event: AgentSessionEvent) {
    const turn = this.host.activeTurn(projectId, conversationId)
    if (turn) applySessionEvent(this, turn, event)
  }

  startItem(turn: ActiveTurn, item: ThreadItem): RuntimeEvent {
    turn.items.set(item.id, item)
    return this.#publish(turn, 'item.started', { item })
  }

  /** Starts the item when the turn doesn't have it yet. */
  updateItem(turn: ActiveTurn, item: ThreadItem) {
    const type = turn.items.has(item.id) ? 'item.updated' : 'item.started'
    turn.items.set(item.id, item)
    this.#publish(turn, type, { item })
  }

  completeItem(turn: ActiveTurn, item: ThreadItem) {
    const before = turn.items.get(item.id)
    if (
      item.type === 'approvalRequest' &&
      before?.type === 'approvalRequest' &&
      before.status === 'inProgress'
    )
      this.session(turn)?.sessionManager.appendCustomEntry(APPROVAL_ENTRY, { version: 1, item })
    turn.items.set(item.id, item)
    this.#publish(turn, 'item.completed', { item })
  }

  /** The interface drops a finished item that has nothing to show. */
  removeItem(turn: ActiveTurn, id: string) {
    this.completeItem(turn, {
      id,
      turnId: turn.turnId,
      type: 'agentMessage',
      text: '',
      status: 'completed',
    })
    turn.items.delete(id)
  }

  /** Streamed text goes out as pieces, never as a whole item again. */
  appendItemText(turn: ActiveTurn, itemId: string, delta: string) {
    const item = turn.items.get(itemId)
    if (item?.type !== 'agentMessage' && item?.type !== 'reasoning') return
    turn.items.set(itemId, { ...item, text: item.text + delta })
    const type = item.type === 'reasoning' ? 'item.reasoning.textDelta' : 'item.agentMessage.delta'
    this.#publish(turn, type, { itemId, delta })
  }

  /** Closes whatever a run left open. */
  completeOpenItems(turn: ActiveTurn, status: RunStatus, error?: AgentError) {
    for (const item of turn.items.values()) {
      const closed = closedItem(item, turn, status, error)
      if (!closed) continue
      this.completeItem(turn, closed.item)
      if (closed.remove) turn.items.delete(item.id)
    }
  }

  /** A finished turn shows the status of its last agent message, so a stopped or failed turn must end with one. */
  ensureTerminalAgentItem(turn: ActiveTurn, status: 'cancelled' | 'failed', error?: AgentError) {
    const last = [...turn.items.values()].findLast((item) => item.type === 'agentMessage')
    if (last?.status === status) {
      if (error && last.error !== error) this.completeItem(turn, { ...last, error })
      return
    }
    const { turnId } = turn
    const item = { id: terminalAgentItemId(turnId), turnId, type: 'agentMessage', text: '' } as const
    this.startItem(turn, { ...item, status: 'inProgress' })
    this.completeItem(turn, { ...item, status, ...(error && { error }) })
  }

  markCancelled(turn: ActiveTurn) {
    this.completeOpenItems(turn, 'cancelled')
    this.ensureTerminalAgentItem(turn, 'cancelled')
    this.host.setState(turn.projectId, turn.conversationId, { status: 'idle' })
    this.#publish(turn, 'agent.cancelled', {})
  }

  markError(turn: ActiveTurn, failure: AgentError) {
    const error = this.turnError(turn, failure)
    this.completeOpenItems(turn, 'failed', error)
    this.ensureTerminalAgentItem(turn, 'failed', error)
    this.#saveError(turn, error)

    // A planning turn isn't continued after a usage limit: the continuation would not be read-only.
    const limitReached = error.code === 'quota_exceeded' && turn.mode !== 'planning'
    const { message, code, diagnostics } = error
    this.host.setState(turn.projectId, turn.conversationId, { status: 'error', error: message }, limitReached)
    this.#publish(turn, 'agent.error', {
      error: message,
      ...(code && { code }),
      ...(diagnostics && { diagnostics }),
    })
  }

  /** An error with everything known of the request behind it. */
  turnError(turn: ActiveTurn, error: AgentError): AgentError {
    const model = this.session(turn)?.model
    return normalizeAgentError(error.message, {
      ...(model && { provider: model.provider, model: model.id, endpoint: model.baseUrl }),
      ...error.diagnostics,
      ...this.host.errorDiagnostics(),
      ...(turn.retryAttempts !== undefined && { retryAttempts: turn.retryAttempts }),
    })
  }

  retryError(turn: ActiveTurn, message: string | undefined): AgentError {
    const error = normalizeAgentError(message)
    // Prefer the earlier report of the same failure, which has the provider's details.
    return this.turnError(turn, turn.lastError?.message === error.message ? turn.lastError : error)
  }

  /** The running turn as the conversation shows it, its message first. */
  activeItems(projectId: string, conversationId: string): ThreadItem[] {
    const turn = this.host.activeTurn(projectId, conversationId)
    if (!turn) return []
    if (turn.initiator === 'agent') return [...turn.items.values()]
    const { turnId, prompt, checkpointId, startedAt } = turn
    const message = userMessageItems({
      id: `${turnId}:user`,
      turnId,
      text: prompt,
      parts: shownParts(turn),
      checkpointId,
      timestamp: startedAt,
    })
    return [...message, ...turn.items.values()]
  }

  /** The event that began the running turn. */
  activeStart(projectId: string, conversationId: string): { id: number; timestamp: string } | undefined {
    const { startedEventId, startedAt } = this.host.activeTurn(projectId, conversationId) ?? {}
    if (startedEventId === undefined || startedAt === undefined) return undefined
    return { id: startedEventId, timestamp: new Date(startedAt).toISOString() }
  }

  session({ projectId, conversationId }: ActiveTurn) {
    return this.host.loadedSession(projectId, conversationId)
  }

  #saveError(turn: ActiveTurn, error: AgentError) {
    const isBefore = !turn.userMessageStarted || turn.isUnstored
    const entry = { version: 1, error, ...(isBefore && { beforeUserMessage: true }) }
    try {
      this.session(turn)?.sessionManager.appendCustomEntry(AGENT_ERROR_ENTRY, entry)
    } catch (failure) {
      this.host.warn('Could not save agent failure diagnostics', failure)
    }
  }

  #publish<Type extends RuntimeEventType>(
    turn: ActiveTurn,
    type: Type,
    data: RuntimeEventData[Type],
  ): RuntimeEvent {
    const { projectId, conversationId, turnId } = turn
    return this.host.events.publish(projectId, type, data, { conversationId, turnId })
  }
}
