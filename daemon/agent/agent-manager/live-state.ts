import type { AgentState } from '#shared/agent/conversation-view.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { conversationKey, isKeyOfProject } from '../conversation-key.ts'
import type { ActiveTurn } from './active-turn.ts'
import type { AgentManagerOptions } from './options.ts'
import { AgentRefusal, CLOSING } from './refusal.ts'

/**
 * Which conversations work, and what holds others back. Everything here is keyed by conversation, unless it says
 * otherwise, and checked and changed within one step of the event loop.
 */
export class LiveState {
  readonly turns = new Map<string, ActiveTurn>()
  /** Conversations whose last message is being edited, or that are being taken back. */
  readonly revisions = new Set<string>()
  readonly archiving = new Set<string>()
  /** Projects whose files a restore or an undo is changing. */
  readonly puttingBack = new Set<string>()
  /** Changes to a conversation's waiting messages and the closing of its turns, one at a time. */
  readonly mutations = new KeyedQueue()
  readonly runs = new Set<Promise<unknown>>()
  closing = false
  readonly #states = new Map<string, AgentState>()
  readonly #options: Pick<AgentManagerOptions, 'onActivityChange' | 'onLimitChange'>

  constructor(options: Pick<AgentManagerOptions, 'onActivityChange' | 'onLimitChange'>) {
    this.#options = options
  }

  /** A turn counts until it is closed, a little longer than its conversation reads as running. */
  isProjectBusy(projectId: string): boolean {
    const isOfProject = (key: string) => isKeyOfProject(key, projectId)
    return (
      this.puttingBack.has(projectId) ||
      this.turns.keys().some(isOfProject) ||
      this.revisions.keys().some(isOfProject)
    )
  }

  isConversationBusy(key: string): boolean {
    return this.turns.has(key) || this.revisions.has(key)
  }

  /** Waits until the turns of a project whose runs are over are closed. */
  async turnsClosed(projectId: string): Promise<void> {
    await this.mutations.idle((key) => isKeyOfProject(key, projectId))
  }

  /** Waits for the closing of a turn whose run is over, so that what follows isn't refused for it. */
  async turnClosed(key: string): Promise<void> {
    if (!this.turns.get(key)?.ended) return
    await this.mutations.idle((each) => each === key)
    if (this.closing) throw new AgentRefusal(CLOSING)
  }

  agentState(projectId: string, conversationId: string): AgentState {
    return this.#states.get(conversationKey(projectId, conversationId)) ?? { status: 'idle' }
  }

  setState(projectId: string, conversationId: string, state: AgentState, limitReached = false) {
    this.#states.set(conversationKey(projectId, conversationId), state)
    this.#options.onActivityChange?.()
    this.#options.onLimitChange?.(projectId, conversationId, limitReached)
  }

  forgetStates(projectId: string) {
    for (const key of this.#states.keys()) if (isKeyOfProject(key, projectId)) this.#states.delete(key)
  }
}
