/*
 * Keeps the seats, status and round number of one room and leaves the playing to a round object. A
 * player is first expected, then connects, may drop and come back, and loses the seat on leaving
 * or when the time to reconnect runs out. Messages enter through receive: the room handles starts,
 * pings and passed-on messages itself and gives the rest to the round. The round acts on the room
 * only through the table that the constructor builds. When nobody is seated or expected any more,
 * the room reports it through onEmpty and leaves the closing to whoever opened it.
 */
import { randomInt } from 'node:crypto'
import type { RoundResult } from '../../../game-sdk/src/define-game.ts'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import type { MultiplayerManifestConfig } from '../../../game-sdk/src/manifest.ts'
import {
  CLOSE_REPLACED,
  LIMITS,
  type ClientMessage,
  type Room,
  type ServerMessage,
} from '../../../game-sdk/src/protocol.ts'
import type { Visitor } from '../identities.ts'
import { RateLimit } from '../rate-limit.ts'
import { failureOf } from '../refusal.ts'
import { readMessage } from './messages.ts'
import type { Round, Table } from './round.ts'

/** One connection of a player. */
export interface Link {
  visitor: Visitor
  send(text: string): void
  close(code: number): void
}

interface RoomOptions {
  deployment: MultiplayerManifestConfig
  code: string
  isPublic: boolean
  minPlayers: number
  createRound(table: Table): Round
  /**
   * When this is undefined, a finished round counts no wins.
   */
  onWin: ((player: Visitor) => void) | undefined
  onEmpty(): void
}

interface Seat {
  visitor: Visitor
  /**
   * The lowest number that was free on arrival. It stays the same for as long as the seat exists.
   */
  index: number
  /** `undefined` while the seat is held for a player who was cut off. */
  link?: Link
  expiry?: NodeJS.Timeout
  /**
   * The limits belong to the seat and not to the link, so reconnecting doesn't renew them.
   */
  emits: RateLimit
  requests: RateLimit
  resyncs: RateLimit
}

/** How long a promised seat waits for its connection. */
const ARRIVAL_TIMEOUT = 15_000
/** How long a drop-in room shows a result before its next round. */
const RESULT_PAUSE = 3000

/** Seats, rounds and one-off messages. A seat belongs to a player, so it outlasts connections and reloads. */
export class GameRoom {
  readonly deployment: MultiplayerManifestConfig
  readonly code: string
  #options: RoomOptions
  #round: Round
  /** In the order of arrival. */
  #seats = new Map<string, Seat>()
  /**
   * The timers that end a promise, by player id. A seated player who reloads the page can be in
   * here and in the seats at once.
   */
  #expected = new Map<string, NodeJS.Timeout>()
  #status: Room['status'] = 'waiting'
  #roundNumber = 0
  #result: RoundResult | undefined
  #nextRound: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(options: RoomOptions) {
    this.deployment = options.deployment
    this.code = options.code
    this.#options = options
    // The round receives this table while the room's own round field is still unset. Its
    // constructor may keep the table but must not call announce, which reads the round's hostId.
    this.#round = options.createRound({
      connected: () => this.#connected(),
      playing: () => (this.#status === 'playing' ? this.#roundNumber : undefined),
      send: (playerId, message) => this.#send(playerId, message),
      broadcast: (message) => this.#broadcast(message),
      finish: (result) => this.#finish(result),
      announce: () => this.#announce(),
    })
  }

  /** The seats that are filled, held or promised. */
  get taken() {
    // The set counts a player who is both seated and expected once: seats A and B with promises to
    // B and C make 3.
    return new Set([...this.#seats.keys(), ...this.#expected.keys()]).size
  }

  /** Whether matching may put a stranger here. Nobody wants to wait in a lobby whose players are all gone. */
  get isOpenToAnyone() {
    const isAttended = this.#isDropIn || this.#connected().length + this.#expected.size > 0
    return (
      this.#options.isPublic && isAttended && this.taken < this.deployment.maxClients && this.#admitsNewcomers
    )
  }

  holds(playerId: string) {
    return this.#seats.has(playerId) || this.#expected.has(playerId)
  }

  nameOf(playerId: string) {
    return this.#seats.get(playerId)?.visitor.name
  }

  describe(): Room {
    const seats = [...this.#seats.values()].sort((a, b) => a.index - b.index)
    return {
      code: this.code,
      status: this.#status,
      round: this.#roundNumber,
      players: seats.map(({ visitor: { id, name }, index, link }) => ({
        id,
        name,
        seat: index,
        connected: !!link,
      })),
      minPlayers: this.#isDropIn ? 1 : this.#options.minPlayers,
      maxPlayers: this.deployment.maxClients,
      dropIn: this.#isDropIn,
      isPublic: this.#options.isPublic,
      ownerId: this.#ownerId,
      hostId: this.#round.hostId,
      result: this.#result,
    }
  }

  /** Promises a player a seat until their connection arrives. */
  expect(playerId: string) {
    // Someone who already holds a seat may come back even if the room is full or playing.
    if (!this.holds(playerId)) this.#checkNewcomer(this.taken)
    // Asking again restarts the 15 seconds; without this the older timer would end the new promise
    // early.
    clearTimeout(this.#expected.get(playerId))
    const giveUp = () => {
      this.#expected.delete(playerId)
      this.#closeIfEmpty()
    }
    this.#expected.set(playerId, setTimeout(giveUp, ARRIVAL_TIMEOUT))
  }

  connect(link: Link) {
    const { id } = link.visitor
    if (!this.holds(id)) throw new BrivaltoError('seat_expired', 'No seat is held for this player.')
    const isNew = !this.#seats.has(id)
    // Only filled seats count here, because this player's own promise is part of taken. With 4
    // places, 3 seated and this one promised, taken would be 4 and refuse them. A lobby round that
    // has started since the promise still turns the newcomer away.
    if (isNew) this.#checkNewcomer(this.#seats.size)
    clearTimeout(this.#expected.get(id))
    this.#expected.delete(id)

    const seat = this.#seats.get(id) ?? this.#addSeat(link.visitor)
    const replaced = seat.link
    // Dropping the old link first detaches it from the seat, so its later close event finds no
    // seat to drop. This also starts an expiry timer, which is why that timer is cleared only
    // afterwards.
    if (replaced) this.drop(replaced)
    replaced?.close(CLOSE_REPLACED)
    clearTimeout(seat.expiry)
    seat.link = link
    seat.visitor = link.visitor
    this.#announce()
    // The round hears of the new seat before the connection, so a join that it applies at once can
    // already show in what it sends on connect.
    if (isNew) this.#round.seat(id, 'join')
    this.#round.connect(id)

    const isFilledByMatching = this.#options.isPublic && this.#seats.size === this.deployment.maxClients
    // A drop-in room starts with its first connection. A public lobby starts when a new player
    // takes the last place; with 4 places the fourth arrival starts it, but a reload in the full
    // room doesn't.
    const startsByItself = this.#isDropIn ? this.#status === 'waiting' : isNew && isFilledByMatching
    if (startsByItself) this.#start()
  }

  /** The connection is lost; the seat is held. */
  drop(link: Link) {
    const seat = this.#seatOf(link)
    if (!seat) return
    const { id } = seat.visitor
    // The link must be gone before the round is told, since a round that picks a new host asks the
    // table who is connected.
    seat.link = undefined
    seat.expiry = setTimeout(() => this.#free(id), this.deployment.reconnectSeconds * 1000)
    this.#round.disconnect(id)
    this.#announce()
  }

  leave(link: Link) {
    // A link that has been replaced can't give up the seat that its successor now uses.
    if (this.#seatOf(link)) this.#free(link.visitor.id)
  }

  /** The player has gone to another room. */
  evict(playerId: string) {
    const link = this.#seats.get(playerId)?.link
    clearTimeout(this.#expected.get(playerId))
    // The promise is removed before the seat is freed, so that the check for an empty room at the
    // end of free doesn't count it.
    this.#expected.delete(playerId)
    link?.close(CLOSE_REPLACED)
    this.#free(playerId)
  }

  /** Whatever a player sends costs at most that player an error. */
  receive(link: Link, text: unknown) {
    const seat = this.#seatOf(link)
    if (!seat) return
    const message = readMessage(text)
    try {
      // The check runs inside the try, after the id has been read, so a refusal can be sent as the
      // reply to that very request.
      this.#handle(seat, message.check())
    } catch (thrown) {
      const [{ id }, error] = [message, failureOf(thrown)]
      this.#send(seat.visitor.id, id === undefined ? { type: 'error', error } : { type: 'reply', id, error })
    }
  }

  close() {
    this.#isClosed = true
    const expiries = [...this.#seats.values()].map(({ expiry }) => expiry)
    for (const timer of [this.#nextRound, ...this.#expected.values(), ...expiries]) clearTimeout(timer)
    // With the seats gone first, refusals that the round sends while closing reach nobody. The
    // links themselves are not closed here.
    this.#seats.clear()
    this.#expected.clear()
    this.#round.close()
  }

  get #isDropIn() {
    return this.deployment.roomPolicy === 'drop-in'
  }

  get #admitsNewcomers() {
    return this.#isDropIn || this.#status !== 'playing'
  }

  get #ownerId() {
    // The connected player who was seated first. If A, B and C arrived in that order and A drops,
    // B is the owner until A reconnects.
    return this.#isDropIn ? undefined : this.#connected()[0]
  }

  #handle(seat: Seat, message: ClientMessage) {
    const from = seat.visitor.id
    // Messages with an id share one limit, except pings. Emits and resyncs have limits of their
    // own.
    if ('id' in message && message.type !== 'ping')
      seat.requests.take(`A player sends at most ${LIMITS.commandsPerSecond} commands a second.`)
    if (message.type === 'resync') seat.resyncs.take('The round was asked for too often.')
    switch (message.type) {
      case 'emit': {
        seat.emits.take(`A player emits at most ${LIMITS.emitsPerSecond} messages a second.`)
        const passed = { type: 'message', from, name: message.name, data: message.data } as const
        // Without an addressee the message goes to everyone connected, its sender included.
        return message.to === undefined ? this.#broadcast(passed) : this.#send(message.to, passed)
      }
      case 'start':
      case 'restart':
        this.#checkStart(from, message.type)
        this.#start()
        return this.#send(from, { type: 'reply', id: message.id })
      case 'ping':
        return this.#send(from, { type: 'reply', id: message.id })
      default:
        return this.#round.receive(from, message)
    }
  }

  #checkStart(playerId: string, command: 'start' | 'restart') {
    const { minPlayers } = this.#options
    if (this.#isDropIn) throw new BrivaltoError('not_allowed', 'A drop-in room starts its rounds by itself.')
    if (playerId !== this.#ownerId)
      throw new BrivaltoError('not_owner', "Only the room's owner starts a round.")
    // Only start is refused during a round; restart may cut a running round short.
    if (command === 'start' && this.#status === 'playing')
      throw new BrivaltoError('room_started', 'The round has already started.')
    // Seats held for disconnected players count towards the minimum.
    if (this.#seats.size < minPlayers)
      throw new BrivaltoError('not_enough_players', `A round needs at least ${minPlayers} players.`)
  }

  #checkNewcomer(taken: number) {
    if (taken >= this.deployment.maxClients) throw new BrivaltoError('room_full', 'The room is full.')
    if (!this.#admitsNewcomers) throw new BrivaltoError('room_started', 'The round has already started.')
  }

  #start() {
    // Status and number are set before the round starts, because the round asks the table which
    // round is being played and ignores events when there is none.
    this.#status = 'playing'
    this.#roundNumber++
    this.#result = undefined
    this.#announce()
    this.#round.start({ players: this.describe().players.map(({ id }) => id), seed: randomInt(2 ** 31) })
  }

  #finish(result: RoundResult) {
    // From here on the table reports no round, so late commands and results no longer match one.
    this.#status = 'finished'
    this.#result = result
    for (const winner of result.winners) {
      const visitor = this.#seats.get(winner)?.visitor
      // If counting one win throws, that winner gets the error and the other winners are still
      // counted.
      try {
        if (visitor) this.#options.onWin?.(visitor)
      } catch (error) {
        this.#send(winner, { type: 'error', error: failureOf(error) })
      }
    }
    this.#announce()
    if (this.#isDropIn) this.#nextRound = setTimeout(() => this.#start(), RESULT_PAUSE)
  }

  #addSeat(visitor: Visitor) {
    const used = new Set([...this.#seats.values()].map(({ index }) => index))
    // Fills the first gap: with 0, 1 and 3 in use the new seat gets 2.
    let index = 0
    while (used.has(index)) index++
    const perSecond = (count: number) => new RateLimit(count, 1000, 3 * count)
    const seat: Seat = {
      visitor,
      index,
      emits: perSecond(LIMITS.emitsPerSecond),
      requests: perSecond(LIMITS.commandsPerSecond),
      resyncs: perSecond(3),
    }
    this.#seats.set(visitor.id, seat)
    return seat
  }

  #free(playerId: string) {
    const seat = this.#seats.get(playerId)
    if (seat) {
      clearTimeout(seat.expiry)
      this.#seats.delete(playerId)
      // After a drop the round hears of the same disconnect a second time here, so its handler has
      // to bear repeats.
      this.#round.disconnect(playerId)
      this.#round.seat(playerId, 'leave')
      this.#announce()
    }
    // This also runs for a player who had only a promise, since that may have been the last thing
    // keeping the room open.
    this.#closeIfEmpty()
  }

  #closeIfEmpty() {
    if (this.taken === 0 && !this.#isClosed) this.#options.onEmpty()
  }

  #seatOf(link: Link) {
    const seat = this.#seats.get(link.visitor.id)
    // Only the seat's current link may act for it. Messages and close events of a replaced link
    // find nothing.
    return seat?.link === link ? seat : undefined
  }

  #connected() {
    return [...this.#seats].filter(([, { link }]) => link).map(([id]) => id)
  }

  #announce() {
    this.#broadcast({ type: 'room', room: this.describe() })
  }

  #send(playerId: string, message: ServerMessage) {
    this.#seats.get(playerId)?.link?.send(JSON.stringify(message))
  }

  #broadcast(message: ServerMessage) {
    const text = JSON.stringify(message)
    for (const { link } of this.#seats.values()) link?.send(text)
  }
}
