/** Who looks at a preview, or is about to. Each holder renews its lease while it looks. */
export class PreviewLeases {
  #term: number
  #expiries = new Map<string, number>()
  /** Since when nobody has looked. */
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

  drop(id: string) {
    this.#expiries.delete(id)
  }

  /** The game's own pages are gone with it. */
  dropPages() {
    for (const id of this.#expiries.keys()) if (id.startsWith('page:')) this.#expiries.delete(id)
  }

  expire(now: number) {
    for (const [id, expiry] of this.#expiries) if (expiry <= now) this.#expiries.delete(id)
  }

  /** A preview that just started counts as just left. */
  restartIdleTime() {
    this.idleSince = this.isUsed ? undefined : Date.now()
  }
}
