import { setCloudSession } from '../../client/requests/models.ts'
import type { AccountSession } from './account-client.ts'

/** Hands the session to the local service, which keeps it in memory only. It ends up with the newest. */
export class SessionPush {
  #latest = 0
  #queue: Promise<unknown> = Promise.resolve()

  /** Grows with each push: whoever read a session before is out of date. */
  get count(): number {
    return this.#latest
  }

  push(session: AccountSession | undefined) {
    const turn = ++this.#latest
    const send = async () => {
      if (turn !== this.#latest) return
      await setCloudSession(session ? { accessToken: session.accessToken, userId: session.user.id } : null)
    }
    this.#queue = this.#queue.then(send).catch(() => {}) // the next push replaces it
  }
}
