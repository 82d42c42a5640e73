import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { Commands, DevToolsSession, Events } from '../devtools.ts'

const CLOSED = 'The page was closed.'

interface Incoming {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

/** The DevTools protocol over a browser's debugging pipe: JSON messages, each ended by a zero byte. */
export class Connection {
  /** The browser itself. */
  readonly root: Session
  #output: Writable
  #sessions = new Map<string | undefined, Session>()
  #unfinished: Buffer[] = []

  constructor(output: Writable, input: Readable) {
    this.#output = output
    this.root = this.session(undefined)
    this.root.on('Target.detachedFromTarget', ({ sessionId }) => this.endSession(sessionId))
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    // A broken pipe means that the browser has ended, which its process reports.
    for (const stream of [input, output]) stream.on('error', () => {})
  }

  /** The session of an attached target. */
  session(id: string | undefined): Session {
    const known = this.#sessions.get(id)
    if (known) return known
    const session = new Session((message) =>
      this.#output.write(`${JSON.stringify({ ...message, sessionId: id })}\0`),
    )
    this.#sessions.set(id, session)
    return session
  }

  endSession(id: string) {
    this.#sessions.get(id)?.end(CLOSED)
    this.#sessions.delete(id)
  }

  /** Fails every call that waits, and all later ones. */
  close(reason: string) {
    for (const session of this.#sessions.values()) session.end(reason)
    this.#sessions.clear()
  }

  #read(chunk: Buffer) {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#unfinished.splice(0), chunk.subarray(start, end)]).toString()
      const message = JSON.parse(text) as Incoming
      start = end + 1
      this.#sessions.get(message.sessionId)?.receive(message)
    }
    if (start < chunk.length) this.#unfinished.push(chunk.subarray(start))
  }
}

export class Session implements DevToolsSession {
  #write: (message: object) => void
  #events = new EventEmitter().setMaxListeners(0)
  #calls = new Map<number, PromiseWithResolvers<unknown>>()
  #lastId = 0
  #endReason: string | undefined

  constructor(write: (message: object) => void) {
    this.#write = write
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    if (this.#endReason) return Promise.reject(new Error(this.#endReason))
    const id = ++this.#lastId
    const call = Promise.withResolvers<unknown>()
    this.#calls.set(id, call)
    this.#write({ id, method, params })
    return call.promise as Promise<Commands[Method]['returnType']>
  }

  on<Name extends keyof Events>(name: Name, listener: (...event: Events[Name]) => void): () => void {
    const untyped = listener as (...event: unknown[]) => void
    this.#events.on(name, untyped)
    return () => this.#events.off(name, untyped)
  }

  /** Called once, when the target or its browser is gone. */
  onEnd(listener: () => void) {
    this.#events.once('end', listener)
  }

  receive({ id, method, params, result, error }: Incoming) {
    if (id === undefined) return void this.#events.emit(method!, params)
    const call = this.#calls.get(id)
    this.#calls.delete(id)
    if (error) call?.reject(new Error(error.message))
    else call?.resolve(result)
  }

  /** A crashed page never answers the calls that it had. */
  failCalls(reason: string) {
    for (const call of this.#calls.values()) call.reject(new Error(reason))
    this.#calls.clear()
  }

  end(reason: string) {
    this.#endReason = reason
    this.failCalls(reason)
    this.#events.emit('end')
    this.#events.removeAllListeners()
  }
}
