/*
 * Holds one match and plays frames into it through the engine. `sync` replaces the match and
 * catches up, `advance` adds one frame, and both go through `#take` to store the progress and then
 * `#publish` to pass it on. In lockstep the page shows its own view and settles commands itself;
 * otherwise the outcomes and views leave as a notice. `sync` has to come first, since `advance`
 * ignores frames until there is a match.
 */
import type { Rules } from './define-game.ts'
import {
  applyFrame,
  hashMatch,
  startMatch,
  viewOf,
  type CommandOutcome,
  type Frame,
  type Match,
  type Progress,
} from './engine.ts'
import { BrivaltoError } from './errors.ts'
import { CHECKPOINT_FRAMES, type Notice, type ServerMessage } from './protocol.ts'

interface RunnerLinks {
  round(): number
  notify(notice: Notice): void
  /** Lockstep only: a host's own view comes back through the room like everyone's. */
  show(state: unknown): void
  settle(outcome: CommandOutcome): void
  report(error: unknown): void
}

const KEPT_HASHES = 32

/** Runs custom rules in this page: for everyone as the host, or for itself in lockstep. */
export class RulesRunner {
  #rules: Rules
  #isLockstep: boolean
  #links: RunnerLinks
  #match: Match | undefined
  #isHost = false
  /**
   * Own hashes by frame number, filled in lockstep and read by `compare`.
   */
  #hashes = new Map<number, number>()

  constructor(rules: Rules, execution: 'host' | 'lockstep', links: RunnerLinks) {
    this.#rules = rules
    this.#isLockstep = execution === 'lockstep'
    this.#links = links
  }

  sync({ isHost, start, match, frames }: Extract<ServerMessage, { type: 'sync' }>): void {
    this.#isHost = isHost
    this.#hashes.clear()
    this.#match = match
    if (!match) this.#take(startMatch(this.#rules, start))
    // Each frame builds on the match that `#take` stored for the one before, so `#match` is read
    // anew inside the callback.
    const outcomes = frames.flatMap((frame) => this.#take(applyFrame(this.#rules, this.#match!, frame)))
    this.#publish(outcomes, true)
  }

  advance(frame: Frame): void {
    if (!this.#match) return
    const outcomes = this.#take(applyFrame(this.#rules, this.#match, frame))
    // A finished match counts as a checkpoint too, so its final state doesn't wait for the next
    // multiple.
    this.#publish(outcomes, frame.n % CHECKPOINT_FRAMES === 0 || this.#match.result !== undefined)
  }

  /** Compares this page's match with the host's at one frame, and takes the host's when they differ. */
  compare(frame: number, hash: number): void {
    // A frame without a kept hash falls back to the given one, and so counts as equal.
    if ((this.#hashes.get(frame) ?? hash) === hash) return
    this.#hashes.clear()
    const message = `The rules gave another state here than on the host at tick ${frame}. They are not deterministic.`
    this.#links.report(new BrivaltoError('desync', message))
    this.#links.notify({ type: 'resync' })
  }

  #take({ match, outcomes, errors }: Progress) {
    this.#match = match
    for (const error of errors) this.#links.report(error)
    if (this.#isLockstep && match.frame % CHECKPOINT_FRAMES === 0) {
      this.#hashes.set(match.frame, hashMatch(match))
      // Drops the hash 32 checkpoints back, so the map stays bounded as frames run on.
      this.#hashes.delete(match.frame - KEPT_HASHES * CHECKPOINT_FRAMES)
    }
    return outcomes
  }

  #publish(outcomes: CommandOutcome[], isCheckpoint: boolean) {
    const [rules, match, links] = [this.#rules, this.#match!, this.#links]
    const update = { type: 'update', round: links.round(), match } as const
    if (this.#isLockstep) {
      links.show(viewOf(rules, match, ''))
      for (const outcome of outcomes) links.settle(outcome)
      // The outcomes were settled just above, so the notice carries none.
      if (this.#isHost && isCheckpoint) links.notify({ ...update, outcomes: [] })
    } else {
      links.notify({ ...update, outcomes, ...(rules.playerView && { views: this.#views(match) }) })
    }
  }

  /** A view that fails costs only that player one update. */
  #views(match: Match) {
    const views: Record<string, unknown> = {}
    for (const playerId of match.players) {
      try {
        views[playerId] = viewOf(this.#rules, match, playerId)
      } catch (error) {
        this.#links.report(error)
      }
    }
    return views
  }
}
