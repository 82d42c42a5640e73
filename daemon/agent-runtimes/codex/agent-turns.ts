import type { Notification } from './protocol.ts'
import type { CodexTurn } from './turn.ts'

export interface AgentTurn {
  turnId: string
  /** What Codex reported of the turn while it waited. */
  events: Notification[]
  /** Resolves to the turn that shows it, or to `undefined` when it is given up. */
  taken: Promise<CodexTurn | undefined>
  take(turn: CodexTurn | undefined): void
}

/** The turns that Codex began by itself, while they wait for the conversation to show them. */
export class AgentTurns {
  /** Returns whether the conversation will take the first waiting turn. */
  handler?: () => boolean
  readonly #waiting: AgentTurn[] = []

  get isPending(): boolean {
    return this.#waiting.length > 0
  }

  find(turnId: unknown): AgentTurn | undefined {
    return this.#waiting.find((each) => each.turnId === turnId)
  }

  register(turnId: string) {
    const { promise: taken, resolve: take } = Promise.withResolvers<CodexTurn | undefined>()
    if (this.#waiting.push({ turnId, events: [], taken, take }) === 1) this.offerAgentTurn()
  }

  offerAgentTurn() {
    if (this.isPending && !this.handler?.()) this.giveUp()
  }

  /** Removes the first waiting turn, for the caller to take. */
  shift(): AgentTurn | undefined {
    return this.#waiting.shift()
  }

  /** Hands every waiting turn to a message's turn, and returns their notifications for it to show first. */
  absorbInto(turn: CodexTurn): Notification[] {
    const absorbed = this.#waiting.splice(0)
    for (const each of absorbed) {
      turn.absorbed.add(each.turnId)
      each.take(turn)
    }
    return absorbed.flatMap(({ events }) => events)
  }

  /** Codex runs these turns on unseen, and their requests are refused. */
  giveUp() {
    for (const each of this.#waiting.splice(0)) each.take(undefined)
  }
}
