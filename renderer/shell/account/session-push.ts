import { setCloudSession } from '../../client/requests/models.ts'
import type { AccountSession } from './account-client.ts'

/** Sends the session to the local service, which keeps it in memory only. Pushes are serialized, so the newest wins. */
export class SessionPush {
  #latest = 0
  #queue: Promise<unknown> = Promise.resolve()

  /** Rises with each push, so that a caller can tell that the session it read is stale. */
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
