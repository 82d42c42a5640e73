/*
 * Plays the Codex app server for tests, over JSON messages of one line each. The installed command
 * is a real process that is given a local port, and each connection to that port becomes a
 * `FakeServer`. Incoming requests are recorded and answered from `answers`, which a test can
 * change at any time. Starting a turn hands a `FakeTurn` to whoever waits in `nextTurn`, and the
 * test then sends the events of that turn itself.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { join } from 'node:path'
import { LineReader } from '../../../daemon/core/processes/line-reader.ts'
import { installFakeCli } from '../fake-cli.ts'

// oxlint-disable-next-line typescript/no-explicit-any -- tests look into messages freely
type Json = any
/** Returns the result; throws to refuse the request. */
type Answer = (params: Json, server: FakeServer) => unknown

/**
 * As an answer, this keeps a request open for good, because `receive` awaits it before it replies.
 */
export const NEVER = () => new Promise<never>(() => {})

/** One running "codex app-server". */
export interface FakeServer {
  isRunning: boolean
  write(line: string): void
  notify(method: string, params: object): void
  /** Sends a request; resolves to its result, or to `{ error }` with the message. */
  ask(method: string, params: object, id?: string): Promise<Json>
  die(): void
}

/** A turn from Codex's side. */
export function fakeTurn(server: FakeServer, threadId: string, turnId: string) {
  // `params` comes after the two ids, so a test can replace them, for example to send an event for
  // another turn.
  const notify = (method: string, params: object = {}) =>
    server.notify(method, { threadId, turnId, ...params })
  return {
    server,
    threadId,
    turnId,
    notify,
    ask: (method: string, params: object = {}, id?: string) =>
      server.ask(method, { threadId, turnId, ...params }, id),
    // This message and the one in `end` carry the id inside `turn` and not as `turnId`, so they
    // bypass `notify`.
    begin: (rest: object = {}) => server.notify('turn/started', { threadId, turn: { id: turnId, ...rest } }),
    say: (delta: string, itemId = 'message') => notify('item/agentMessage/delta', { itemId, delta }),
    start: (item: object) => notify('item/started', { item }),
    complete: (item: object) => notify('item/completed', { item }),
    end: (status = 'completed', rest: object = {}) =>
      server.notify('turn/completed', { threadId, turn: { id: turnId, status, ...rest } }),
  }
}
export type FakeTurn = ReturnType<typeof fakeTurn>
export type FakeCodex = Awaited<ReturnType<typeof installFakeCodex>>

/** Installs "codex" in the folder: a real child process, whose protocol is spoken from here. Close it afterwards. */
export async function installFakeCodex(folder: string) {
  const servers: FakeServer[] = []
  const requests: { method: string; params: Json }[] = []
  const turnListeners: ((turn: FakeTurn) => void)[] = []
  // One counter serves threads, turns and questions, so a number is not used twice: thread-1 may
  // be followed by turn-2 and ask-3.
  let count = 0

  // A resumed thread keeps the id it was asked for. The default is evaluated only when the id is
  // missing, so resuming does not advance the counter.
  const thread: Answer = ({ threadId = `thread-${++count}`, permissions }) => ({
    thread: { id: threadId },
    activePermissionProfile: { id: permissions },
  })
  /** By method; any other request is answered with `{}`. */
  const answers: Record<string, Answer> = {
    'model/list': () => ({ data: [{ id: 'sol' }] }),
    'thread/start': thread,
    'thread/resume': thread,
    'turn/start': ({ threadId }, server) => {
      const turn = fakeTurn(server, threadId, `turn-${++count}`)
      // The listener is taken now, first come first served, but runs only after the pending
      // promises. The reply with the turn's id is thus sent before any event of the turn.
      setImmediate(turnListeners.shift() ?? (() => turn.end()), turn)
      return { turn: { id: turn.turnId } }
    },
    'turn/interrupt': ({ threadId, turnId }, server) => fakeTurn(server, threadId, turnId).end('interrupted'),
  }

  function serve(socket: Socket) {
    const asked = new Map<string, (answer: unknown) => void>()
    const send = (message: object) => server.write(JSON.stringify(message))
    const server: FakeServer = {
      isRunning: true,
      write: (line) => void socket.write(`${line}\n`),
      notify: (method, params) => send({ method, params }),
      ask(method, params, id = `ask-${++count}`) {
        send({ id, method, params })
        // The answer can only be read in a later round of the event loop, so registering after the
        // send misses nothing.
        return new Promise((resolve) => asked.set(id, resolve))
      },
      die: () => void socket.end(),
    }
    async function receive({ id, method, params, result, error }: Json) {
      // A message without a method is the reply to an earlier `ask`, matched by its id. An error
      // resolves as a value too, so a test can inspect it without catching.
      if (!method) return asked.get(id)?.(error ? { error: error.message } : result)
      if (id === undefined) return
      // Recorded before it is answered, so refused and unanswered requests are listed as well.
      requests.push({ method, params })
      try {
        // The answer is looked up for each request, so a replaced one takes effect at once. Its
        // `null` or `undefined` is sent as `{}`.
        send({ id, result: (await answers[method]?.(params, server)) ?? {} })
      } catch (refusal) {
        send({ id, error: { code: -32600, message: (refusal as Error).message } })
      }
    }
    // A chunk can end in the middle of a message, so the reader collects the text until a line is
    // complete.
    const lines = new LineReader((line) => void receive(JSON.parse(line)))
    servers.push(server)
    socket.on('data', (chunk: Buffer) => lines.push(chunk))
    // A broken connection is expected when the process is killed. The empty listener keeps Node
    // from throwing, and "close" follows and clears `isRunning`.
    socket.on('error', () => {}).on('close', () => (server.isRunning = false))
  }

  const listener = createServer({ noDelay: true }, serve).listen(0, '127.0.0.1')
  // The port is known only once the listener is ready, and the fake command needs it when it is
  // installed.
  await once(listener, 'listening')
  const relayPort = (listener.address() as AddressInfo).port
  const { path } = await installFakeCli(join(folder, 'codex'), {
    status: 'Logged in using ChatGPT',
    relayPort,
  })
  return {
    path,
    servers,
    requests,
    answers,
    /** The params of every request of this method so far. */
    sent: (method: string) => requests.filter((each) => each.method === method).map(({ params }) => params),
    /** The next turn that is started. A turn that nobody waits for ends at once. */
    nextTurn: () => new Promise<FakeTurn>((resolve) => turnListeners.push(resolve)),
    // The sockets are ended as well, because closing the listener only stops new connections.
    close() {
      for (const server of servers) server.die()
      listener.close()
    },
  }
}
