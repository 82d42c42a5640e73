import type { RuntimeEventBus } from '#shared/core/events.ts'
import { conversationKey, isKeyOfProject } from '../conversation-key.ts'
import type { AgentSession, StartAgentTurn } from './agent-session.ts'
import type { LiveState } from './live-state.ts'
import type { MessageQueue } from './message-queue.ts'
import type { SessionPool } from './session-pool.ts'
import { newTurn, type TurnRunner } from './turn-runner.ts'

interface AgentTurnsParts {
  state: LiveState
  sessions: SessionPool
  queue: MessageQueue
  runner: TurnRunner
  events: Pick<RuntimeEventBus, 'publish'>
}

interface DeferredTurn {
  projectId: string
  conversationId: string
  start: StartAgentTurn
}

/** Turns that outside coding agents want to begin by themselves: each starts when a message could start too. */
export class AgentTurns {
  readonly #parts: AgentTurnsParts
  readonly #deferred = new Map<string, DeferredTurn>()

  constructor(parts: AgentTurnsParts) {
    this.#parts = parts
  }

  /** An agent wants a turn: now, or when the conversation's own turn is closed. */
  offer(projectId: string, conversationId: string, session: AgentSession, start: StartAgentTurn) {
    const { state, sessions } = this.#parts
    const key = conversationKey(projectId, conversationId)
    const isLoaded = () => sessions.loaded(key)?.session === session
    if (state.closing || !isLoaded()) return

    const take = () => this.#take({ projectId, conversationId, start: () => isLoaded() && start() })
    const turn = state.turns.get(key)
    if (turn) turn.nextAgentTurn = take
    else take()
  }

  /** Tracks a turn that the agent has started like any other turn. */
  begin(projectId: string, conversationId: string, { done }: AgentTurnStartEvent) {
    const { state, sessions, runner, events } = this.#parts
    const key = conversationKey(projectId, conversationId)
    const managed = sessions.loaded(key)
    if (!managed || state.turns.has(key) || state.closing) return

    const turn = newTurn(managed.project, managed.conversation, { prompt: '' })
    turn.initiator = 'agent'
    turn.userMessageStarted = true // the first message that starts is a queued one
    state.turns.set(key, turn)
    state.setState(projectId, conversationId, { status: 'running' })
    const scope = { conversationId, turnId: turn.turnId }
    const started = events.publish(projectId, 'agent.started', { prompt: '', initiator: 'agent' }, scope)
    turn.startedEventId = started.id
    turn.startedAt = Date.parse(started.timestamp)
    void runner.track(
      turn,
      done.then(() => runner.complete(turn)),
    )
  }

  /** Starts the project's deferred turns. Call it synchronously when the project becomes free. */
  startDeferred(projectId: string) {
    const { state, sessions, queue } = this.#parts
    for (const [key, turn] of this.#deferred) {
      if (!isKeyOfProject(key, projectId)) continue
      if (state.closing || !sessions.loaded(key)) this.#deferred.delete(key)
      else if (!state.isProjectBusy(projectId)) {
        this.#deferred.delete(key)
        if (!turn.start() && !state.turns.has(key)) queue.clear(projectId, turn.conversationId)
      }
    }
  }

  /** Returns whether the turn started or was deferred; false means that it was dropped. */
  #take(turn: DeferredTurn): boolean {
    const { state } = this.#parts
    const key = conversationKey(turn.projectId, turn.conversationId)
    if (state.closing) return false
    if (state.isProjectBusy(turn.projectId)) {
      this.#deferred.set(key, turn)
      return true
    }
    this.#deferred.delete(key)
    return turn.start()
  }
}

/** The session event that announces such a turn; `done` settles when its run is over. */
interface AgentTurnStartEvent {
  type: 'agent_turn_start'
  done: Promise<void>
}

export function isAgentTurnStart(event: { type: string }): event is AgentTurnStartEvent {
  return event.type === 'agent_turn_start'
}
