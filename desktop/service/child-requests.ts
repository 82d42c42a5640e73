/*
 * Runs the requests that a child process sends over its channel, and returns each result or error
 * message under the request's id. An abort controller is kept for each running id, so that a
 * cancel message or `close` can reach the handler.
 */
import type { ChildProcess } from 'node:child_process'
import { errorMessage } from '#shared/core/error-message.ts'

export type ChildRequestHandler = (request: unknown, signal: AbortSignal) => Promise<unknown>

/** Answers one family of requests that the service sends over its channel, such as "brivalto:playtest". */
export function serveChildRequests(child: ChildProcess, family: string, handle: ChildRequestHandler) {
  const running = new Map<string, AbortController>()
  const listen = (message: unknown) => {
    const { channel, id, request } = message as { channel?: string; id?: unknown; request?: unknown }
    if (typeof id !== 'string') return
    // This only signals: the entry stays until the handler settles, and its reply is still sent.
    if (channel === `${family}-cancel`) running.get(id)?.abort()
    if (channel !== `${family}-request` || request === undefined) return

    const abort = new AbortController()
    running.set(id, abort)
    const reply = (answer: object) => {
      running.delete(id)
      // The child may have exited meanwhile. The empty callback takes a failed send, which would
      // otherwise be emitted as an "error" event on the child.
      if (child.connected) child.send({ channel: `${family}-response`, id, ...answer }, () => {})
    }
    handle(request, abort.signal).then(
      (result) => reply({ result }),
      (error: unknown) => reply({ error: errorMessage(error) }),
    )
  }
  child.on('message', listen)
  return {
    close() {
      child.off('message', listen)
      for (const abort of running.values()) abort.abort()
      running.clear()
    },
  }
}
