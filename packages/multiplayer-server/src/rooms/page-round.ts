import { isDeepStrictEqual } from 'node:util'
import { hashMatch, type Frame, type Match, type RoundStart } from '../../../game-sdk/src/engine.ts'
import { CHECKPOINT_FRAMES, type HostUpdate } from '../../../game-sdk/src/protocol.ts'
import { Frames } from './frames.ts'
import type { Round, RoundMessage, Table } from './round.ts'

/** A host that owes an update for this long hands over to the next player. */
const HOST_PATIENCE = 5000
/** With so many frames unconfirmed the round waits for a host. */
const MAX_BACKLOG = 400

/**
 * Custom rules, which run in the players' pages. The service orders the frames and keeps the host's last checkpoint
 * with the frames since, from which any page can take over or catch up. In host mode only the host gets the frames and
 * sends back what each player sees; in lockstep all get them, and the host sends a checkpoint now and then.
 */
export class PageRound implements Round {
  hostId: string | undefined
  #table: Table
  #isLockstep: boolean
  #frames: Frames
  #start: RoundStart | undefined
  #checkpoint: Match | undefined
  #views: HostUpdate['views']
  #backlog: Frame[] = []
  #patience: NodeJS.Timeout | undefined

  constructor(table: Table, { tickMs, isLockstep }: { tickMs: number | undefined; isLockstep: boolean }) {
    this.#table = table
    this.#isLockstep = isLockstep
    this.#frames = new Frames(table, {
      tickMs,
      isPaused: () => this.hostId === undefined || this.#backlog.length >= MAX_BACKLOG,
      onFrame: (frame) => this.#pass(frame),
    })
  }

  start(start: RoundStart) {
    this.close()
    this.#start = start
    this.#checkpoint = this.#views = undefined
    this.#frames.start()
    for (const playerId of this.#table.connected()) this.#catchUp(playerId)
  }

  seat(playerId: string, change: 'join' | 'leave') {
    this.#frames.add({ type: change, playerId })
  }

  connect(playerId: string) {
    if (this.hostId === undefined) {
      this.hostId = playerId
      this.#table.announce()
    }
    if (!this.#isLockstep) this.#showView(playerId)
    this.#catchUp(playerId)
  }

  disconnect(playerId: string) {
    this.#frames.setInput(playerId, undefined)
    if (playerId === this.hostId) this.#handOver()
  }

  receive(playerId: string, message: RoundMessage) {
    if (message.type === 'resync') this.#catchUp(playerId)
    else if (message.type !== 'update') this.#frames.receive(playerId, message)
    // An update of a former host or round is late, not wrong.
    else if (playerId === this.hostId && message.round === this.#table.playing()) this.#take(message)
  }

  close() {
    this.#frames.stop()
    this.#frames.refuse(this.#backlog.splice(0).flatMap(({ events }) => events))
    this.#stopWaiting()
  }

  #pass(frame: Frame) {
    this.#backlog.push(frame)
    if (this.#isLockstep) this.#table.broadcast({ type: 'frame', frame })
    else if (this.hostId) this.#table.send(this.hostId, { type: 'frame', frame })
    if (!this.#isLockstep || frame.n % CHECKPOINT_FRAMES === 0) this.#awaitHost()
  }

  #take({ match, views, outcomes }: HostUpdate) {
    if (match.frame < (this.#checkpoint?.frame ?? 0) || match.frame > this.#frames.count) return
    const isNews = match.frame !== this.#checkpoint?.frame
    const shown = this.#table.connected().map((playerId) => ({ playerId, view: this.#viewOf(playerId) }))
    this.#checkpoint = match
    this.#views = views
    this.#backlog = this.#backlog.filter(({ n }) => n > match.frame)
    if (isNews || this.#backlog.length === 0) this.#stopWaiting()
    if (this.#backlog.length >= (this.#isLockstep ? CHECKPOINT_FRAMES : 1)) this.#awaitHost()

    if (this.#isLockstep) this.#table.broadcast({ type: 'hash', frame: match.frame, hash: hashMatch(match) })
    // A page may draw its buttons anew with every view, and a press that has begun on an old one is lost.
    else
      for (const { playerId, view } of shown)
        if (!isDeepStrictEqual(this.#viewOf(playerId), view)) this.#showView(playerId)
    this.#frames.wakeAt(match.timerAt)
    if (match.result) {
      this.close()
      this.#table.finish(match.result)
    }
    for (const { playerId, id, error } of outcomes) this.#table.send(playerId, { type: 'reply', id, error })
  }

  #catchUp(playerId: string) {
    if (!this.#start) return
    const isHost = playerId === this.hostId && this.#table.playing() !== undefined
    if (!isHost && !this.#isLockstep) return
    const [start, match, frames] = [this.#start, this.#checkpoint, this.#backlog]
    this.#table.send(playerId, { type: 'sync', isHost, start, match, frames })
    if (isHost) this.#awaitHost()
  }

  #showView(playerId: string) {
    const view = this.#viewOf(playerId)
    if (view !== undefined) this.#table.send(playerId, { type: 'view', view })
  }

  /** Only the round's players have one: who has just come has no part in the state yet. */
  #viewOf(playerId: string): unknown {
    if (!this.#checkpoint?.players.includes(playerId)) return undefined
    return this.#views ? this.#views[playerId] : this.#checkpoint.state
  }

  #awaitHost() {
    if (this.hostId === undefined) return
    this.#patience ??= setTimeout(() => this.#handOver(), HOST_PATIENCE)
  }

  #stopWaiting() {
    clearTimeout(this.#patience)
    this.#patience = undefined
  }

  #handOver() {
    this.#stopWaiting()
    const connected = this.#table.connected()
    this.hostId = connected[(connected.indexOf(this.hostId!) + 1) % connected.length]
    this.#table.announce()
    if (this.hostId) this.#catchUp(this.hostId)
  }
}
