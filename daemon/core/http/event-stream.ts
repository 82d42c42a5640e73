import type { FastifyReply, FastifyRequest } from 'fastify'

const HEARTBEAT_INTERVAL = 15_000

export interface StreamFrame {
  id?: number
  event?: string
  data: unknown
}

export interface EventStream {
  send(frame: StreamFrame): void
  /** Writes already serialized JSON, so that many streams can share one serialization. */
  sendText(text: string, event?: string): void
  /** Keeps the stream alive until the client leaves or the service closes; `release` runs once at its end. */
  keepOpen(release: () => void): void
  end(): void
}

/** Tracks the open event streams, so that closing the service can end them instead of waiting for their clients. */
export class EventStreams {
  #open = new Set<() => void>()
  #firstOpened = Promise.withResolvers<void>()
  /** Resolves when the first client opens a stream. */
  readonly firstOpened = this.#firstOpened.promise

  /** Takes the response over and begins a server-sent event stream. */
  open(request: FastifyRequest, reply: FastifyReply): EventStream {
    const headers = reply.getHeaders()
    reply.hijack()
    this.#firstOpened.resolve()
    const response = reply.raw
    for (const [name, value] of Object.entries(headers))
      if (value !== undefined) response.setHeader(name, value)
    response.writeHead(200, {
      'content-type': 'text/event-stream',
      'cache-control': 'no-cache',
      connection: 'keep-alive',
    })
    response.write(': connected\n\n')
    // The client may have left while the route was still working; writing to it is not an error.
    response.on('error', () => {})

    return {
      send: (frame) => void response.write(formatFrame(frame)),
      sendText: (text, event) => void response.write(`${event ? `event: ${event}\n` : ''}data: ${text}\n\n`),
      end: () => void response.end(),
      keepOpen: (release) => {
        const heartbeat = setInterval(() => response.write(': heartbeat\n\n'), HEARTBEAT_INTERVAL)
        const close = () => {
          if (!this.#open.delete(close)) return
          clearInterval(heartbeat)
          release()
          response.end()
        }
        this.#open.add(close)
        if (request.raw.socket.destroyed) close()
        else response.on('close', close)
      },
    }
  }

  closeAll() {
    for (const close of this.#open) close()
  }
}

function formatFrame({ id, event, data }: StreamFrame) {
  return `${id === undefined ? '' : `id: ${id}\n`}${event === undefined ? '' : `event: ${event}\n`}data: ${JSON.stringify(data)}\n\n`
}

/** The event id to resume after: from the query, else from the `Last-Event-ID` header. */
export function streamCursor(request: FastifyRequest): number {
  const { cursor } = request.query as { cursor?: string }
  return Number(cursor ?? request.headers['last-event-id'] ?? 0) || 0
}
