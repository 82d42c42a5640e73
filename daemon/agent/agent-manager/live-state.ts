import type { AgentState } from '#shared/agent/conversation-view.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { conversationKey, isKeyOfProject } from '../conversation-key.ts'
import type { ActiveTurn, TurnMessage } from './active-turn.ts'
import type { AgentManagerOptions } from './options.ts'
import { AgentRefusal, CLOSING } from './refusal.ts'

/** A conversation's latest message. Windows that saw it being sent know it by the id of its turn. */
type LastMessage =
  | { turnId: string; entryId: string; unsent?: undefined }
  /** The conversation never stored it, so only this copy has what went along with it. */
  | {
      turnId: string
      unsent: TurnMessage
      /** The message in whose place it was to come. */
      entryId?: string
    }

/**
 * Which conversations are running, and what blocks others. Keyed by conversation unless noted. Check and change it
 * synchronously, with no `await` in between.
 */
export class LiveState {
  readonly turns = new Map<string, ActiveTurn>()
  /** Conversations whose last message is being edited, or that are being rewound. */
  readonly revisions = new Set<string>()
  readonly archiving = new Set<string>()
  /** Projects whose files a restore or an undo is changing. */
  readonly puttingBack = new Set<string>()
  /** Serializes changes to a conversation's queued messages and the closing of its turns. */
  readonly mutations = new KeyedQueue()
  readonly runs = new Set<Promise<unknown>>()
  readonly lastMessages = new Map<string, LastMessage>()
  closing = false
  readonly #states = new Map<string, AgentState>()
  readonly #options: Pick<AgentManagerOptions, 'onActivityChange' | 'onLimitChange'>

  constructor(options: Pick<AgentManagerOptions, 'onActivityChange' | 'onLimitChange'>) {
    this.#options = options
  }

  /** A turn counts until it is closed, which is slightly after its conversation stops showing as running. */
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

  /** Waits until the project's finished runs have closed their turns. */
  async turnsClosed(projectId: string): Promise<void> {
    await this.mutations.idle((key) => isKeyOfProject(key, projectId))
  }

  /**
   * Waits until a finished run has closed its turn, also one that a crash cut off, so that the next request isn't refused
   * as busy.
   */
  async turnClosed(key: string): Promise<void> {
    if (this.turns.get(key)?.ended === false) return
    await this.mutations.idle((each) => each === key)
    if (this.closing) throw new AgentRefusal(CLOSING)
  }

  agentState(projectId: string, conversationId: string): AgentState {
    return this.#states.get(conversationKey(projectId, conversationId)) ?? { status: 'idle' }
  }

  setState(projectId: string, conversationId: string, state: AgentState, limitReached = false) {
    this.#states.set(conversationKey(projectId, conversationId), state)
    this.#options.onActivityChange()
    this.#options.onLimitChange(projectId, conversationId, limitReached)
  }

  forgetStates(projectId: string) {
    for (const kept of [this.#states, this.lastMessages])
      for (const key of kept.keys()) if (isKeyOfProject(key, projectId)) kept.delete(key)
  }
}
