import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Rules } from '../../game-sdk/src/define-game.ts'
import {
  HOST_ADAPTER_ID,
  LOCKSTEP_ADAPTER_ID,
  OWNER_ADAPTER_ID,
  isMultiplayerManifestConfig,
  type MultiplayerManifestConfig,
} from '../../game-sdk/src/manifest.ts'
import type { MemoryGameDataStore } from './game-data.ts'
import { createApp, isLocalRequest } from './http/app.ts'
import { Identities } from './identities.ts'
import { attachRooms } from './rooms/colyseus.ts'
import { RoomDirectory } from './rooms/directory.ts'

export { MemoryGameDataStore } from './game-data.ts'

/** A request carries the cookies of every game on this computer, since cookies ignore ports. */
const MAX_HEADER_BYTES = 1024 * 1024

export interface MultiplayerServerOptions {
  /** The rules that the service runs itself, by adapter id. */
  adapters: Map<string, Rules>
  /** Signs the tokens of guests and test accounts. */
  auth: { guestSecret: string }
  gameData: MemoryGameDataStore
  host: string
  /** 0 for any free port. */
  port: number
}

/**
 * A game service for this computer: rooms, test sign-in by name, saves and leaderboards. It keeps everything in memory,
 * logs nothing, and answers only requests to a loopback host from loopback pages.
 */
export function createMultiplayerServer(options: MultiplayerServerOptions): MultiplayerServer {
  return new MultiplayerServer(options)
}

export class MultiplayerServer {
  #options: MultiplayerServerOptions
  #rooms: RoomDirectory
  #server: Server
  #closeSockets: (() => void) | undefined

  constructor(options: MultiplayerServerOptions) {
    const { adapters, gameData, auth } = options
    this.#options = options
    this.#rooms = new RoomDirectory(adapters, gameData)
    this.#server = createServer(
      { maxHeaderSize: MAX_HEADER_BYTES },
      createApp({ rooms: this.#rooms, gameData, identities: new Identities(auth.guestSecret) }),
    )
  }

  /** The bound port, once started. */
  get port(): number {
    return (this.#server.address() as AddressInfo).port
  }

  async start(): Promise<void> {
    this.#closeSockets = await attachRooms(this.#server, isLocalRequest)
    await once(this.#server.listen(this.#options.port, this.#options.host), 'listening')
  }

  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve))
    this.#server.closeAllConnections()
    this.#closeSockets?.()
    await Promise.all([this.#rooms.close(), closed])
  }

  /** Players can open rooms of the deployment at once. Registering it again leaves open rooms as they are. */
  registerLocalDeployment(deployment: MultiplayerManifestConfig): void {
    if (!isMultiplayerManifestConfig(deployment, { allowLocalhost: true }))
      throw new Error('Invalid multiplayer deployment.')
    const { adapterId } = deployment
    const runsInPages = [HOST_ADAPTER_ID, LOCKSTEP_ADAPTER_ID, OWNER_ADAPTER_ID].includes(adapterId)
    if (!runsInPages && !this.#options.adapters.has(adapterId))
      throw new Error(`Unknown rules: ${adapterId}.`)
    this.#rooms.register(deployment)
  }
}
