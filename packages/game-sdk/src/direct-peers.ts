import { isRecord } from './manifest.ts'
import { LIMITS, type TimedState } from './protocol.ts'

interface PeerLinks {
  signal(to: string, data: Signal): void
  onState(from: string, state: TimedState): void
}

interface Signal {
  /** Asks the other page for a new offer. */
  hello?: boolean
  description?: RTCSessionDescriptionInit
  candidate?: RTCIceCandidateInit
}

interface Peer {
  connection: RTCPeerConnection
  channel: RTCDataChannel
}

/**
 * Data channels to the other pages of an owner room, arranged through the room. No STUN or TURN server is asked, so
 * they open only where pages reach each other directly. They are a shortcut: every state also goes through the room.
 */
export class DirectPeers {
  #playerId: string
  #links: PeerLinks
  #peers = new Map<string, Peer>()

  constructor(playerId: string, links: PeerLinks) {
    this.#playerId = playerId
    this.#links = links
  }

  get open(): string[] {
    return [...this.#peers].filter(([, { channel }]) => channel.readyState === 'open').map(([id]) => id)
  }

  /** Called by a page that has just connected. Of two pages the one with the lower id offers, so offers never cross. */
  greet(playerIds: string[]): void {
    for (const id of playerIds) {
      if (id < this.#playerId) this.#links.signal(id, { hello: true })
      else if (id > this.#playerId) this.receive(id, { hello: true })
    }
  }

  receive(from: string, signal: unknown): void {
    // Whatever goes wrong, the room still carries the states.
    if (isRecord(signal)) this.#negotiate(from, signal).catch(() => {})
  }

  send(state: TimedState): void {
    const text = JSON.stringify(state)
    for (const { channel } of this.#peers.values()) {
      if (channel.readyState === 'open' && channel.bufferedAmount < LIMITS.signal) channel.send(text)
    }
  }

  keepOnly(playerIds: string[]): void {
    for (const [id, { connection }] of this.#peers) {
      if (playerIds.includes(id)) continue
      connection.close()
      this.#peers.delete(id)
    }
  }

  async #negotiate(from: string, { hello, description, candidate }: Signal) {
    const isNew = hello || description?.type === 'offer'
    const connection = isNew ? this.#connect(from) : this.#peers.get(from)?.connection
    if (description) await connection?.setRemoteDescription(description)
    if (candidate) await connection?.addIceCandidate(candidate)
    if (!isNew || !connection) return
    await connection.setLocalDescription()
    this.#links.signal(from, { description: connection.localDescription!.toJSON() })
  }

  #connect(id: string) {
    this.#peers.get(id)?.connection.close()
    const connection = new RTCPeerConnection({ iceServers: [] })
    // A late state is worthless, so nothing is resent or waited for.
    const channel = connection.createDataChannel('states', {
      negotiated: true,
      id: 0,
      ordered: false,
      maxRetransmits: 0,
    })
    connection.onicecandidate = ({ candidate }) => {
      if (candidate) this.#links.signal(id, { candidate: candidate.toJSON() })
    }
    channel.onmessage = ({ data }) => {
      const state = parseState(data)
      if (state) this.#links.onState(id, state)
    }
    this.#peers.set(id, { connection, channel })
    return connection
  }
}

function parseState(data: unknown): TimedState | undefined {
  if (typeof data !== 'string' || data.length > LIMITS.message) return undefined
  try {
    const { at, state } = JSON.parse(data) as TimedState
    return Number.isFinite(at) ? { at, state } : undefined
  } catch {
    return undefined
  }
}
