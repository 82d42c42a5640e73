import { rmSync, statSync, truncateSync } from 'node:fs'
import type { SessionManager } from '@earendil-works/pi-coding-agent'

const refused = new WeakSet<SessionManager>()

/**
 * On a full disk the framework leaves a part of an entry in the file, to which it would glue the next one, or a new
 * file that it then refuses to write to. Here a write that fails leaves the file as it was.
 */
export function withWholeWrites(session: SessionManager): SessionManager {
  const persist = session._persist.bind(session)
  session._persist = (entry) => {
    const path = session.getSessionFile()
    if (!path) return persist(entry)
    const size = statSync(path, { throwIfNoEntry: false })?.size
    try {
      persist(entry)
    } catch (error) {
      refused.add(session)
      if (size === undefined) rmSync(path, { force: true })
      else truncateSync(path, size)
      throw error
    }
  }
  return session
}

/**
 * Whether the file lacks something that an agent's session holds. The session must be opened anew then: it takes what it
 * could not write, such as its instructions, for a part of the conversation.
 */
export function lacksEntries(session: SessionManager): boolean {
  return refused.has(session)
}

/** Call when a session is opened anew. */
export function forgetRefusedWrites(session: SessionManager) {
  refused.delete(session)
}
