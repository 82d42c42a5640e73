import { BrowserStore } from './browser-store.ts'
import type { RoundResult, Rules } from './define-game.ts'
import { DirectPeers } from './direct-peers.ts'
import { copyJson, toRoundResult } from './engine.ts'
import { BrivaltoError, jsonText } from './errors.ts'
import { LatestSender } from './latest-sender.ts'
import { Listeners, type Unsubscribe } from './listeners.ts'
import {
  HOST_ADAPTER_ID,
  LOCKSTEP_ADAPTER_ID,
  MIN_TICK_MS,
  OWNER_ADAPTER_ID,
  type GameManifest,
  type MultiplayerManifestConfig,
} from './manifest.ts'
import { addPlaytestSnapshot } from './playtest.ts'
import {
  LIMITS,
  type Player,
  type Request,
  type Room,
  type SeatRequest,
  type ServerMessage,
  type TimedState,
} from './protocol.ts'
import { RoomConnection } from './room-connection.ts'
import { RulesRunner } from './rules-runner.ts'
import { checkName, type Session } from './session.ts'

export type ConnectionStatus = 'idle' | 'connecting' | 'connected' | 'reconnecting'

export interface MultiplayerOptions<View> {
  /** The default export of `server/rules.ts`, for custom rules. */
  rules?: Rules<unknown, View>
  /** Owner rooms only: also sends players' states directly between pages, where they can reach each other. */
  peerToPeer?: boolean
}

export interface JoinOptions {
  /** A guest's display name. A signed-in player goes by their account's. */
  name?: string
}

export interface RoomMessage<Data = unknown> {
  type: string
  data: Data
  /** The sender's player id. */
  from: string
}

interface InitializedGame {
  manifest: GameManifest
  session: Session
}

/** The query key of an invitation link. */
const INVITE_KEY = 'room'
/** The query key by which the preview tells a page where it is shown. */
const VIEW_KEY = '__brivalto_view'

/** `View` is the state that this player sees; in an owner room it is one player's state. */
export function createMultiplayerClient<View = unknown>(
  game: InitializedGame,
  options: MultiplayerOptions<View> = {},
): MultiplayerClient<View> {
  return new MultiplayerClient(game, options)
}

/** One player, in at most one room at a time. Its callbacks stay registered from room to room. */
export class MultiplayerClient<View = unknown> {
  /** The manifest's `multiplayer` entry. */
  readonly config: MultiplayerManifestConfig
  #session: Session
  #rules: Rules | undefined
  #wantsPeers: boolean
  #status: ConnectionStatus = 'idle'
  /** By game: whether the seat is this tab's, also after a reload. */
  #hasSeat = new BrowserStore('brivalto:seat:', 'sessionStorage')
  /** Grows whenever a room is left, so that a join which was given up changes nothing later. */
  #stay = 0
  #entering: Promise<Room> | undefined
  #connection: RoomConnection | undefined
  #runner: RulesRunner | undefined
  #peers: DirectPeers | undefined
  #playerId: string | undefined
  #room: Room | undefined
  #state: View | undefined
  #input: unknown
  #playerStates = new Map<string, TimedState>()
  #shared: Record<string, unknown> = {}
  #inputSender = new LatestSender(MIN_TICK_MS, (input) => this.#connection?.notify({ type: 'input', input }))
  #directSender = new LatestSender<TimedState>(MIN_TICK_MS, (state) => this.#peers?.send(state))
  #stateSender: LatestSender<TimedState>
  #on = {
    connection: new Listeners<[ConnectionStatus]>(),
    room: new Listeners<[Room]>(),
    state: new Listeners<[View]>(),
    message: new Listeners<[RoomMessage]>(),
    playerState: new Listeners<[string, View]>(),
    shared: new Listeners<[Readonly<Record<string, unknown>>]>(),
    error: new Listeners<[BrivaltoError]>(),
  }

  constructor(
    { manifest, session }: InitializedGame,
    { rules, peerToPeer = false }: MultiplayerOptions<View>,
  ) {
    this.config = checkConfig(manifest.multiplayer, rules)
    this.#session = session
    this.#rules = rules
    this.#wantsPeers = peerToPeer && this.config.adapterId === OWNER_ADAPTER_ID
    // Twice a tick, so that the service always has a fresh state to pass on.
    this.#stateSender = new LatestSender((this.config.tickMs ?? 0) / 2, (state) =>
      this.#connection?.notify({ type: 'state', ...state }),
    )
    addPlaytestSnapshot(() => this.#snapshot())
  }

  get connection(): ConnectionStatus {
    return this.#status
  }

  /** This player's id. `undefined` before the first room. */
  get playerId(): string | undefined {
    return this.#playerId
  }

  get room(): Room | undefined {
    return this.#room
  }

  /** This player's entry in `room.players`. */
  get me(): Player | undefined {
    return this.#room?.players.find(({ id }) => id === this.#playerId)
  }

  /** Whether this player may start and restart. */
  get isOwner(): boolean {
    return this.#room !== undefined && this.#room.ownerId === this.#playerId
  }

  /** The rules' state as this player may see it. `undefined` until a round has begun, and in owner rooms. */
  get state(): View | undefined {
    return this.#state
  }

  /** The code of the invitation link that opened this page. */
  get invitedCode(): string | undefined {
    return pageQuery(INVITE_KEY)?.toUpperCase() || undefined
  }

  /** A link to this page that carries the room's code. */
  get inviteUrl(): string | undefined {
    if (!this.#room) return undefined
    return `${location.origin}${location.pathname}?${INVITE_KEY}=${this.#room.code}`
  }

  onConnection(callback: (status: ConnectionStatus) => void): Unsubscribe {
    callback(this.#status)
    return this.#on.connection.add(callback)
  }

  /** Calls back when players, status or result change, and at once when already in a room. */
  onRoom(callback: (room: Room) => void): Unsubscribe {
    if (this.#room) callback(this.#room)
    return this.#on.room.add(callback)
  }

  /** Calls back with every new state, and at once when there is one. */
  onState(callback: (state: View) => void): Unsubscribe {
    if (this.#state !== undefined) callback(this.#state)
    return this.#on.state.add(callback)
  }

  /** Calls back with what players `emit` under this type. The data comes from another player: check it. */
  onMessage<Data = unknown>(type: string, callback: (message: RoomMessage<Data>) => void): Unsubscribe {
    return this.#on.message.add((message) => message.type === type && callback(message as RoomMessage<Data>))
  }

  /** Failures that belong to no call. Without a callback they go to the console. */
  onError(callback: (error: BrivaltoError) => void): Unsubscribe {
    return this.#on.error.add(callback)
  }

  /** The Play button: the room of the invitation link while it has a seat, and otherwise `quickMatch`. */
  async play(options: JoinOptions = {}): Promise<Room> {
    const code = this.invitedCode
    const invited = code && (await this.joinRoom(code, options).catch(ignoring(CLOSED_ROOM_CODES)))
    return invited || this.quickMatch(options)
  }

  /** Takes the seat that this player still holds, else one in the fullest public room, else opens a public room. */
  quickMatch({ name }: JoinOptions = {}): Promise<Room> {
    return this.#enter({ action: 'match', name })
  }

  /** Opens a room that others join by its code, or by `quickMatch` too when it is public. */
  createRoom({ name, isPublic = false }: JoinOptions & { isPublic?: boolean } = {}): Promise<Room> {
    return this.#enter({ action: 'create', name, isPublic })
  }

  joinRoom(code: string, { name }: JoinOptions = {}): Promise<Room> {
    return this.#enter({ action: 'join', code: code.trim().toUpperCase(), name })
  }

  /**
   * After a reload: returns to the seat that is still held for this player, or gives `undefined`, also when another tab
   * has taken it. An invitation to another room comes first.
   */
  async reconnect(): Promise<Room | undefined> {
    // The editor's game panel and a browser tab reload together whenever the game changes. The one that doesn't play must
    // leave the seat to the other.
    const mayHaveSeat = this.#hasSeat.get<boolean>(this.config.gameId) ?? pageQuery(VIEW_KEY) !== 'editor'
    if (!mayHaveSeat) return undefined
    if (this.#room) return this.#room
    const request = { action: 'resume', code: this.invitedCode } as const
    const room = await this.#enter(request).catch(ignoring(['seat_expired']))
    if (!room) this.#hasSeat.set(this.config.gameId, false)
    return room
  }

  /** Gives the seat up at once. Closing the page holds it for `config.reconnectSeconds` instead. */
  async leave(): Promise<void> {
    const connection = this.#connection
    if (connection) this.#hasSeat.set(this.config.gameId, false)
    this.#reset()
    await connection?.leave()
  }

  /** The owner starts a round, when none is being played. */
  async start(): Promise<void> {
    await this.#request({ type: 'start' })
  }

  /** The owner starts a new round, also in the middle of one. */
  async restart(): Promise<void> {
    await this.#request({ type: 'restart' })
  }

  /** Sends a command to the rules. Resolves once `state` shows it; fails with "rejected" when they refuse it. */
  async send(command: string, payload?: unknown): Promise<void> {
    await this.#request({
      type: 'command',
      round: this.#round,
      name: checkName(command, 'A command'),
      payload,
    })
  }

  /** Realtime rules: what this player holds down. It lasts until the next call; calling every frame is fine. */
  setInput(input: unknown): void {
    if (jsonText(input) === JSON.stringify(this.#input)) return
    this.#input = checkedCopy(input)
    this.#inputSender.set(this.#input)
  }

  /** A one-off message to everyone in the room, this player included, or only `to` one. It is not kept. */
  emit(type: string, data?: unknown, { to }: { to?: string } = {}): void {
    this.#connection?.notify({ type: 'emit', name: checkName(type, 'A message type'), data, to })
  }

  /** Owner rooms: the latest state of each other player, by id. */
  get playerStates(): Record<string, View> {
    const others = [...this.#playerStates].filter(([id]) => id !== this.#playerId)
    return Object.fromEntries(others.map(([id, { state }]) => [id, state as View]))
  }

  /** Owner rooms: the round's shared values. */
  get shared(): Readonly<Record<string, unknown>> {
    return this.#shared
  }

  /** Owner rooms: the players whose states arrive over a direct connection. */
  get directPeers(): string[] {
    return this.#peers?.open ?? []
  }

  /** Owner rooms: calls back with each new state of another player. */
  onPlayerState(callback: (playerId: string, state: View) => void): Unsubscribe {
    for (const [id, state] of Object.entries(this.playerStates)) callback(id, state)
    return this.#on.playerState.add(callback)
  }

  /** Owner rooms: calls back now, and whenever a shared value changes or a new round clears them. */
  onShared(callback: (shared: Readonly<Record<string, unknown>>) => void): Unsubscribe {
    callback(this.#shared)
    return this.#on.shared.add(callback)
  }

  /** Owner rooms: this player's whole state. Calling every frame is fine; the latest one goes out. */
  setPlayerState(state: View): void {
    if (!this.#room || !this.#playerId) return
    const last = this.#playerStates.get(this.#playerId)
    if (jsonText(state) === JSON.stringify(last?.state)) return
    const timed = { at: Math.max(Date.now(), (last?.at ?? 0) + 1), state: checkedCopy(state) }
    this.#playerStates.set(this.#playerId, timed)
    this.#stateSender.set(timed)
    if (this.#peers) this.#directSender.set(timed)
  }

  /**
   * Owner rooms: sets a shared value; `null` removes it. With `expect` it does so only while the value is still that
   * one (`null` for none). Returns whether it did, so of two players who race exactly one gets `true`.
   */
  async setShared(key: string, value: unknown, options: { expect?: unknown } = {}): Promise<boolean> {
    checkName(key, 'A shared key')
    const expect = 'expect' in options ? { value: options.expect } : undefined
    return (await this.#request({ type: 'share', round: this.#round, key, value, expect })) === true
  }

  /** Owner rooms: ends the round. Returns `false` when another player ended it first. */
  async finishRound(result?: Partial<RoundResult>): Promise<boolean> {
    return (
      (await this.#request({ type: 'finish', round: this.#round, result: toRoundResult(result) })) === true
    )
  }

  get #round() {
    return this.#room?.round ?? 0
  }

  async #request(request: Request) {
    if (!this.#connection) throw new BrivaltoError('not_connected', 'Join a room first.')
    return this.#connection.request(request)
  }

  async #enter(request: SeatRequest): Promise<Room> {
    // A click may come while `reconnect` is still under way, or twice.
    while (this.#status === 'connecting') {
      await this.#entering?.catch(() => {})
      if (this.#room && (request.action === 'match' || request.action === 'resume')) return this.#room
    }
    return (this.#entering = this.#takeSeat(request))
  }

  async #takeSeat(request: SeatRequest): Promise<Room> {
    const leaving = this.leave()
    const stay = this.#stay
    this.#setStatus('connecting')
    const rules = this.#rules
    const tickMs = rules?.mode === 'realtime' ? rules.tickMs : undefined
    try {
      await leaving
      await this.#session.asPlayer(this.config, async ({ user, token }) => {
        if (stay !== this.#stay) return
        this.#playerId = user.id
        await this.#connect(token).open({ ...request, minPlayers: rules?.players.min, tickMs })
      })
    } catch (error) {
      if (stay === this.#stay) {
        this.#reset()
        throw error
      }
    }
    if (stay !== this.#stay || !this.#room)
      throw new BrivaltoError('not_connected', 'The room was left while it was being joined.')
    this.#hasSeat.set(this.config.gameId, true)
    return this.#room
  }

  #connect(token: string) {
    const connection: RoomConnection = new RoomConnection(this.config, token, {
      onMessage: (message) => {
        try {
          this.#receive(message)
        } catch (error) {
          this.#report(error)
        }
      },
      onDrop: () => this.#setStatus('reconnecting'),
      onEnd: (error) => {
        this.#hasSeat.set(this.config.gameId, false)
        this.#reset()
        this.#report(error)
      },
    })
    const execution = this.config.adapterId === LOCKSTEP_ADAPTER_ID ? 'lockstep' : 'host'
    this.#runner =
      this.#rules &&
      new RulesRunner(this.#rules, execution, {
        round: () => this.#round,
        notify: (notice) => connection.notify(notice),
        show: (state) => this.#show(state),
        settle: (outcome) => outcome.playerId === this.#playerId && connection.settle(outcome),
        report: (error) => this.#report(error),
      })
    if (this.#wantsPeers && typeof RTCPeerConnection === 'function') {
      this.#peers = new DirectPeers(this.#playerId!, {
        signal: (to, data) => connection.notify({ type: 'signal', to, data }),
        onState: (from, state) => this.#takePlayerState(from, state),
      })
    }
    return (this.#connection = connection)
  }

  #receive(message: ServerMessage) {
    switch (message.type) {
      case 'room':
        return this.#takeRoom(message.room)
      case 'view':
        return this.#show(message.view)
      case 'sync':
        return this.#runner?.sync(message)
      case 'frame':
        return this.#runner?.advance(message.frame)
      case 'hash':
        return this.#runner?.compare(message.frame, message.hash)
      case 'message':
        return this.#on.message.call({ type: message.name, data: message.data, from: message.from })
      case 'states':
        return Object.entries(message.states).forEach(([id, state]) => this.#takePlayerState(id, state))
      case 'shared': {
        const values = Object.entries({ ...(!message.isComplete && this.#shared), ...message.values })
        this.#shared = Object.fromEntries(values.filter(([, value]) => value !== null))
        return this.#on.shared.call(this.#shared)
      }
      case 'signal':
        return this.#peers?.receive(message.from, message.data)
      case 'error':
        return this.#report(new BrivaltoError(message.error.code, message.error.message))
      case 'reply':
        return undefined
    }
  }

  #takeRoom(room: Room) {
    const isNewConnection = this.#status !== 'connected'
    const isNewRound = room.round !== this.#round
    this.#room = room
    if (isNewRound) this.#state = undefined
    const ids = room.players.map(({ id }) => id)
    for (const id of this.#playerStates.keys()) if (!ids.includes(id)) this.#playerStates.delete(id)
    this.#peers?.keepOnly(ids)

    // The service forgets an input with its connection and with its round.
    if ((isNewConnection || isNewRound) && this.#input !== undefined) this.#inputSender.set(this.#input)
    if (isNewConnection) {
      const own = this.#playerStates.get(this.#playerId!)
      if (own) this.#stateSender.set(own)
      this.#peers?.greet(ids)
      this.#setStatus('connected')
    }
    this.#on.room.call(room)
  }

  #takePlayerState(id: string, timed: TimedState) {
    const isOther = id !== this.#playerId && this.#room?.players.some((player) => player.id === id)
    if (!isOther || timed.at <= (this.#playerStates.get(id)?.at ?? -Infinity)) return
    this.#playerStates.set(id, timed)
    this.#on.playerState.call(id, timed.state as View)
  }

  /** A round whose `setup` failed has no state. */
  #show(state: unknown) {
    if (state === null || state === undefined) return
    this.#state = state as View
    this.#on.state.call(this.#state)
  }

  #setStatus(status: ConnectionStatus) {
    if (status === this.#status) return
    this.#status = status
    this.#on.connection.call(status)
  }

  #reset() {
    this.#stay++
    for (const sender of [this.#inputSender, this.#stateSender, this.#directSender]) sender.cancel()
    this.#peers?.keepOnly([])
    this.#connection = this.#runner = this.#peers = this.#room = this.#state = undefined
    this.#playerStates.clear()
    this.#shared = {}
    this.#setStatus('idle')
  }

  #report(error: unknown) {
    if (error instanceof BrivaltoError && this.#on.error.size > 0) this.#on.error.call(error)
    else console.error(error)
  }

  #snapshot() {
    const { connection, playerId, room, state, playerStates, shared, directPeers } = this
    const isOwnerRoom = this.config.adapterId === OWNER_ADAPTER_ID
    return {
      connection,
      playerId,
      room,
      ...(isOwnerRoom ? { playerStates, shared, directPeers } : { state }),
    }
  }
}

const CLOSED_ROOM_CODES = ['room_not_found', 'room_full', 'room_started']

function pageQuery(key: string) {
  return typeof location === 'undefined' ? null : new URLSearchParams(location.search).get(key)
}

function ignoring(codes: string[]) {
  return (error: unknown) => {
    if (error instanceof BrivaltoError && codes.includes(error.code)) return undefined
    throw error
  }
}

/** Inputs and states go out later, from a timer, so their size is checked while the caller can still hear of it. */
function checkedCopy(value: unknown) {
  const limit = LIMITS.message - 96
  if (JSON.stringify(value ?? null).length <= limit) return copyJson(value)
  throw new BrivaltoError(
    'too_large',
    `An input or a player's state holds at most ${limit} characters of JSON.`,
  )
}

function checkConfig(config: MultiplayerManifestConfig | undefined, rules: Rules | undefined) {
  if (!config) throw new BrivaltoError('not_configured', 'manifest.json has no rooms. Run multiplayer_setup.')
  const isLockstep = config.adapterId === LOCKSTEP_ADAPTER_ID
  const needsRules = isLockstep || config.adapterId === HOST_ADAPTER_ID
  if (needsRules && !rules)
    throw new BrivaltoError('not_configured', 'Pass the rules: createMultiplayerClient(game, { rules }).')
  const fitsLockstep = rules?.mode === 'realtime' && rules.tickMs === config.tickMs && !rules.playerView
  if (rules && (!needsRules || rules.mode !== config.mode || (isLockstep && !fitsLockstep))) {
    const message = 'The rules do not fit manifest.json. Run multiplayer_setup with adapterId "custom" again.'
    throw new BrivaltoError('not_configured', message)
  }
  return config
}
