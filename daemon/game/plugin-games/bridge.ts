/*
 * Answers game requests from plugins with the project's own runtime. Each combination of folder,
 * plugin and generation gets an owner, whose driver holds its sessions and whose queue orders the
 * work per session. A request is first checked against the game, then either opens a session or
 * becomes a driver request that waits its turn. An owner lasts until it is released, the bridge
 * closes or a later request finds another runtime, and its sessions are closed then.
 */
import { asList, asRecord } from '#shared/core/record.ts'
import type { Viewport } from '#shared/game/playtest-actions.ts'
import {
  ACT_TOGETHER_MAX_PLAYERS,
  ACT_TOGETHER_MIN_PLAYERS,
  DEFAULT_VIEWPORT,
  GAME_USE_OPERATIONS,
  MAX_CAPTURE_FRAME,
  supportsGameUseOperation,
  type GameUseDriver,
  type GameUseRequest,
  type GameUseResult,
} from '#shared/game/playtest.ts'
import type { OperationRequest } from '#shared/plugins/host/extension-host-protocol.ts'
import { projectTypePlugin } from '#shared/projects/project-file.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { GameBridge } from '../../plugins/host/host-answerers.ts'
import { OwnedPlaytestDriver } from '../owned-playtest.ts'
import { checkedActions } from '../playtest-tools/actions.ts'
import { previewUrl, type ResolveOpenTarget } from '../playtest-tools/index.ts'
import { isSessionId, isWhole } from './runtime.ts'

const MAX_PATH = 1000

export interface Game {
  projectId: string
  runtime: GameUseDriver
  /** The project type whose plugin runs the game; absent for a web game. */
  provider?: string
  target: ResolveOpenTarget
}

type Caller = Parameters<GameBridge['handle']>[0]

/** One plugin in one start of a project's extension host. */
interface Owner {
  caller: Caller
  driver: OwnedPlaytestDriver
  /** By game session. */
  queue: KeyedQueue
}

/** Lets a plugin's native code play the project's game, in sessions of its own. */
export class PluginGameBridge implements GameBridge {
  #gameAt: (folder: string) => Promise<Game | undefined>
  #owners = new Map<string, Owner>()
  #arrivals = new KeyedQueue()

  constructor(gameAt: (folder: string) => Promise<Game | undefined>) {
    this.#gameAt = gameAt
  }

  async handle(caller: Caller, request: OperationRequest, signal: AbortSignal): Promise<unknown> {
    // JSON keeps the parts apart, so different folder and plugin names can't run together into one
    // key. A new generation gets an owner of its own.
    const key = JSON.stringify([caller.folder, caller.plugin, caller.generation])
    // One at a time, so that a request doesn't overtake an earlier one while the game is looked up.
    const { game, owner } = await this.#arrivals.run(key, async () => {
      const game = playable(await this.#gameAt(caller.folder), caller, request)
      const kept = this.#owners.get(key)
      // The kept driver still sends to the old runtime, so its owner goes and its sessions are
      // closed before a new owner is made.
      if (kept && !kept.driver.wraps(game.runtime)) await this.#forget((owner) => owner === kept)
      signal.throwIfAborted() // a released plugin gets no new owner
      if (!this.#owners.has(key))
        this.#owners.set(key, {
          caller,
          driver: new OwnedPlaytestDriver(game.runtime),
          queue: new KeyedQueue(),
        })
      return { game, owner: this.#owners.get(key)! }
    })
    // An open has no session id to queue under yet, so it doesn't wait for work in the owner's
    // other sessions.
    if (request.operation === 'open') return open(owner, game, request, signal)

    const asked = request.operation === 'actTogether' ? together(owner, request) : alone(owner, game, request)
    const sessions = asked.operation === 'actTogether' ? asked.players : [asked]
    const result = await inTurn(owner.queue, sessions, () => {
      // The signal may have fired while the request waited for its turn.
      signal.throwIfAborted()
      return owner.driver.request(asked, signal)
    })
    // An answer to some other operation isn't passed on; the plugin gets undefined.
    return result.operation === asked.operation ? answerOf(result) : undefined
  }

  /**
   * Without a plugin name, all owners of that folder and generation go. The call returns without
   * waiting for their sessions to close.
   */
  release({ folder, generation, plugin }: Parameters<GameBridge['release']>[0]) {
    void this.#forget(
      ({ caller }) =>
        caller.folder === folder && caller.generation === generation && (!plugin || caller.plugin === plugin),
    )
  }

  close(): Promise<void> {
    return this.#forget(() => true)
  }

  async #forget(includes: (owner: Owner) => boolean) {
    const owners = [...this.#owners].filter(([, owner]) => includes(owner))
    // Removed before the wait, so that a request arriving during cleanup doesn't get an owner
    // whose sessions are closing.
    for (const [key] of owners) this.#owners.delete(key)
    await Promise.all(owners.map(([, { driver }]) => driver.cleanup()))
  }
}

function playable(game: Game | undefined, { plugin }: Caller, request: OperationRequest): Game {
  if (!game?.runtime.available) throw new Error('This project has no game to play here')
  // The plugin that runs the game would get its own requests back through its hook.
  if (game.provider && projectTypePlugin(game.provider) === plugin)
    throw new Error(`${plugin} runs this project's game itself`)

  const webOnly = webOnlyAbility(request)
  const known = GAME_USE_OPERATIONS.find((operation) => operation === request.operation)
  // Web-only abilities depend on the absence of a provider. Anything else must be a listed
  // operation that the runtime's capabilities cover.
  const isPossible = webOnly
    ? !game.provider
    : known && supportsGameUseOperation(game.runtime.capabilities, known)
  if (!isPossible) throw new Error(`This project's game can't ${webOnly ?? request.operation}`)
  return game
}

/**
 * The returned words complete the error text: a `reload` on a plugin's game gives "This project's
 * game can't reload". A `networkControl` of false doesn't count, as only true asks for control.
 */
function webOnlyAbility({ operation, networkControl, path }: OperationRequest) {
  const opens = operation === 'open'
  if (operation === 'network' || (opens && networkControl === true)) return 'control the network'
  if (opens && path !== undefined) return 'open a path'
  return operation === 'reload' ? operation : undefined
}

async function open({ driver }: Owner, game: Game, request: OperationRequest, signal: AbortSignal) {
  const { path = '', networkControl } = request
  if (typeof path !== 'string' || path.length > MAX_PATH)
    throw new Error(`path is a string of at most ${MAX_PATH} characters`)
  const found = await game.target(signal)
  const isWeb = found.runtime === 'web'
  const result = await driver.request(
    {
      operation: 'open',
      target: isWeb ? { ...found, url: previewUrl(found.url, path) } : found,
      // Each runtime checks the viewport itself.
      viewport: (request.viewport as Viewport | null) ?? (isWeb ? DEFAULT_VIEWPORT : undefined),
      ...(networkControl === true && { networkControl }),
    },
    signal,
  )
  if (result.operation !== 'open') throw new Error('Unexpected game response')
  const { snapshot } = result
  // After an abort during the open, the caller won't receive the new session's id, so the session
  // is closed here. That request goes without the aborted signal, and its failure is ignored so
  // that the abort is what gets reported.
  if (signal.aborted)
    await driver.request({ operation: 'close', sessionId: snapshot.sessionId }).catch(() => {})
  signal.throwIfAborted()
  return snapshot
}

function together(
  { driver }: Owner,
  request: OperationRequest,
): Extract<GameUseRequest, { players: unknown }> {
  const players = asList(request.players).map(asRecord)
  // Duplicates and invalid ids shrink this list, so the length test catches both: the same id
  // twice gives 1 against 2. Equal lengths also mean equal order, on which `sessions[index]` below
  // relies.
  const sessions = [...new Set(players.map(({ session }) => session))].filter(isSessionId)
  const [min, max] = [ACT_TOGETHER_MIN_PLAYERS, ACT_TOGETHER_MAX_PLAYERS]
  if (sessions.length !== players.length || !isWhole(players.length, min, max))
    throw new Error(`actTogether takes ${min} to ${max} different sessions`)
  return {
    operation: 'actTogether',
    players: players.map(({ actions }, index) => ({
      sessionId: sessions[index]!,
      actions: checkedActions(driver, actions),
    })),
  }
}

type SessionRequest = Extract<GameUseRequest, { sessionId: string }>

function alone({ driver, caller }: Owner, { projectId }: Game, request: OperationRequest): SessionRequest {
  const { session: sessionId, online, actions, frame } = request
  if (!isSessionId(sessionId)) throw new Error('session is required')
  const operation = request.operation as SessionRequest['operation'] // `playable` refused all others
  switch (operation) {
    case 'network':
      if (typeof online !== 'boolean') throw new Error('online must be true or false')
      return { operation, sessionId, online }
    case 'act':
      return { operation, sessionId, actions: checkedActions(driver, actions) }
    case 'captureFrame':
      if (!isWhole(frame, 1, MAX_CAPTURE_FRAME)) throw new Error('frame must be a whole number from 1')
      return { operation, sessionId, frame }
    case 'recordStart':
      return { operation, sessionId, projectId, title: `${caller.plugin} playtest` }
    default:
      return { operation, sessionId }
  }
}

/** Runs after the earlier requests of all these sessions, and holds them all until it has settled. */
function inTurn<T>(queue: KeyedQueue, sessions: { sessionId: string }[], work: () => Promise<T>): Promise<T> {
  const ids = sessions.map(({ sessionId }) => sessionId)
  // Looks for earlier work before adding this request's own holds; the other way round it would
  // wait for itself.
  const result = queue.idle((id) => ids.includes(id)).then(work)
  // No await separates this from the line above, so the next request finds the holds in place:
  // after an actTogether on two sessions, an act on either waits until it settles. The holds
  // swallow a failure because the caller already gets it through `result`.
  for (const id of ids) void queue.run(id, () => result.catch(() => {}))
  return result
}

/**
 * Picks by the fields present and not by the operation; a result with none of them gives
 * undefined.
 */
function answerOf(result: GameUseResult) {
  if ('snapshot' in result) return result.snapshot
  if ('snapshots' in result) return result.snapshots
  if ('capture' in result) return result.capture
  if ('recording' in result) return result.recording
  return 'maxSeconds' in result ? { maxSeconds: result.maxSeconds } : undefined
}
