import type { AgentSession } from '@earendil-works/pi-coding-agent'
import { settlesWithin } from '../../core/settles-within.ts'

const EXTENSION_SHUTDOWN = 5000

/** A `dispose` that emits `session_shutdown` first, with a timeout: the framework's own doesn't notify extensions. */
export function disposeOnce(
  session: AgentSession,
  warn?: (message: string, error: unknown) => void,
): () => Promise<void> {
  const dispose = session.dispose.bind(session)
  let disposal: Promise<void> | undefined
  const shutDown = async () => {
    try {
      await session.abort()
      const shutdown = session.extensionRunner.emit({ type: 'session_shutdown', reason: 'quit' })
      await settlesWithin(shutdown, EXTENSION_SHUTDOWN)
    } catch (error) {
      warn?.("Could not shut down a session's extensions", error)
    }
    dispose()
  }
  return () => (disposal ??= shutDown())
}
