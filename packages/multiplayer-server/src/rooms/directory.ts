/*
 * Matches a player's request against the open rooms of one deployment, opens a new room when none
 * fits, and returns the reservation that the room's carrier makes. A new room is given the kind of
 * round that its adapter calls for. Each room sits in one map together with its carrier, and its
 * entry is removed when the room reports that it is empty or when the directory closes.
 */
import { randomInt } from 'node:crypto'
import { tickMsOf, type Rules } from '../../../game-sdk/src/define-game.ts'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import {
  LOCKSTEP_ADAPTER_ID,
  OWNER_ADAPTER_ID,
  type MultiplayerManifestConfig,
} from '../../../game-sdk/src/manifest.ts'
import type { SeatRequest } from '../../../game-sdk/src/protocol.ts'
import { cleanName, type Visitor } from '../identities.ts'
import { openCarrier, type Carrier } from './colyseus.ts'
import { GameRoom } from './game-room.ts'
import { JudgedRound } from './judged-round.ts'
import { OwnerRound } from './owner-round.ts'
import { PageRound } from './page-round.ts'
import type { Round, Table } from './round.ts'

interface Wins {
  addWin(player: Visitor): void
}

const MAX_ROOMS = 500
/** Without the letters and digits that are mistaken for each other. */
const CODE_CHARACTERS = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789'
const CODE_LENGTH = 6

/** The deployments and their open rooms. Finds a player a seat; a player has one seat per deployment. */
export class RoomDirectory {
  #adapters: Map<string, Rules>
  #wins: Wins
  #deployments = new Map<string, MultiplayerManifestConfig>()
  /**
   * The carrier is kept as a promise, so a room can already be found and promised to others while
   * its carrier is still opening.
   */
  #rooms = new Map<GameRoom, Promise<Carrier>>()

  constructor(adapters: Map<string, Rules>, wins: Wins) {
    this.#adapters = adapters
    this.#wins = wins
  }

  register(deployment: MultiplayerManifestConfig) {
    // Registering the same ids again replaces the entry, while rooms that are already open keep
    // the config object they were built with.
    this.#deployments.set(keyOf(deployment), { ...deployment })
  }

  deployment(ids: { gameId: string; deploymentId: string }): MultiplayerManifestConfig {
    const deployment = this.#deployments.get(keyOf(ids))
    if (deployment) return deployment
    throw new BrivaltoError(
      'not_found',
      'These rooms are not set up. Start the preview, or run multiplayer_setup.',
    )
  }

  roomsOf(gameId: string): GameRoom[] {
    return [...this.#rooms.keys()].filter(({ deployment }) => deployment.gameId === gameId)
  }

  /** Chooses the room and promises the seat without waiting, so that players who come at once end up together. */
  async reserve(
    deployment: MultiplayerManifestConfig,
    visitor: Visitor,
    request: SeatRequest,
  ): Promise<unknown> {
    // Rooms are compared by key and not by object, because registering again puts a new object in
    // the map.
    const rooms = [...this.#rooms.keys()].filter((room) => keyOf(room.deployment) === keyOf(deployment))
    const own = rooms.find((room) => room.holds(visitor.id))
    // Every page asks this as it loads, and an error status would show up in the game's console.
    if (request.action === 'resume' && (!own || (request.code ?? own.code) !== own.code)) return null
    const room = this.#choose(rooms, own, request) ?? this.#open(deployment, request)
    // Only guests choose their name. The name from the old seat has to be read here, before evict
    // removes that seat.
    const chosenName = visitor.isGuest ? cleanName(request.name) || own?.nameOf(visitor.id) : undefined
    // The new seat is promised before the old one is given up. If the room is full, expect throws
    // and the player keeps the old seat.
    room.expect(visitor.id)
    if (own !== room) own?.evict(visitor.id)
    return (await this.#rooms.get(room)!).reserve({ ...visitor, name: chosenName ?? visitor.name })
  }

  async close() {
    await Promise.all([...this.#rooms.keys()].map((room) => this.#close(room)))
  }

  #choose(rooms: GameRoom[], own: GameRoom | undefined, { action, code }: SeatRequest) {
    switch (action) {
      case 'create':
        return undefined
      case 'match':
        // A player who has a seat stays in that room. Otherwise the fullest open room wins: of two
        // rooms with 1 and 3 seats taken, the second is chosen.
        return own ?? rooms.filter((room) => room.isOpenToAnyone).sort((a, b) => b.taken - a.taken)[0]
      case 'resume':
        return own
      case 'join': {
        const room = rooms.find((open) => open.code === code)
        if (room) return room
        throw new BrivaltoError('room_not_found', 'There is no room with this code.')
      }
    }
  }

  #open(deployment: MultiplayerManifestConfig, request: SeatRequest) {
    // The limit counts the rooms of all deployments together.
    if (this.#rooms.size >= MAX_ROOMS) throw new BrivaltoError('rate_limited', 'Too many rooms are open.')
    const rules = this.#adapters.get(deployment.adapterId)
    // The minimum of the rules goes before the requested one, and neither may exceed the room's
    // size: without rules, a request for 4 in a deployment of 2 clients gives 2.
    const room: GameRoom = new GameRoom({
      deployment,
      code: this.#newCode(),
      isPublic: request.action === 'match' || request.isPublic === true,
      minPlayers: Math.min(rules?.players.min ?? request.minPlayers ?? 1, deployment.maxClients),
      createRound: (table) => createRound(table, { deployment, rules, request }),
      // Only a result that the service judged itself can be trusted.
      onWin: rules && ((player) => this.#wins.addWin(player)),
      // Nobody awaits this closing, so a failure is swallowed here and doesn't become an unhandled
      // rejection.
      onEmpty: () => void this.#close(room).catch(() => {}),
    })
    this.#rooms.set(room, openCarrier(room))
    return room
  }

  async #close(room: GameRoom) {
    const carrier = this.#rooms.get(room)
    // The entry goes first, so that nobody is sent to this room while its carrier is still
    // closing.
    this.#rooms.delete(room)
    room.close()
    await (await carrier)?.close()
  }

  #newCode(): string {
    const code = Array.from(
      { length: CODE_LENGTH },
      () => CODE_CHARACTERS[randomInt(CODE_CHARACTERS.length)],
    ).join('')
    // A code is unique among all open rooms, whatever their deployment. With 31 characters in six
    // places a second draw is rare.
    return this.#rooms.keys().some((room) => room.code === code) ? this.#newCode() : code
  }
}

interface RoundKind {
  deployment: MultiplayerManifestConfig
  rules: Rules | undefined
  request: SeatRequest
}

function createRound(table: Table, { deployment, rules, request }: RoundKind): Round {
  // Registered rules win over the two adapter ids that are checked below.
  if (rules) return new JudgedRound(table, rules)
  if (deployment.adapterId === OWNER_ADAPTER_ID) return new OwnerRound(table, tickMsOf(deployment))
  // An undefined tick makes the round turn-based. A realtime deployment without a tick of its own
  // takes the one from the request that opened the room.
  const tickMs = deployment.mode === 'realtime' ? (deployment.tickMs ?? tickMsOf(request)) : undefined
  return new PageRound(table, { tickMs, isLockstep: deployment.adapterId === LOCKSTEP_ADAPTER_ID })
}

function keyOf({ gameId, deploymentId }: { gameId: string; deploymentId: string }) {
  return `${gameId}/${deploymentId}`
}
