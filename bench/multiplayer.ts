/*
 * Compares the delay of a message through a multiplayer room with that through a plain WebSocket
 * relay. Both join functions return one send function per player and report what arrives to a
 * callback, which adds the delay to an array. The main loop sends from room and relay players in
 * turn on a fixed schedule and discards the delays of the warm-up. Server and clients share this
 * process, and one stack closes them all.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { WebSocketServer } from 'ws'
import { LocalMultiplayerRuntime } from '../daemon/publish/multiplayer/local-multiplayer.ts'
import { createMultiplayerClient, init } from '../packages/game-sdk/src/client.ts'
import type { Bench } from './run.ts'
import { median } from './support/timing.ts'

const PLAYERS = 8
const TICK = 50
const WARM_UP_TICKS = 100
const TICKS = 200

/**
 * The sending time travels inside the message. Sender and receiver read the same clock, so the
 * difference is the delay.
 */
interface Move {
  sentAt: number
  x: number
  y: number
}

type Send = (move: Move) => void

/** The time from one player's send to another's callback, in a room and through a relay that only passes bytes on. */
const bench: Bench = async () => {
  // Disposes in reverse order, so the clients leave before the server they are connected to
  // closes.
  await using stack = new AsyncDisposableStack()
  const [ours, reference]: [number[], number[]] = [[], []]
  const room = await joinRoom(stack, ({ sentAt }) => ours.push(performance.now() - sentAt))
  const relay = await joinRelay(stack, ({ sentAt }) => reference.push(performance.now() - sentAt))

  // They take turns within each tick, so that a busy machine slows both alike.
  const senders = room.flatMap((send, index) => [send, relay[index]!])
  const start = performance.now()
  // 300 ticks of 16 turns are 4,800 sends, one every 3.125 ms, or 15 seconds in all.
  for (let turn = 0; turn < (WARM_UP_TICKS + TICKS) * senders.length; turn++) {
    // Empties the arrays in place at turn 1,600, because the callbacks keep pushing to these same
    // arrays.
    if (turn === WARM_UP_TICKS * senders.length) ours.length = reference.length = 0
    // Each turn is due at a time counted from the start, so delays do not add up. Turn 16 is due
    // at 50 ms and waits 10 ms if 40 have passed. A late turn still waits 1 ms, which lets
    // messages arrive.
    await delay(Math.max(1, start + (turn * TICK) / senders.length - performance.now()))
    senders[turn % senders.length]!({ sentAt: performance.now(), x: turn, y: -turn })
  }
  return [
    {
      what: "A room's message, 8 players at 20 a second (median)",
      ours: median(ours),
      reference: median(reference),
      referenceName: 'bare ws relay',
      limit: 1.5,
    },
  ]
}
export default bench

async function joinRoom(stack: AsyncDisposableStack, heard: (move: Move) => void): Promise<Send[]> {
  const runtime = stack.adopt(new LocalMultiplayerRuntime(0), (started) => started.close())
  const multiplayer = await runtime.configure('bench', 'owner', {
    maxClients: PLAYERS,
    dropIn: true,
    tickMs: TICK,
  })
  const join = async () => {
    const client = createMultiplayerClient(await init({ manifest: { multiplayer }, allowLocalhost: true }))
    // Registered before play, so a client that fails to join is still told to leave. The message
    // handler is also in place before the first move can arrive.
    stack.defer(() => client.leave())
    client.onMessage<Move>('move', ({ data }) => heard(data))
    await client.play()
    return (move: Move) => client.emit('move', move)
  }
  return Promise.all(Array.from({ length: PLAYERS }, join))
}

async function joinRelay(stack: AsyncDisposableStack, heard: (move: Move) => void): Promise<Send[]> {
  const server = stack.adopt(new WebSocketServer({ host: '127.0.0.1', port: 0 }), (started) =>
    started.close(),
  )
  // Passes a message to all clients, the sender included. Sending it as text lets the receiver
  // parse it as a string.
  server.on('connection', (socket) =>
    socket.on('message', (data) => server.clients.forEach((client) => client.send(data, { binary: false }))),
  )
  // Port 0 lets the system choose a free port, which is known once the server listens.
  await once(server, 'listening')
  const join = async () => {
    const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`)
    stack.defer(() => socket.close())
    socket.onmessage = ({ data }) => heard(JSON.parse(data))
    await once(socket, 'open')
    return (move: Move) => socket.send(JSON.stringify(move))
  }
  return Promise.all(Array.from({ length: PLAYERS }, join))
}
