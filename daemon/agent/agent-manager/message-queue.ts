import type { RuntimeEventBus } from '#shared/core/events.ts'
import { conversationKey } from '../conversation-key.ts'
import type { QueuedPrompt } from './active-turn.ts'
import type { AgentSession } from './agent-session.ts'
import type { LiveState } from './live-state.ts'
import type { WaitingMessages } from './options.ts'
import { AgentRefusal } from './refusal.ts'
import type { SessionPool } from './session-pool.ts'
import { toPiImage } from './wire-prompt.ts'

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
  readonly #waitingMessages?: WaitingMessages

  constructor(state: LiveState, sessions: SessionPool, events: Events, waitingMessages?: WaitingMessages) {
    this.#state = state
    this.#sessions = sessions
    this.#events = events
    this.#waitingMessages = waitingMessages
  }

  has(key: string): boolean {
    return this.#lists.has(key)
  }

  /** Steering messages first, each list in the order of sending. */
  list(key: string): { message: QueuedPrompt; steering: boolean }[] {
    const { steering, pending } = this.#get(key)
    return [
      ...steering.map((message) => ({ message, steering: true })),
      ...pending.map((message) => ({ message, steering: false })),
    ]
  }

  /** Settles once the message would outlive the service. */
  async add(projectId: string, conversationId: string, message: QueuedPrompt): Promise<void> {
    const key = conversationKey(projectId, conversationId)
    const { steering, pending } = this.#get(key)
    this.#set(key, { steering, pending: [...pending, message] })
    await this.#waitingMessages?.keep({
      id: message.turnId,
      projectId,
      conversationId,
      prompt: message.prompt,
    })
  }

  /** The message that the session begins next. */
  next(key: string): QueuedPrompt | undefined {
    const { steering, pending } = this.#get(key)
    return steering[0] ?? pending[0]
  }

  /** The next message has begun. */
  take(key: string) {
    const message = this.next(key)
    if (!message) return
    this.#set(key, without(this.#get(key), message))
    this.#waitingMessages?.forget(message.turnId)
  }

  /** A message that could not be handed to the session; its sender hears why. */
  drop(projectId: string, conversationId: string, message: QueuedPrompt) {
    const key = conversationKey(projectId, conversationId)
    this.#set(key, without(this.#get(key), message))
    this.#waitingMessages?.forget(message.turnId)
    this.#publishRemoved(projectId, conversationId, message)
  }

  /** Takes a waiting message back, also one that steers. */
  remove(projectId: string, conversationId: string, turnId: string): Promise<boolean> {
    const key = conversationKey(projectId, conversationId)
    return this.#state.mutations.run(key, async () => {
      const message = this.list(key).find((each) => each.message.turnId === turnId)?.message
      if (!message) return false
      await this.#change(key, (current) => without(current, message))
      this.#waitingMessages?.forget(turnId)
      this.#expireImages(projectId, message)
      this.#publishRemoved(projectId, conversationId, message)
      return true
    })
  }

  /** Lets a pending message begin at the agent's next step instead of after its turn. */
  steer(projectId: string, conversationId: string, turnId: string): Promise<boolean> {
    const key = conversationKey(projectId, conversationId)
    return this.#state.mutations.run(key, async () => {
      const message = this.#get(key).pending.find((each) => each.turnId === turnId)
      if (!message) return false
      await this.#change(key, ({ steering, pending }) =>
        pending.includes(message)
          ? { steering: [...steering, message], pending: pending.filter((each) => each !== message) }
          : { steering, pending },
      )
      const { data, replayData } = queuedEventData(message)
      this.#events.publish(projectId, 'prompt.steered', data, { conversationId, turnId }, replayData)
      return true
    })
  }

  /** Empties the queue of a run that won't begin its messages; their texts go back to the person. */
  clear(projectId: string, conversationId: string) {
    const key = conversationKey(projectId, conversationId)
    const { steering, pending } = this.#get(key)
    this.#lists.delete(key)
    for (const message of [...steering, ...pending]) {
      this.#waitingMessages?.giveBack(message.turnId)
      this.#expireImages(projectId, message)
      this.#publishRemoved(projectId, conversationId, message)
    }
  }

  /** Changes the lists and hands the session its messages anew, in their order. */
  async #change(key: string, change: (lists: WaitingLists) => WaitingLists) {
    if (this.#state.turns.get(key)?.status !== 'running') throw new AgentRefusal('Agent run is not active')
    const session = this.#sessions.loaded(key)?.session
    if (!session) throw new AgentRefusal('Agent session is not active')
    if (!canReorder(session))
      throw new AgentRefusal('The current agent session cannot modify its message queue')

    try {
      await replay(session, change(this.#get(key)))
    } catch (error) {
      await replay(session, this.#get(key)).catch(() => {}) // the first failure is the one to tell
      throw error
    }
    this.#set(key, change(this.#get(key))) // a message may have begun meanwhile
  }

  #get(key: string): WaitingLists {
    return this.#lists.get(key) ?? NONE
  }

  #set(key: string, lists: WaitingLists) {
    if (lists.steering.length + lists.pending.length > 0) this.#lists.set(key, lists)
    else this.#lists.delete(key)
  }

  /** Clients that haven't seen the message reload the conversation: its images aren't kept for replay. */
  #expireImages(projectId: string, message: QueuedPrompt) {
    if (message.images.length > 0) this.#events.expireThrough(projectId, message.queuedEventId)
  }

  #publishRemoved(projectId: string, conversationId: string, { turnId }: QueuedPrompt) {
    this.#events.publish(projectId, 'prompt.removed', {}, { conversationId, turnId })
  }
}

/** What "prompt.queued" and "prompt.steered" say; images stay out of the replay. */
export function queuedEventData(message: Omit<QueuedPrompt, 'queuedEventId'>) {
  const { prompt, mentions, references, images, attachments } = message
  const data = {
    prompt,
    ...(mentions.length > 0 && { mentions }),
    references,
    ...(images.length > 0 && { images }),
    ...(attachments.length > 0 && { attachments }),
  }
  return { data, replayData: images.length > 0 ? { prompt, references } : undefined }
}

type ReorderableSession = AgentSession & Required<Pick<AgentSession, 'clearQueue' | 'followUp' | 'steer'>>

function canReorder(session: AgentSession): session is ReorderableSession {
  return 'clearQueue' in session && 'followUp' in session && 'steer' in session
}

async function replay(session: ReorderableSession, { steering, pending }: WaitingLists) {
  session.clearQueue()
  for (const message of steering) await session.steer(message.wirePrompt, message.images.map(toPiImage))
  for (const message of pending) await session.followUp(message.wirePrompt, message.images.map(toPiImage))
}

function without({ steering, pending }: WaitingLists, message: QueuedPrompt): WaitingLists {
  const isOther = (each: QueuedPrompt) => each !== message
  return { steering: steering.filter(isOther), pending: pending.filter(isOther) }
}
