import type { FastifyReply } from 'fastify'
import { RequestError } from './error-reply.ts'

/**
 * Ends long work for a client that has gone; once the answer is sent, nobody minds. The framework's own signal of a
 * request aborts as soon as its body has been read.
 */
export function clientSignal({ raw }: FastifyReply): AbortSignal {
  const client = new AbortController()
  const abort = () => client.abort(new RequestError(499, 'The client has gone'))
  if (raw.destroyed) abort()
  else raw.once('close', abort)
  return client.signal
}
