/** Who is watching a preview, or about to. Each holder renews its lease while it watches. */
export class PreviewLeases {
  #term: number
  #expiries = new Map<string, number>()
  /** Since when there has been no lease. */
  idleSince: number | undefined

  constructor(term: number) {
    this.#term = term
  }

  get isUsed(): boolean {
    return this.#expiries.size > 0
  }

  /** Takes or renews; says whether the lease is new. */
  take(id: string): boolean {
    const isNew = !this.#expiries.has(id)
    this.#expiries.set(id, Date.now() + this.#term)
    this.idleSince = undefined
    return isNew
  }

  /** For a time in which nobody could renew one. */
  renewAll() {
    for (const id of this.#expiries.keys()) this.take(id)
    this.restartIdleTime()
  }

  drop(id: string) {
    this.#expiries.delete(id)
  }

  /** Drops the leases of the game's own pages, which end with the game. */
  dropPages() {
    for (const id of this.#expiries.keys()) if (id.startsWith('page:')) this.#expiries.delete(id)
  }

  expire(now: number) {
    for (const [id, expiry] of this.#expiries) if (expiry <= now) this.#expiries.delete(id)
  }

  /** A preview that has just started gets the full idle time. */
  restartIdleTime() {
    this.idleSince = this.isUsed ? undefined : Date.now()
  }
}
