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
  else raw.once('close', abort)
  return client.signal
}
