/*
 * Keeps one player's seat in a room while sockets come and go. `open` reserves a seat, opens a
 * socket and adopts it at the first `room` message; from then on requests wait in `#pending` for
 * the reply with their id. A lost socket rejects those requests, and `open` is repeated with
 * `resume` until a new socket is adopted or the seat is given up through `onEnd`.
 */
import type { Socket } from './colyseus.ts'
import { BrivaltoError, jsonText, type Failure } from './errors.ts'
import type { MultiplayerManifestConfig } from './manifest.ts'
import {
  CLOSE_REPLACED,
  sizeLimitOf,
  type ClientMessage,
  type Notice,
  type Request,
  type SeatRequest,
  type ServerMessage,
} from './protocol.ts'
import { gameUrl, request } from './session.ts'

interface ConnectionEvents {
  onMessage(message: ServerMessage): void
  /** The connection is lost, and the seat is being asked for again. */
  onDrop(): void
  /** The seat is lost for good. */
  onEnd(error: BrivaltoError): void
}

const HEARTBEAT = 2000
const MISSED_HEARTBEATS = 3
const OPEN_TIMEOUT = 10_000
const LEAVE_TIMEOUT = 2000
const RETRY_DELAYS = [100, 500, 1000, 2000]

/** One player's stay in one room, over as many sockets as it takes. */
export class RoomConnection {
  #deployment: MultiplayerManifestConfig
  #token: string
  #events: ConnectionEvents
  #socket: Socket | undefined
  #code: string | undefined
  /**
   * Set once by `leave` or `#end` and not cleared, so a connection that is over can't be opened
   * again.
   */
  #isOver = false
  #heartbeat: ReturnType<typeof setInterval> | undefined
  #missedHeartbeats = 0
  #pending = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  /** Random, because lockstep replays commands that an earlier page of this player sent. */
  #nextId = Math.floor(Math.random() * 2 ** 40)

  constructor(deployment: MultiplayerManifestConfig, token: string, events: ConnectionEvents) {
    this.#deployment = deployment
    this.#token = token
    this.#events = events
  }

  /** Resolves once the room has been described. */
  async open(body: SeatRequest): Promise<void> {
    const deployment = this.#deployment
    const url = gameUrl(deployment, `deployments/${encodeURIComponent(deployment.deploymentId)}/seats`)
    const [{ openSocket }, reservation] = await Promise.all([
      import('./colyseus.ts'),
      request(url, { body, token: this.#token }),
    ])
    // `#reconnect` doesn't retry this code, so a seat that is gone ends the stay at once.
    if (reservation === null) throw new BrivaltoError('seat_expired', 'No seat is held for this player.')
    await new Promise<void>((resolve, reject) => {
      let socket: Socket | undefined
      let hasFailed = false
      const fail = (cause?: unknown) => {
        hasFailed = true
        clearTimeout(timeout)
        socket?.drop()
        reject(new BrivaltoError('network', 'The room could not be reached.', { cause }))
      }
      const timeout = setTimeout(fail, OPEN_TIMEOUT)
      const onText = (text: string) => {
        if (hasFailed || this.#isOver) return
        const message = JSON.parse(text) as ServerMessage
        // The socket is adopted before the message is passed on, so that callbacks can already
        // send. Whoever awaits `open` continues only after `onMessage` has seen the room.
        if (!this.#socket && message.type === 'room' && socket) {
          clearTimeout(timeout)
          this.#code = message.room.code
          this.#adopt(socket, () => (hasFailed = true))
          resolve()
        }
        if (this.#socket === socket) this.#receive(message)
      }
      // Only the socket in use can lose the connection. A close before adoption fails this
      // attempt, and one after release finds the promise already settled.
      const onClose = (code: number) => (socket && this.#socket === socket ? this.#lose(code) : fail())
      openSocket(deployment.serverUrl, reservation, { onText, onClose }).then((opened) => {
        socket = opened
        // The socket may open after the timeout or after `leave`, when nobody else holds it to
        // close it.
        if (hasFailed) opened.drop()
        else if (this.#isOver) void opened.leave()
      }, fail)
    })
  }

  /** Dropped while the connection is down. */
  notify(notice: Notice): void {
    const text = encode(notice)
    this.#socket?.send(text)
  }

  async request(message: Request): Promise<unknown> {
    if (!this.#socket) throw new BrivaltoError('not_connected', 'The connection to the room is down.')
    const id = this.#nextId++
    // A text over the limit throws here, before anything is pending.
    this.#socket.send(encode({ ...message, id }))
    return new Promise((resolve, reject) => this.#pending.set(id, { resolve, reject }))
  }

  settle({ id, value, error }: { id: number; value?: unknown; error?: Failure }): void {
    // Outcomes of locally run rules arrive here as well as replies. An id that is unknown or
    // already settled does nothing.
    const pending = this.#pending.get(id)
    this.#pending.delete(id)
    if (error) pending?.reject(new BrivaltoError(error.code, error.message))
    else pending?.resolve(value)
  }

  async leave(): Promise<void> {
    // Comes first, so that a retry loop under way stops and late texts are ignored.
    this.#isOver = true
    const socket = this.#release()
    if (!socket) return
    await new Promise((resolve) => {
      const timeout = setTimeout(resolve, LEAVE_TIMEOUT)
      void socket.leave().then(() => resolve(clearTimeout(timeout)))
    })
  }

  /** A cut cable closes no socket for minutes, so silence counts as a loss. */
  #adopt(socket: Socket, disown: () => void) {
    this.#socket = socket
    this.#missedHeartbeats = 0
    this.#heartbeat = setInterval(() => {
      // Pings go out after 2, 4 and 6 seconds of silence; the tick at 8 seconds gives the socket
      // up. Any message sets the count back to 0.
      if (this.#missedHeartbeats++ < MISSED_HEARTBEATS) return socket.send(encode({ type: 'ping', id: 0 }))
      // Without this a late `room` message would have the old socket adopted again, as `#socket`
      // is empty by then. `#lose` runs before `drop`, so the close that follows isn't taken for a
      // second loss.
      disown()
      this.#lose()
      socket.drop()
    }, HEARTBEAT)
  }

  #receive(message: ServerMessage) {
    this.#missedHeartbeats = 0
    if (message.type === 'reply') this.settle(message)
    else this.#events.onMessage(message)
  }

  #release() {
    const socket = this.#socket
    this.#socket = undefined
    clearInterval(this.#heartbeat)
    const error = {
      code: 'not_connected',
      message: 'The connection was lost before an answer came.',
    } as const
    // A request rejected here may still have reached the service.
    for (const id of this.#pending.keys()) this.settle({ id, error })
    return socket
  }

  #lose(closeCode?: number) {
    this.#release()
    // Resuming would take the seat back from the other page, so this ends the stay without a
    // retry.
    if (closeCode === CLOSE_REPLACED)
      return this.#end(new BrivaltoError('replaced', 'This player went on in another tab or window.'))
    this.#events.onDrop()
    void this.#reconnect()
  }

  async #reconnect() {
    // The service may notice the loss later than this page did, and holds the seat from then on.
    const deadline = Date.now() + this.#deployment.reconnectSeconds * 1000 + OPEN_TIMEOUT
    // Waits 100, 500, 1000 and then 2000 ms each time. With 30 `reconnectSeconds` no attempt is
    // begun after 40 seconds, but one under way may finish later.
    for (let attempt = 0; Date.now() < deadline; attempt++) {
      await new Promise((resolve) => setTimeout(resolve, RETRY_DELAYS[attempt] ?? RETRY_DELAYS.at(-1)))
      if (this.#isOver) return
      try {
        return await this.open({ action: 'resume', code: this.#code })
      } catch (error) {
        // An unreachable room, a rate limit and errors of other classes are worth another try; any
        // other code is final.
        if (error instanceof BrivaltoError && error.code !== 'network' && error.code !== 'rate_limited') break
      }
    }
    this.#end(new BrivaltoError('seat_expired', 'The seat in the room is no longer held.'))
  }

  #end(error: BrivaltoError) {
    // After `leave` an attempt that fails late must not report an end.
    if (this.#isOver) return
    this.#isOver = true
    this.#events.onEnd(error)
  }
}

function encode(message: ClientMessage) {
  const text = jsonText(message)!
  // For a command 4096 characters pass and 4097 throw, to the caller of `notify` directly and to
  // that of `request` as a rejection.
  const limit = sizeLimitOf(message.type)
  if (text.length <= limit) return text
  throw new BrivaltoError('too_large', `This ${message.type} is over ${limit} characters of JSON.`)
}
