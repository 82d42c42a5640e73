import { ConnectionError, SocketError } from './socket-errors.ts'

/** The part of a WebSocket that the transport uses. */
export interface ResponseSocket extends EventTarget {
  readonly readyState: number
  /** The status of the handshake's answer, which the socket's own error doesn't carry. */
  readonly handshakeStatus?: number
  send(text: string): void
  close(code?: number, reason?: string): void
}

export type SocketFactory = (url: string, headers: Record<string, string>) => Promise<ResponseSocket>

const OPEN = 1
/** Real refusals: falling back to HTTP would give the same answer. */
const REFUSAL_STATUSES = new Set([400, 401, 402, 403, 422, 429])

export function isOpen(socket: ResponseSocket | undefined): socket is ResponseSocket {
  return socket?.readyState === OPEN
}

/** Connects as the service's other requests do, through the same proxy. */
export const createResponseSocket: SocketFactory = async (url, headers) => {
  const { getGlobalDispatcher, WebSocket } = await import('undici')
  let status: number | undefined
  const dispatcher = getGlobalDispatcher().compose((dispatch) => (options, handler) => {
    const start = handler.onResponseStart?.bind(handler)
    handler.onResponseStart = (...response) => {
      status = response[1]
      start?.(...response)
    }
    return dispatch(options, handler)
  })
  const socket = new WebSocket(url, { headers, dispatcher })
  Object.defineProperty(socket, 'handshakeStatus', { get: () => status })
  return socket as unknown as ResponseSocket // the package's events are its own classes
}

/** Resolves once the socket can be used; one that can't be is closed. */
export async function opened(socket: ResponseSocket, signal: AbortSignal, timeout: number): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const fail = (event?: Event) => {
    const { handshakeStatus: status } = socket
    if (status !== undefined && REFUSAL_STATUSES.has(status)) {
      const reason = `OpenAI WebSocket handshake rejected (HTTP ${status})`
      return reject(new SocketError(reason, 'websocket_handshake_rejected', status))
    }
    const cause = event && 'error' in event ? event.error : undefined
    reject(
      new ConnectionError('OpenAI WebSocket connection failed', 'WEBSOCKET_CONNECT_FAILED', {
        ...(cause !== undefined && { cause }),
      }),
    )
  }
  const cancel = () => reject(signal.reason)
  const endSocket = listen(socket, { open: () => resolve(), error: fail, close: () => fail() })
  const endSignal = listen(signal, { abort: cancel })
  if (signal.aborted) cancel()
  const timer = timeout > 0 ? setTimeout(fail, timeout) : undefined
  timer?.unref()
  try {
    await promise
  } catch (error) {
    socket.close()
    throw error
  } finally {
    clearTimeout(timer)
    endSocket()
    endSignal()
  }
}

/**
 * Returns what removes the listeners. The option `signal` doesn't do it reliably: once garbage has been collected, Node
 * removes only the last of several on one target (nodejs/node issue 63954).
 */
export function listen(target: EventTarget, listeners: Record<string, (event: Event) => void>) {
  for (const [type, listener] of Object.entries(listeners)) target.addEventListener(type, listener)
  return () => {
    for (const [type, listener] of Object.entries(listeners)) target.removeEventListener(type, listener)
  }
}
