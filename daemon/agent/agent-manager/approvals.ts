/*
 * Holds each request as an open promise until an answer, an abort signal, `denyAll` or `close`
 * settles it. `ask` lists the request and shows it as an item of the running turn. Both `answer`
 * and `#cancel` take it off the list before they settle it, so the first of them decides and a
 * later one finds nothing.
 */
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import type { ApprovalRequestItem } from '#shared/agent/turns.ts'
import { conversationKey } from '../conversation-key.ts'
import type { LiveItems } from '../live-items/index.ts'
import type { ActiveTurn } from './active-turn.ts'
import type { LiveState } from './live-state.ts'
import { onAbort, OpenRequests } from './open-requests.ts'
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
  readonly #waiting = new OpenRequests<Waiting>()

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
    // Without a running turn there is nothing to show the request in, so it is denied before any
    // item exists.
    if (turn?.status !== 'running' || turn.ended || signal?.aborted) return 'deny'

    const requestId = this.#waiting.freeId(key, id)
    const decision = Promise.withResolvers<ApprovalDecision>()
    // The abort callback names `waiting` before it is assigned, so it must not run during this
    // statement; a signal that had already aborted was turned away above.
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
      unlisten: onAbort(signal, () => this.#cancel(key, waiting)),
    }
    this.#waiting.add(key, waiting)
    this.#items.startItem(turn, waiting.item)
    return decision.promise
  }

  answer(projectId: string, conversationId: string, requestId: string, decision: ApprovalDecision) {
    const key = conversationKey(projectId, conversationId)
    const waiting = this.#waiting.get(key, requestId)
    if (!waiting) {
      // An outside agent's background work asks for approvals that belong to no turn.
      if (this.#sessions.loaded(key)?.session.answerNativeApproval?.(requestId, decision)) return
      throw new AgentRefusal('Approval request is no longer active')
    }
    // This check comes before the request is taken off the list, so it stays open for another
    // answer.
    if (decision === 'allow-always' && !waiting.item.request.always)
      throw new AgentRefusal('This request can only be allowed once')
    this.#waiting.take(key, waiting)
    // The item is completed only while a turn is listed, but the promise is settled either way, or
    // the caller of `ask` would wait forever.
    if (this.#state.turns.has(key))
      this.#items.completeItem(waiting.turn, { ...waiting.item, status: 'completed', decision })
    waiting.decide(decision)
  }

  denyAll(key: string) {
    for (const waiting of this.#waiting.of(key)) this.#cancel(key, waiting)
  }

  /**
   * Settles the promises alone and leaves the items as they are.
   */
  close() {
    for (const { decide } of this.#waiting.takeAll()) decide('deny')
  }

  #cancel(key: string, waiting: Waiting) {
    if (!this.#waiting.take(key, waiting)) return
    this.#items.completeItem(waiting.turn, { ...waiting.item, status: 'cancelled' })
    waiting.decide('deny')
  }
}
