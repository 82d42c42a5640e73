import { randomUUID } from 'node:crypto'
import type { AgentNotice, AgentNoticePage, WaitingRequest } from '#shared/agent/agent-notices.ts'
import type { ThreadItem } from '#shared/agent/turns.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { conversationKey } from './conversation-key.ts'

const CAPACITY = 200
/** Some outside agents ask their questions through a tool that needs an approval. */
const QUESTION_TOOL = 'AskUserQuestion'

type ConversationEvent = RuntimeEvent & { conversationId: string }

/** The latest things to tell the person, for the shell's notifications and the sidebar's marks. Kept in memory only. */
export class AgentNoticeLog {
  /** New at each start of the service. A reader that sees it change resets its cursor. */
  readonly epoch: string = randomUUID()
  #projectName: (projectId: string) => string | null
  #capacity: number
  #now: () => number
  #notices: AgentNotice[] = []
  #waiting = new Map<string, WaitingRequest>()
  /** Conversations whose running turn has proposed a plan. */
  #planned = new Set<string>()
  #latestSeq = 0

  constructor(
    projectName: (projectId: string) => string | null,
    { capacity = CAPACITY, now = Date.now }: { capacity?: number; now?: () => number } = {},
  ) {
    this.#projectName = projectName
    this.#capacity = capacity
    this.#now = now
  }

  /** Receives every event of every project, in publishing order. */
  event(event: RuntimeEvent) {
    try {
      if (hasConversation(event)) this.#record(event)
    } catch {
      // Must not fail the turn that published the event; only the notice is lost.
    }
  }

  read(cursor: number): AgentNoticePage {
    return {
      epoch: this.epoch,
      latestSeq: this.#latestSeq,
      notices: this.#notices.filter(({ seq }) => seq > cursor),
      waiting: [...this.#waiting.values()],
    }
  }

  #record(event: ConversationEvent) {
    const key = conversationKey(event.projectId, event.conversationId)
    switch (event.type) {
      case 'item.started':
      case 'item.updated':
      case 'item.completed':
        return this.#readItem(event, event.data.item)
      case 'agent.started':
        this.#planned.delete(key)
        return
      case 'agent.completed':
        this.#stopWaiting(event)
        return this.#add(event, {
          kind: this.#planned.delete(key) ? 'plan' : 'completed',
          resultEventId: event.id,
        })
      case 'agent.error':
        this.#stopWaiting(event)
        this.#planned.delete(key)
        return this.#add(event, { kind: 'failed', resultEventId: event.id })
      case 'agent.cancelled':
        this.#stopWaiting(event)
        this.#planned.delete(key)
        return
      default:
    }
  }

  #readItem(event: ConversationEvent, item: ThreadItem) {
    const { projectId, conversationId } = event
    const key = conversationKey(projectId, conversationId)
    if (item.type === 'proposedPlan') this.#planned.add(key)
    if (item.type !== 'approvalRequest' && item.type !== 'userInputRequest') return

    const id = `${key}:${item.id}`
    if (item.status !== 'inProgress') {
      this.#waiting.delete(id)
      return
    }
    if (this.#waiting.has(id)) return
    const isQuestion = item.type === 'userInputRequest' || item.request.tool === QUESTION_TOOL
    const kind = isQuestion ? 'question' : 'approval'
    this.#waiting.set(id, { id, kind, projectId, conversationId })
    this.#add(event, { kind, waitingId: id })
  }

  #stopWaiting({ projectId, conversationId }: ConversationEvent) {
    for (const [id, request] of this.#waiting)
      if (request.projectId === projectId && request.conversationId === conversationId)
        this.#waiting.delete(id)
  }

  #add(
    { projectId, conversationId }: ConversationEvent,
    notice: Pick<AgentNotice, 'kind' | 'resultEventId' | 'waitingId'>,
  ) {
    const projectName = this.#projectName(projectId)
    const seq = ++this.#latestSeq
    this.#notices.push({ seq, projectId, conversationId, projectName, at: this.#now(), ...notice })
    if (this.#notices.length > this.#capacity) this.#notices.shift()
  }
}

function hasConversation(event: RuntimeEvent): event is ConversationEvent {
  return event.conversationId !== undefined
}
