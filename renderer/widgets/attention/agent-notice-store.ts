import type { AgentNotice, AgentNoticePage, WaitingRequest } from '#shared/agent/agent-notices.ts'

/** "waiting": a question or an approval is open. "unread": a result that the person hasn't seen. */
export type Attention = 'waiting' | 'unread'

export interface ConversationAddress {
  projectId: string
  conversationId: string
}

interface SeenResult extends ConversationAddress {
  epoch: string
  eventId: number
}

/** What the service's notices mean to the person at this window. In memory only. */
export class AgentNoticeStore {
  #epoch: string | undefined
  #after = 0
  /** By conversation: the last event that the person has seen. */
  #viewed = new Map<string, number>()
  /** By conversation: its latest result that nobody has seen. */
  #unread = new Map<string, AgentNotice & { resultEventId: number }>()
  #waiting: readonly WaitingRequest[] = []
  #projects = new Map<string, Attention>()
  #conversations = new Map<string, Attention>()
  #listeners = new Set<() => void>()
  #reportSeen: (result: SeenResult) => void

  /** `reportSeen` tells the shell, whose badges count the same results. */
  constructor(reportSeen: (result: SeenResult) => void = () => {}) {
    this.#reportSeen = reportSeen
  }

  get after(): number {
    return this.#after
  }

  epoch(): string | undefined {
    return this.#epoch
  }

  project(projectId: string): Attention | undefined {
    return this.#projects.get(projectId)
  }

  conversation(address: ConversationAddress): Attention | undefined {
    return this.#conversations.get(keyOf(address))
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  receive({ epoch, latestSeq, notices, waiting }: AgentNoticePage) {
    if (epoch === this.#epoch) {
      for (const notice of notices) this.#noteResult(notice)
    } else {
      // Notices from before this window started listening don't count as unread.
      this.#epoch = epoch
      this.#viewed.clear()
      this.#unread.clear()
    }
    this.#after = latestSeq
    this.#waiting = waiting
    this.#rebuild()
  }

  /** The person has seen the conversation up to an event of the given epoch. */
  viewed(address: ConversationAddress, epoch: string | undefined, eventId: number) {
    const key = keyOf(address)
    if (epoch === undefined || epoch !== this.#epoch || eventId <= (this.#viewed.get(key) ?? 0)) return
    this.#viewed.set(key, eventId)
    const { projectId, conversationId } = address
    this.#reportSeen({ projectId, conversationId, epoch, eventId })

    const unread = this.#unread.get(key)
    if (!unread || unread.resultEventId > eventId) return
    this.#unread.delete(key)
    this.#rebuild()
  }

  #noteResult(notice: AgentNotice) {
    const { seq, kind, resultEventId } = notice
    if (seq <= this.#after || (kind !== 'completed' && kind !== 'failed') || !resultEventId) return
    const key = keyOf(notice)
    const seen = Math.max(this.#viewed.get(key) ?? 0, this.#unread.get(key)?.resultEventId ?? 0)
    if (resultEventId > seen) this.#unread.set(key, { ...notice, resultEventId })
  }

  #rebuild() {
    const marked: [ConversationAddress, Attention][] = [
      ...[...this.#unread.values()].map((notice) => [notice, 'unread'] as [ConversationAddress, Attention]),
      ...this.#waiting.map((request) => [request, 'waiting'] as [ConversationAddress, Attention]),
    ]
    this.#projects = new Map(marked.map(([{ projectId }, attention]) => [projectId, attention]))
    this.#conversations = new Map(marked.map(([address, attention]) => [keyOf(address), attention]))
    for (const listener of this.#listeners) listener()
  }
}

function keyOf({ projectId, conversationId }: ConversationAddress) {
  return `${projectId}:${conversationId}`
}
