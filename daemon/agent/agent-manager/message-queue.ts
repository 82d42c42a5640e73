import type { RuntimeEventBus } from '#shared/core/events.ts'
import { conversationKey } from '../conversation-key.ts'
import { toPiImage } from '../messages/message-content.ts'
import { promptContextLabels } from '../messages/prompt-context.ts'
import { shownParts } from '../messages/user-message-items.ts'
import type { QueuedPrompt, TurnMessage } from './active-turn.ts'
import type { AgentSession, HeldMessages } from './agent-session.ts'
import type { LiveState } from './live-state.ts'
import type { WaitingMessage, WaitingMessages } from './options.ts'
import { AgentRefusal } from './refusal.ts'
import type { SessionPool } from './session-pool.ts'

/** The messages that wait behind a conversation's turn. The session takes the steering ones first. */
interface WaitingLists {
  steering: QueuedPrompt[]
  pending: QueuedPrompt[]
}

const NONE: WaitingLists = { steering: [], pending: [] }

type Events = Pick<RuntimeEventBus, 'publish' | 'expireThrough'>

export class MessageQueue {
  readonly #lists = new Map<string, WaitingLists>()
  readonly #state: LiveState
  readonly #sessions: SessionPool
  readonly #events: Events
  readonly #waitingMessages: WaitingMessages

  constructor(state: LiveState, sessions: SessionPool, events: Events, waitingMessages: WaitingMessages) {
    this.#state = state
    this.#sessions = sessions
    this.#events = events
    this.#waitingMessages = waitingMessages
  }

  has(key: string): boolean {
    return this.#lists.has(key)
  }

  holds(key: string, message: QueuedPrompt): boolean {
    return this.list(key).some((each) => each.message === message)
  }

  /** Steering messages first, each list in the order of sending. */
  list(key: string): { message: QueuedPrompt; steering: boolean }[] {
    const { steering, pending } = this.#get(key)
    return [
      ...steering.map((message) => ({ message, steering: true })),
      ...pending.map((message) => ({ message, steering: false })),
    ]
  }

  /** Resolves once the message is persisted. */
  async add(projectId: string, conversationId: string, message: QueuedPrompt): Promise<void> {
    const key = conversationKey(projectId, conversationId)
    const { steering, pending } = this.#get(key)
    this.#set(key, { steering, pending: [...pending, message] })
    try {
      await this.#waitingMessages.keep(waitingMessage(projectId, conversationId, message))
    } catch (error) {
      this.drop(projectId, conversationId, message)
      throw error
    }
  }

  /** The queued message with this text, else the one that the session will take first. */
  next(key: string, text: string): QueuedPrompt | undefined {
    const { steering, pending } = this.#get(key)
    const waiting = [...steering, ...pending]
    return (
      waiting.find(({ wirePrompt }) => text === wirePrompt || text.endsWith(`\n\n${wirePrompt}`)) ??
      waiting[0]
    )
  }

  /** Removes a message that has started from the queue. */
  take(key: string, message: QueuedPrompt) {
    this.#set(key, without(this.#get(key), message))
  }

  /** Removes a message that could not be handed to the session. The caller reports the error. */
  drop(projectId: string, conversationId: string, message: QueuedPrompt) {
    this.take(conversationKey(projectId, conversationId), message)
    this.#waitingMessages.forget(message.turnId)
    this.#announceRemoved(projectId, conversationId, message)
  }

  /** Takes a waiting message back, also one that steers. */
  remove(projectId: string, conversationId: string, turnId: string): Promise<boolean> {
    const key = conversationKey(projectId, conversationId)
    return this.#state.mutations.run(key, async () => {
      const message = this.list(key).find((each) => each.message.turnId === turnId)?.message
      if (!message || !(await this.#change(key, message, (lists) => without(lists, message)))) return false
      this.#waitingMessages.forget(turnId)
      this.#announceRemoved(projectId, conversationId, message)
      return true
    })
  }

  /** Lets a pending message begin at the agent's next step instead of after its turn. */
  steer(projectId: string, conversationId: string, turnId: string): Promise<boolean> {
    const key = conversationKey(projectId, conversationId)
    return this.#state.mutations.run(key, async () => {
      const message = this.#get(key).pending.find((each) => each.turnId === turnId)
      if (!message || !(await this.#change(key, message, (lists) => steerFirst(lists, message)))) return false
      const { data, replayData } = queuedEventData(message)
      this.#events.publish(projectId, 'prompt.steered', data, { conversationId, turnId }, replayData)
      return true
    })
  }

  /** Empties the queue of a run that won't begin its messages; their texts go back to the person. */
  clear(projectId: string, conversationId: string) {
    for (const { turnId } of this.takeAll(projectId, conversationId)) this.#waitingMessages.giveBack(turnId)
  }

  /** Like `clear`, while the run is being stopped: a message that the session has already taken may still start. */
  stop(projectId: string, conversationId: string) {
    const key = conversationKey(projectId, conversationId)
    const begun = takenOf(this.#get(key), this.#sessions.loaded(key)?.session.clearQueue?.())
    for (const { turnId } of this.#removeAll(projectId, conversationId, begun))
      this.#waitingMessages.giveBack(turnId)
  }

  /** Empties the queue so that its messages can be sent again. Their texts stay persisted. */
  takeAll(projectId: string, conversationId: string): QueuedPrompt[] {
    const key = conversationKey(projectId, conversationId)
    if (!this.has(key)) return []
    this.#sessions.loaded(key)?.session.clearQueue?.()
    return this.#removeAll(projectId, conversationId)
  }

  /**
   * Applies a change to the queue and re-sends the queue to the session, in order. Returns false when the session has
   * already taken the message; it may compact its context before it reports that the message started.
   */
  async #change(
    key: string,
    message: QueuedPrompt,
    change: (lists: WaitingLists) => WaitingLists,
  ): Promise<boolean> {
    if (this.#state.turns.get(key)?.status !== 'running') throw new AgentRefusal('Agent run is not active')
    const session = this.#sessions.loaded(key)?.session
    if (!session) throw new AgentRefusal('Agent session is not active')
    if (!canReorder(session))
      throw new AgentRefusal('The current agent session cannot modify its message queue')

    const begun = takenOf(this.#get(key), session.clearQueue())
    const hasBegun = begun.includes(message)
    try {
      await handOver(session, hasBegun ? this.#get(key) : change(this.#get(key)), begun)
    } catch (error) {
      session.clearQueue()
      await handOver(session, this.#get(key), begun).catch(() => {}) // report the first failure, not this one
      throw error
    }
    if (!hasBegun) this.#set(key, change(this.#get(key))) // another message may have begun meanwhile
    return !hasBegun
  }

  #removeAll(projectId: string, conversationId: string, staying: readonly QueuedPrompt[] = []) {
    const key = conversationKey(projectId, conversationId)
    const removed = this.list(key).flatMap(({ message }) => (staying.includes(message) ? [] : message))
    for (const message of removed) {
      this.take(key, message)
      this.#announceRemoved(projectId, conversationId, message)
    }
    return removed
  }

  #get(key: string): WaitingLists {
    return this.#lists.get(key) ?? NONE
  }

  #set(key: string, lists: WaitingLists) {
    if (lists.steering.length + lists.pending.length > 0) this.#lists.set(key, lists)
    else this.#lists.delete(key)
  }

  #announceRemoved(projectId: string, conversationId: string, message: QueuedPrompt) {
    const { turnId, images, queuedEventId } = message
    // Clients that haven't seen the message reload the conversation: its images aren't kept for replay.
    if (images.length > 0) this.#events.expireThrough(projectId, queuedEventId)
    this.#events.publish(projectId, 'prompt.removed', {}, { conversationId, turnId })
  }
}

/** What is kept of a message until its conversation has stored it. */
export function waitingMessage(
  projectId: string,
  conversationId: string,
  { turnId: id, prompt, mentions, references, uploads, attachmentContext }: TurnMessage & { turnId: string },
): WaitingMessage {
  const contexts = promptContextLabels(attachmentContext)
  return {
    id,
    projectId,
    conversationId,
    prompt,
    ...(mentions.length > 0 && { mentions }),
    ...(references.length > 0 && { references }),
    ...(contexts.length > 0 && { contexts }),
    ...(uploads.length > 0 && { attachments: uploads }),
  }
}

/** What "prompt.queued" and "prompt.steered" say; images stay out of the replay. */
export function queuedEventData(message: Omit<QueuedPrompt, 'queuedEventId'>) {
  const { prompt, references, images } = message
  const data = { prompt, references, ...shownParts(message) }
  return { data, replayData: images.length > 0 ? { prompt, references } : undefined }
}

type ReorderableSession = AgentSession & Required<Pick<AgentSession, 'clearQueue' | 'followUp' | 'steer'>>

function canReorder(session: AgentSession): session is ReorderableSession {
  return 'clearQueue' in session && 'followUp' in session && 'steer' in session
}

/** The messages that the session has taken off its queue but not begun: always the first of a list. */
function takenOf({ steering, pending }: WaitingLists, held: HeldMessages | void) {
  if (!held) return []
  return [
    ...steering.slice(0, Math.max(0, steering.length - held.steering.length)),
    ...pending.slice(0, Math.max(0, pending.length - held.followUp.length)),
  ]
}

async function handOver(
  session: ReorderableSession,
  { steering, pending }: WaitingLists,
  begun: readonly QueuedPrompt[],
) {
  const waits = (message: QueuedPrompt) => !begun.includes(message)
  for (const { wirePrompt, images } of steering.filter(waits))
    await session.steer(wirePrompt, images.map(toPiImage))
  for (const { wirePrompt, images } of pending.filter(waits))
    await session.followUp(wirePrompt, images.map(toPiImage))
}

function steerFirst({ steering, pending }: WaitingLists, message: QueuedPrompt): WaitingLists {
  if (!pending.includes(message)) return { steering, pending }
  return { steering: [...steering, message], pending: pending.filter((each) => each !== message) }
}

function without({ steering, pending }: WaitingLists, message: QueuedPrompt): WaitingLists {
  const isOther = (each: QueuedPrompt) => each !== message
  return { steering: steering.filter(isOther), pending: pending.filter(isOther) }
}
