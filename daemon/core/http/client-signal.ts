import type { FastifyReply } from 'fastify'
import { RequestError } from './error-reply.ts'

/**
 * Aborts when the client disconnects before the reply is sent. Fastify's `request.signal` won't do: it aborts as soon
 * as the body has been read.
 */
export function clientSignal({ raw }: FastifyReply): AbortSignal {
  const client = new AbortController()
  const abort = () => client.abort(new RequestError(499, 'The client has gone'))
  if (raw.destroyed) abort()
  // Not `once`: the reply has to keep the controller. What `AbortSignal.any` makes of the signal takes the abort over only
  // when it is asked for it, which may be after a garbage collection.
  else raw.on('close', abort)
  return client.signal
}
