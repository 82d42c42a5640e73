// The only module that knows Colyseus. Its `Server` class is left out: that would add public matchmaking routes with
// open CORS, and could not refuse a foreign host before answering.
import type { IncomingMessage, Server } from 'node:http'
import type { Duplex } from 'node:stream'
import { CloseCode, LocalDriver, LocalPresence, matchMaker, Room, type Client } from '@colyseus/core'
import { setLogger } from '@colyseus/core/Logger'
import { WebSocketTransport } from '@colyseus/ws-transport'
import type { WebSocket } from 'ws'
import { CHANNEL, LIMITS } from '../../../game-sdk/src/protocol.ts'
import type { Visitor } from '../identities.ts'
import type { GameRoom, Link } from './game-room.ts'

/** The Colyseus room that carries one game room's connections. */
export interface Carrier {
  /** What the Colyseus client needs to connect. */
  reserve(visitor: Visitor): Promise<unknown>
  close(): Promise<unknown>
}

const ROOM_TYPE = 'brivalto'
/** Far above what the SDK sends, even as a host that catches up. A connection that goes over it is closed. */
const MAX_MESSAGES_PER_SECOND = 600
/** A page that doesn't read is dropped before its messages fill the memory. */
const MAX_UNSENT_BYTES = 8 * 1024 * 1024
const SOCKET_PATH = /^\/[\w-]+\/[\w-]+\?/

/** Colyseus keeps one matchmaker per process, so all game services in it share this start. */
let matchMakerStart: Promise<void> | undefined

/** Serves room connections on this server. Returns the function that cuts them all. */
export async function attachRooms(server: Server, isAllowed: (request: IncomingMessage) => boolean) {
  await (matchMakerStart ??= startMatchMaker())
  const sockets = new Set<Duplex>()
  server.on('upgrade', (request, socket) => {
    if (!isAllowed(request) || !SOCKET_PATH.test(request.url ?? '')) return void socket.destroy()
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
  })
  const transport = new WebSocketTransport({ noServer: true, maxPayload: 3 * LIMITS.update + 64 })
  transport.attachToServer(server, { filter: (request) => sockets.has(request.socket) })
  return () => {
    transport.shutdown()
    for (const socket of sockets) socket.destroy()
  }
}

export async function openCarrier(room: GameRoom): Promise<Carrier> {
  const listing = await matchMaker.createRoom(ROOM_TYPE, {})
  const carrier = matchMaker.getLocalRoomById(listing.roomId) as CarrierRoom
  carrier.game = room
  return {
    reserve: (visitor) => matchMaker.reserveSeatFor(listing, visitor),
    close: () => carrier.disconnect(CloseCode.SERVER_SHUTDOWN),
  }
}

async function startMatchMaker() {
  const ignore = () => {}
  setLogger({ debug: ignore, error: ignore, info: ignore, trace: ignore, warn: ignore })
  matchMaker.setHealthChecksEnabled(false) // they watch other processes, and there are none
  await matchMaker.setup(new LocalPresence(), new LocalDriver(), undefined, async () => matchMaker.processId)
  await matchMaker.accept()
  matchMaker.defineRoomType(ROOM_TYPE, CarrierRoom)
}

/** Seats, and when a room ends, are the game room's business. */
class CarrierRoom extends Room {
  game!: GameRoom
  #links = new WeakMap<Client, Link>()

  override onCreate() {
    this.autoDispose = false
    this.maxMessagesPerSecond = MAX_MESSAGES_PER_SECOND
    this.onMessage(CHANNEL, (client, text: unknown) => this.game.receive(this.#links.get(client)!, text))
    this.onMessage('*', () => {})

    // Colyseus reads a frame's header outside any try block, so a malformed one would end the whole process.
    const read = this['_onMessage'].bind(this)
    this['_onMessage'] = (client: Client, frame: Buffer) => {
      try {
        read(client, frame)
      } catch {
        client.leave(CloseCode.WITH_ERROR)
      }
    }
  }

  override onJoin(client: Client, visitor: Visitor) {
    const socket = client.ref as unknown as WebSocket
    const link: Link = {
      visitor,
      send: (text) =>
        socket.bufferedAmount > MAX_UNSENT_BYTES ? socket.terminate() : client.send(CHANNEL, text),
      close: (code) => client.leave(code),
    }
    this.#links.set(client, link)
    this.game.connect(link)
  }

  override onLeave(client: Client, code?: number) {
    const link = this.#links.get(client)
    if (!link) return
    if (code === CloseCode.CONSENTED) this.game.leave(link)
    else this.game.drop(link)
  }
}
