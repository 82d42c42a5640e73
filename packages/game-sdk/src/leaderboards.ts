import { BrivaltoError } from './errors.ts'
import type { CloudConfig } from './manifest.ts'
import type { LeaderboardEntry } from './protocol.ts'
import { checkName, gameUrl, request, type Session } from './session.ts'

export interface SubmitOptions {
  /** "desc" by default: higher is better. "asc" suits times. A board keeps the order of its first score. */
  order?: 'desc' | 'asc'
}

export interface SubmitResult extends LeaderboardEntry {
  /** Whether this score became the player's best. `score` and `rank` are always those of the best. */
  improved: boolean
}

/** Each board keeps every player's best score. Only signed-in players are listed for others to see. */
export class Leaderboards {
  #session: Session
  #cloud: CloudConfig | undefined

  constructor(session: Session, cloud: CloudConfig | undefined) {
    this.#session = session
    this.#cloud = cloud
  }

  /** Whether this build has a game service. Hide the boards when it hasn't. */
  get available(): boolean {
    return this.#cloud !== undefined
  }

  submit(board: string, score: number, { order = 'desc' }: SubmitOptions = {}): Promise<SubmitResult> {
    return this.#request(board, '/scores', { score, order })
  }

  /** The best entries first: 10 by default, 100 at most. */
  async top(board: string, { limit = 10 }: { limit?: number } = {}): Promise<LeaderboardEntry[]> {
    return (await this.#request<{ entries: LeaderboardEntry[] }>(board, `?limit=${limit}`)).entries
  }

  /** The player's own entry, or `null`. A guest gets the rank that they would have. */
  async me(board: string): Promise<LeaderboardEntry | null> {
    return (await this.#request<{ entry: LeaderboardEntry | null }>(board, '/me')).entry
  }

  async #request<Answer>(board: string, rest: string, body?: unknown) {
    const cloud = this.#cloud
    if (!cloud) throw new BrivaltoError('not_configured', 'manifest.json names no game service.')
    const url = gameUrl(cloud, `leaderboards/${checkName(board, 'A leaderboard name')}${rest}`)
    return this.#session.asPlayer(cloud, ({ token }) => request<Answer>(url, { body, token }))
  }
}
