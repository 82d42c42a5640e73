// The only module that knows Colyseus. In a game's copy of the SDK it has the Colyseus client bundled in.
import { Client } from '@colyseus/sdk'
import { CHANNEL } from './protocol.ts'

export interface Socket {
  send(text: string): void
  /** Gives the seat up. Resolves once the service has confirmed it. */
  leave(): Promise<unknown>
  /** Closes the connection and keeps the seat. */
  drop(): void
}

export interface SocketEvents {
  onText(text: string): void
  onClose(code: number): void
}

export async function openSocket(
  serverUrl: string,
  reservation: unknown,
  events: SocketEvents,
): Promise<Socket> {
  const client = new Client(serverUrl)
  const room = await client.consumeSeatReservation(
    reservation as Parameters<Client['consumeSeatReservation']>[0],
  )
  // Seats belong to players, not to connections, so that they outlast a reload. The SDK reconnects by itself.
  room.reconnection.enabled = false
  room.onMessage(CHANNEL, (text: string) => events.onText(text))
  room.onLeave((code) => events.onClose(code))
  return {
    send: (text) => room.send(CHANNEL, text),
    leave: () => room.leave(),
    drop: () => room.connection.close(),
  }
}
