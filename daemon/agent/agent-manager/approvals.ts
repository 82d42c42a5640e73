import { randomUUID } from 'node:crypto'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import type { ApprovalRequestItem } from '#shared/agent/turns.ts'
import { conversationKey } from '../conversation-key.ts'
import type { LiveItems } from '../live-items/index.ts'
import type { ActiveTurn } from './active-turn.ts'
import type { LiveState } from './live-state.ts'
import { onAbort } from './questionnaires.ts'
import { AgentRefusal } from './refusal.ts'
import type { SessionPool } from './session-pool.ts'

interface Waiting {
  turn: ActiveTurn
  item: ApprovalRequestItem
  decide: (decision: ApprovalDecision) => void
  unlisten: () => void
}

/** Requests that the person allows or denies. Whatever ends without a decision is denied. */
export class Approvals {
  readonly #state: LiveState
  readonly #sessions: SessionPool
  readonly #items: LiveItems
  readonly #waiting = new Map<string, Map<string, Waiting>>()

  constructor(state: LiveState, sessions: SessionPool, items: LiveItems) {
    this.#state = state
    this.#sessions = sessions
    this.#items = items
  }

  async ask(
    projectId: string,
    conversationId: string,
    id: string,
    request: ApprovalRequest,
    signal?: AbortSignal,
  ): Promise<ApprovalDecision> {
    const key = conversationKey(projectId, conversationId)
    const turn = this.#state.turns.get(key)
    if (turn?.status !== 'running' || turn.ended || signal?.aborted) return 'deny'

    const requestId = this.#waiting.get(key)?.has(id) ? `${id}:${randomUUID()}` : id
    const decision = Promise.withResolvers<ApprovalDecision>()
    const waiting: Waiting = {
      turn,
      item: {
        id: `${turn.turnId}:approval:${requestId}`,
        turnId: turn.turnId,
        type: 'approvalRequest',
        requestId,
        status: 'inProgress',
        request,
      },
      decide: decision.resolve,
      unlisten: onAbort(signal, () => {
        if (this.#take(key, waiting)) this.#cancel(waiting)
      }),
    }
    this.#waiting.set(key, (this.#waiting.get(key) ?? new Map<string, Waiting>()).set(requestId, waiting))
    this.#items.startItem(turn, waiting.item)
    return decision.promise
  }

  answer(projectId: string, conversationId: string, requestId: string, decision: ApprovalDecision) {
    const key = conversationKey(projectId, conversationId)
    const waiting = this.#waiting.get(key)?.get(requestId)
    if (!waiting) {
      // An outside agent's background work asks for approvals that belong to no turn.
      if (this.#sessions.loaded(key)?.session.answerNativeApproval?.(requestId, decision)) return
      throw new AgentRefusal('Approval request is no longer active')
    }
    if (decision === 'allow-always' && !waiting.item.request.always)
      throw new AgentRefusal('This request can only be allowed once')
    this.#take(key, waiting)
    if (this.#state.turns.has(key))
      this.#items.completeItem(waiting.turn, { ...waiting.item, status: 'completed', decision })
    waiting.decide(decision)
  }

  denyAll(key: string) {
    const requests = this.#waiting.get(key)?.values() ?? []
    this.#waiting.delete(key)
    for (const waiting of requests) {
      waiting.unlisten()
      this.#cancel(waiting)
    }
  }

  close() {
    for (const requests of this.#waiting.values()) {
      for (const { unlisten, decide } of requests.values()) {
        unlisten()
        decide('deny')
      }
    }
    this.#waiting.clear()
  }

  #take(key: string, waiting: Waiting): boolean {
    const requests = this.#waiting.get(key)
    if (requests?.get(waiting.item.requestId) !== waiting) return false
    requests.delete(waiting.item.requestId)
    if (requests.size === 0) this.#waiting.delete(key)
    waiting.unlisten()
    return true
  }

  #cancel({ turn, item, decide }: Waiting) {
    this.#items.completeItem(turn, { ...item, status: 'cancelled' })
    decide('deny')
  }
}
