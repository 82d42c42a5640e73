import type { HttpServer } from './http-server.ts'

/** How long a client may keep sending a body that was refused. */
const DRAIN_TIMEOUT = 30_000

/**
 * Discards the rest of a body that was answered before it had arrived, such as one over its limit. Closing the socket
 * instead would reset the connection, and a browser, which reads the answer only after it has sent everything, would
 * report a network error.
 */
export function drainUnreadBodies(server: HttpServer) {
  server.addHook('onSend', async ({ raw }, reply) => {
    // `complete` is undefined for injected requests, which have no connection.
    if (reply.statusCode < 400 || raw.complete !== false || raw.destroyed) return
    const { socket } = raw
    const timeout = setTimeout(() => socket.destroy(), DRAIN_TIMEOUT).unref()
    raw.once('end', () => clearTimeout(timeout))
    raw.removeAllListeners('readable') // an abandoned reader would keep the stream paused
    raw.on('data', () => {}).resume()
    reply.header('connection', 'keep-alive') // Fastify sets "close" when it refuses a body
  })
}
