import { randomInt } from 'node:crypto'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'

export const LOOPBACK = '127.0.0.1'
/** More than the 180 cookies of 4 KB that a browser keeps for one host, and than any choice that a query names. */
export const MAX_HEADER_BYTES = 1024 * 1024

/**
 * A server for browsers. Cookies ignore ports, so a request carries those of every game on this computer, and more than
 * Node's own limit of 16 KB would be refused with 431.
 */
export function createPageServer(listener?: RequestListener): Server {
  return createServer({ maxHeaderSize: MAX_HEADER_BYTES }, listener)
}

/** Listens on the loopback interface, on any free port for 0. Returns the address. */
export async function listen(server: Server, port: number): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  server.once('error', reject).listen(port, LOOPBACK, resolve)
  await promise
  server.off('error', reject)
  return urlOf(server)
}

/** The address of a server that `listen` has started. */
export function urlOf(server: Server): string {
  return `http://${LOOPBACK}:${(server.address() as AddressInfo).port}`
}

/** Closes a server and all its open connections. */
export async function closeServer(server: Server): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  server.close(() => resolve())
  server.closeAllConnections()
  await promise
}

/**
 * A port that is free now; fails when the one asked for is taken. When none is asked for, it comes from below the range
 * in which the system gives ports to other programs, so that none gets it before ours listens or while it restarts.
 */
export async function availablePort(port?: number): Promise<number> {
  const probe = createServer()
  const url = port
    ? await listen(probe, port)
    : await listen(probe, randomInt(20_000, 30_000)).catch(() => listen(probe, 0))
  await closeServer(probe)
  return Number(new URL(url).port)
}
