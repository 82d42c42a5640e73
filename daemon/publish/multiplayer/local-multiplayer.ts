import { randomBytes } from 'node:crypto'
import {
  checkTickMs,
  createRoomAdapter,
  tickMsOf,
  type RoomAdapter,
} from '../../../packages/game-sdk/src/define-game.ts'
import {
  HOST_ADAPTER_ID,
  isLoopbackUrl,
  LOCKSTEP_ADAPTER_ID,
  MULTIPLAYER_MAX_CLIENTS,
  OWNER_ADAPTER_ID,
  sameMultiplayerConfig,
  type MultiplayerManifestConfig,
} from '../../../packages/game-sdk/src/manifest.ts'
import {
  BUILT_IN_ADAPTER_IDS,
  createBuiltInAdapters,
  describePlayerRange,
} from '../../../packages/multiplayer-server/src/adapters.ts'
import type { MultiplayerServer } from '../../../packages/multiplayer-server/src/index.ts'
import { availablePort, LOOPBACK } from '../../core/http/loopback.ts'
import {
  LOCAL_MULTIPLAYER_MAX_CLIENTS,
  LOCAL_MULTIPLAYER_MIN_CLIENTS,
  type LocalGameServices,
} from '../../tools/agent-tools/game-service-tools.ts'

/** Fixed, so that the address in a game's files is still right after the application has restarted. */
export const LOCAL_MULTIPLAYER_PORT = 43139
const LOCAL_MULTIPLAYER_DEFAULT_CLIENTS = 4
const OWNER_DEFAULT_TICK_MS = 100
const LOCAL_ADAPTER_IDS = [...BUILT_IN_ADAPTER_IDS, HOST_ADAPTER_ID, LOCKSTEP_ADAPTER_ID, OWNER_ADAPTER_ID]
const BUILT_IN_ADAPTERS = createBuiltInAdapters()

export interface RoomOptions {
  maxClients?: number
  dropIn?: boolean
  /** `false` keeps realtime custom rules on a host. */
  lockstep?: boolean
  tickMs?: number
}

type Adapter = RoomAdapter & { hasPlayerView?: boolean }

/** The one game service on this computer: started at first use, and gone with all it holds when the application quits. */
export class LocalMultiplayerRuntime {
  #preferredPort: number
  #starting: Promise<MultiplayerServer> | undefined
  #closing = new AbortController()

  /** Port 0 means any free one. */
  constructor(preferredPort = LOCAL_MULTIPLAYER_PORT) {
    this.#preferredPort = preferredPort
  }

  /** Aborts when the runtime closes; for the child processes that run a game's rules. */
  get signal(): AbortSignal {
    return this.#closing.signal
  }

  /** Registers a game's rooms. `adapterId` names built-in rules, "custom" or "owner". */
  async configure(
    gameId: string,
    adapterId: string,
    options: RoomOptions = {},
    rulesFile?: string,
  ): Promise<MultiplayerManifestConfig> {
    const adapter = await this.#adapterFor(adapterId, options, rulesFile)
    const isDropIn = options.dropIn ?? adapterId === 'roam'
    if (isDropIn && adapter.mode !== 'realtime') {
      throw new Error(
        'Drop-in rooms need realtime rules: arena, roam or custom rules from defineRealtimeGame. Turn-based games use rooms with invitations.',
      )
    }
    const seats = seatsFor(adapterId, adapter, options.maxClients)
    const service = await this.#service()

    const { kind, ...execution } = executionOf(adapterId, adapter, options)
    const deployment: MultiplayerManifestConfig = {
      enabled: true,
      mode: adapter.mode,
      gameId,
      deploymentId: `local-${kind}-${seats}p${isDropIn ? '-dropin' : ''}-v1`,
      protocolVersion: 1,
      serverUrl: addressOf(service),
      authPolicy: 'anonymous',
      roomPolicy: isDropIn ? 'drop-in' : 'invite-or-public',
      maxClients: seats,
      reconnectSeconds: isDropIn ? 15 : 120,
      ...execution,
    }
    service.registerLocalDeployment(deployment)
    return deployment
  }

  /**
   * Registers a deployment of an earlier run again, for a copy of the game under the copy's own id. `undefined` when it
   * wasn't made here or on another computer in this way, or when the rules no longer fit it.
   */
  async restore(
    gameId: string,
    saved: MultiplayerManifestConfig,
    rulesFile?: string,
  ): Promise<MultiplayerManifestConfig | undefined> {
    const { adapterId, deploymentId, maxClients, roomPolicy, serverUrl } = saved
    if (
      !isLoopbackUrl(serverUrl) ||
      !deploymentId.startsWith('local-') ||
      !LOCAL_ADAPTER_IDS.includes(adapterId)
    )
      return undefined
    const lockstep = adapterId === LOCKSTEP_ADAPTER_ID
    const asked = lockstep || adapterId === HOST_ADAPTER_ID ? 'custom' : adapterId
    const tickMs = adapterId === OWNER_ADAPTER_ID ? saved.tickMs : undefined
    const options = { maxClients, dropIn: roomPolicy === 'drop-in', lockstep, tickMs }
    const restored = await this.configure(gameId, asked, options, rulesFile)
    const expected = { ...saved, gameId, serverUrl: restored.serverUrl }
    return sameMultiplayerConfig(restored, expected) ? restored : undefined
  }

  async gameServices(gameId: string): Promise<LocalGameServices> {
    const address = await this.ensureService()
    return { account: { issuer: address }, cloud: { serverUrl: `${address}/`, gameId } }
  }

  async ensureService(): Promise<string> {
    return addressOf(await this.#service())
  }

  async close(): Promise<void> {
    this.#closing.abort()
    this.#closing = new AbortController()
    const service = await this.#starting?.catch(() => undefined)
    this.#starting = undefined
    await service?.stop()
  }

  async #adapterFor(
    adapterId: string,
    options: RoomOptions,
    rulesFile: string | undefined,
  ): Promise<Adapter> {
    if (adapterId === 'custom') {
      if (!rulesFile) {
        throw new Error(
          'Write server/rules.ts first: defineGame for turn-based rules or defineRealtimeGame for realtime rules, exported as default.',
        )
      }
      const { signal } = this
      const { inspectGameRules } = await import('../../../packages/multiplayer-server/src/rules/index.ts')
      return inspectGameRules(rulesFile, { signal })
    }
    if (adapterId === OWNER_ADAPTER_ID) {
      const adapter = createRoomAdapter('realtime', { min: 1, max: MULTIPLAYER_MAX_CLIENTS })
      return { ...adapter, tickMs: checkTickMs(options.tickMs ?? OWNER_DEFAULT_TICK_MS) }
    }
    const builtIn = BUILT_IN_ADAPTERS.get(adapterId)
    if (!builtIn) throw new Error(`Unknown rules: ${adapterId}.`)
    return builtIn
  }

  #service() {
    this.#starting ??= startService(this.#preferredPort).catch((error: unknown) => {
      this.#starting = undefined
      throw error
    })
    return this.#starting
  }
}

async function startService(preferredPort: number) {
  const { createMultiplayerServer, MemoryGameDataStore } =
    await import('../../../packages/multiplayer-server/src/index.ts')
  const start = async (port: number) => {
    const service = createMultiplayerServer({
      adapters: BUILT_IN_ADAPTERS,
      auth: { guestSecret: randomBytes(32).toString('hex') },
      gameData: new MemoryGameDataStore(),
      host: LOOPBACK,
      port,
    })
    await service.start().catch(async (error: unknown) => {
      await service.stop()
      throw error
    })
    return service
  }
  // A second copy of the application may hold the port, or take it just after the probe.
  const port = preferredPort === 0 ? 0 : await availablePort(preferredPort).catch(() => 0)
  return start(port).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'EADDRINUSE') return start(0)
    throw error
  })
}

function seatsFor(adapterId: string, { players }: Adapter, asked: number | undefined) {
  const min = Math.max(LOCAL_MULTIPLAYER_MIN_CLIENTS, players.min)
  const max = Math.min(LOCAL_MULTIPLAYER_MAX_CLIENTS, players.max)
  if (min > max) {
    const local = describePlayerRange({
      min: LOCAL_MULTIPLAYER_MIN_CLIENTS,
      max: LOCAL_MULTIPLAYER_MAX_CLIENTS,
    })
    throw new Error(`These rules need ${describePlayerRange(players)} players; local rooms hold ${local}.`)
  }
  const seats = asked ?? Math.min(max, Math.max(min, LOCAL_MULTIPLAYER_DEFAULT_CLIENTS))
  if (!Number.isInteger(seats) || seats < min || seats > max)
    throw new Error(`Local ${adapterId} rooms hold ${describePlayerRange({ min, max })} players.`)
  return seats
}

/** Who runs the rules. `kind` names it in the deployment's id, since a registered deployment never changes. */
function executionOf(adapterId: string, adapter: Adapter, { lockstep = true }: RoomOptions) {
  const ticking = (id: string) => ({
    kind: `${id}-${tickMsOf(adapter)}ms`,
    adapterId: id,
    tickMs: tickMsOf(adapter),
  })
  if (adapterId === OWNER_ADAPTER_ID) return ticking(OWNER_ADAPTER_ID)
  if (adapterId !== 'custom') return { kind: adapterId, adapterId }
  // In lockstep every page holds the whole state, so rules with secrets need a host.
  if (lockstep && adapter.mode === 'realtime' && !adapter.hasPlayerView) return ticking(LOCKSTEP_ADAPTER_ID)
  return { kind: `${HOST_ADAPTER_ID}-${adapter.mode}`, adapterId: HOST_ADAPTER_ID }
}

function addressOf({ port }: MultiplayerServer) {
  return `http://${LOOPBACK}:${port}`
}
