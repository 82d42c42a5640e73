/*
 * Translates game requests into calls of a plugin's hook and keeps the sessions that come of them.
 * A request is checked against the spec the runtime was made with and then against the current
 * one; unless it opens a session, it also waits its turn in a queue keyed by session id. Callers
 * see only ids made here, which the session map links to the plugin's own. Each session holds the
 * extension host from its opening until `#end`, which every way of closing goes through.
 */
import { randomUUID } from 'node:crypto'
import { errorMessage } from '#shared/core/error-message.ts'
import { asRecord } from '#shared/core/record.ts'
import type { Viewport } from '#shared/game/playtest-actions.ts'
import {
  MAX_COORDINATE,
  MAX_VIEWPORT,
  MIN_VIEWPORT,
  supportsGameUseOperation,
  type GameUseCapabilities,
  type GameUseDriver,
  type GameUseOperation,
  type GameUseRequest,
  type GameUseResult,
  type GameUseSnapshot,
} from '#shared/game/playtest.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import type {
  GameUseSpec,
  ProjectGameHooks,
  ProjectGameUse,
} from '../../projects/project-types/game-hooks.ts'
import { captureThrough } from './capture.ts'

const MAX_SESSIONS = 4
const IDLE_MS = 10 * 60_000
const MAX_SESSION_ID = 200
const CLOSED = 'This game runtime has closed'
/**
 * For calls that must run to their end whatever becomes of the request, and for requests that come
 * without a signal.
 */
const NEVER = new AbortController().signal

interface Session {
  id: string
  /** The plugin's own id for it. */
  pluginSession: string
  /** The start of the extension host that knows it. */
  generation: number | undefined
  releaseHost: (() => void) | undefined
  viewport?: Viewport
  idle?: NodeJS.Timeout
}

type OpenRequest = Extract<GameUseRequest, { operation: 'open' }>
type SessionRequest = Extract<GameUseRequest, { sessionId: string }>

/** Plays one project's game through the "gameUse" hook of its type's plugin. */
export class PluginGameRuntime implements GameUseDriver {
  readonly available = true
  readonly capabilities: GameUseCapabilities
  readonly provider: string
  readonly version: string
  readonly spec: GameUseSpec
  #hooks: ProjectGameHooks
  #sessions = new Map<string, Session>()
  #queue = new KeyedQueue()
  /**
   * Opens under way, which count toward the limit before they are in the session map.
   */
  #opening = 0
  #isClosed = false

  constructor({ provider, version, spec }: ProjectGameUse, hooks: ProjectGameHooks) {
    this.provider = provider
    this.version = version
    this.spec = spec
    this.capabilities = pluginGameCapabilities(spec)
    this.#hooks = hooks
  }

  async request(request: GameUseRequest, signal = NEVER): Promise<GameUseResult> {
    signal.throwIfAborted()
    // Comes before the check for a closed runtime, so closing everything still works then.
    if (request.operation === 'closeAll') {
      await this.#closeAll()
      return { operation: 'closeAll' }
    }
    if (this.#isClosed) throw new Error(CLOSED)
    const { operation } = request
    if (operation === 'reload' || operation === 'network')
      throw new Error(`${this.provider} does not support ${operation}`)
    if (operation === 'actTogether' || !supportsGameUseOperation(this.capabilities, operation))
      throw new Error(`${this.provider} does not support ${operation} in game_use`)

    // Not queued, because there is no session id to queue under yet.
    if (operation === 'open') {
      await this.#currentSpec(operation)
      return { operation, snapshot: await this.#open(request, signal) }
    }
    // Queued before anything is awaited, so that a session's requests keep their order.
    return this.#queue.run(request.sessionId, async () => {
      // Closing skips the current spec, so a session can be closed even if the plugin no longer
      // offers a game. An unknown id is no error.
      if (operation === 'close') return this.#closeSession(request.sessionId).then(() => ({ operation }))
      return this.#use(request, await this.#currentSpec(operation), signal)
    })
  }

  /** Final. An open that is under way closes its own session. */
  close() {
    this.#isClosed = true
    void this.#closeAll()
  }

  /** The project may have moved to another version of the plugin since the agent's tools were made. */
  async #currentSpec(operation: GameUseOperation) {
    // The spec is returned as well as checked, so that limits such as `maxFrame` are those in
    // force now.
    const spec = await this.#hooks.current()
    if (spec && supportsGameUseOperation(pluginGameCapabilities(spec), operation)) return spec
    throw new Error(`${this.provider} no longer supports ${operation} in game_use; start a new conversation`)
  }

  async #open({ target, viewport }: OpenRequest, signal: AbortSignal) {
    if (target.runtime !== 'plugin' || target.provider !== this.provider)
      throw new Error(`This game runtime opens ${this.provider}`)
    if (viewport !== undefined && !readViewport(viewport, MIN_VIEWPORT, MAX_VIEWPORT))
      throw new Error(
        `Playtest viewport dimensions must be integers between ${MIN_VIEWPORT} and ${MAX_VIEWPORT}`,
      )
    // Nothing is awaited between this check and `#opening++` in `#start`, so opens arriving
    // together can't all pass it: with three sessions and one opening, the next is refused.
    if (this.#sessions.size + this.#opening >= MAX_SESSIONS)
      throw new Error(`At most ${MAX_SESSIONS} game sessions can be open in a project; close one first`)
    // `#start` is called before `untilAborted` can look at the signal, so an aborted request has
    // to stop here.
    signal.throwIfAborted()
    // An abort ends only the waiting. `#start` goes on and closes the session that nobody wants
    // any more.
    return untilAborted(this.#start(viewport, signal), signal)
  }

  async #start(viewport: Viewport | undefined, signal: AbortSignal) {
    this.#opening++
    try {
      // Not cancelled with the request: the answer names the session that must then be closed.
      const answer = await this.#call({ operation: 'open', ...(viewport && { viewport }) }, NEVER)
      if (!isSessionId(answer.session))
        throw new Error(`${this.provider} opened the game without naming its session`)
      const session: Session = {
        id: `plugin-${randomUUID()}`,
        pluginSession: answer.session,
        generation: await this.#hooks.generation(),
        releaseHost: await this.#hooks.hold(),
        viewport,
      }
      // The abort or close may have come during the awaits above, when the session was in no map
      // and `#closeAll` couldn't find it. From here to `set` nothing is awaited, so none slips
      // through.
      if (signal.aborted || this.#isClosed) {
        await this.#end(session)
        throw new Error(CLOSED)
      }
      this.#sessions.set(session.id, session)
      this.#restartIdleTimer(session)
      return this.#snapshot(session, answer)
    } finally {
      // Runs on failure too, or each failed open would use up a place for good.
      this.#opening--
    }
  }

  async #use(request: SessionRequest, spec: GameUseSpec, signal: AbortSignal): Promise<GameUseResult> {
    const session = await this.#liveSession(request.sessionId)
    const { operation } = request
    const call = (input: object) =>
      this.#call({ operation, session: session.pluginSession, ...input }, signal)
    if (operation === 'capture') return { operation, capture: await captureThrough(call, session.id) }
    if (operation === 'captureFrame') {
      // Without a `maxFrame` the range is 1 to 0, so each frame is refused.
      const { maxFrame = 0 } = spec
      if (!isWhole(request.frame, 1, maxFrame))
        throw new Error(`frame must be a whole number from 1 to ${maxFrame}`)
      return { operation, capture: await captureThrough(call, session.id, request.frame) }
    }
    const answer = await call(operation === 'act' ? { actions: request.actions } : {})
    // The other operations have returned or been refused by now, which leaves act and inspect.
    return { operation: operation === 'act' ? 'act' : 'inspect', snapshot: this.#snapshot(session, answer) }
  }

  async #liveSession(id: string) {
    const session = this.#sessions.get(id)
    if (!session) throw new Error(`Game session not found: ${id}`)
    // A restarted host no longer knows the plugin's session id, so the session is dropped here
    // instead of being sent on.
    if ((await this.#hooks.generation()) !== session.generation) {
      await this.#end(session)
      throw new Error(`Game session ${id} ended because ${this.provider}'s plugin restarted; open a new one`)
    }
    this.#restartIdleTimer(session)
    return session
  }

  #restartIdleTimer(session: Session) {
    clearTimeout(session.idle)
    // Closes through the queue, so a request that outlasts the idle time finishes first. `unref`
    // keeps a waiting timer from holding the process open.
    session.idle = setTimeout(() => void this.#closeInTurn(session.id), IDLE_MS).unref()
  }

  #snapshot(session: Session, { viewport, gameState }: Record<string, unknown>): GameUseSnapshot {
    // A missing or invalid viewport in the answer leaves the last known one in place.
    session.viewport = readViewport(viewport, 1, MAX_COORDINATE) ?? session.viewport
    return {
      sessionId: session.id,
      runtime: 'plugin',
      capabilities: this.capabilities,
      ...(session.viewport && { viewport: session.viewport }),
      ...(gameState !== undefined && { gameState }),
    }
  }

  async #closeAll() {
    // The keys are copied first, since closing removes entries from the map.
    await Promise.all([...this.#sessions.keys()].map((id) => this.#closeInTurn(id)))
  }

  /** The session is gone even when the plugin fails to close it. */
  #closeInTurn(id: string) {
    return this.#queue.run(id, () => this.#closeSession(id)).catch(() => {})
  }

  async #closeSession(id: string) {
    const session = this.#sessions.get(id)
    if (session) await this.#end(session)
  }

  async #end({ id, pluginSession, generation, releaseHost, idle }: Session) {
    // Removed before anything is awaited, so no later request finds a session that is being
    // closed, even if the plugin's close fails.
    this.#sessions.delete(id)
    clearTimeout(idle)
    try {
      // A host that restarted has forgotten the session.
      if (generation !== undefined && (await this.#hooks.generation()) === generation)
        await this.#call({ operation: 'close', session: pluginSession }, NEVER)
    } finally {
      // The host is let go even when the close call fails. It must come last, because that call
      // still needs the host.
      releaseHost?.()
    }
  }

  async #call(input: { operation: string } & Record<string, unknown>, signal: AbortSignal) {
    try {
      const answer = await this.#hooks.call(input, signal)
      // An answer that arrives after the abort is dropped. The catch block then throws the abort's
      // own reason, not one worded as a failure of the plugin.
      signal.throwIfAborted()
      return asRecord(answer)
    } catch (error) {
      signal.throwIfAborted()
      const message = `${this.provider} could not ${input.operation} the game: ${errorMessage(error)}`
      throw new Error(message, { cause: error })
    }
  }
}

/**
 * Opening and closing are added here, as a spec lists only what lies between. Inspect and
 * captureFrame give open, inspect, captureFrame and close, with screenshots but no input, because
 * act is missing.
 */
export function pluginGameCapabilities({ operations, input = [] }: GameUseSpec): GameUseCapabilities {
  const captures = operations.includes('capture') || operations.includes('captureFrame')
  return {
    runtime: 'plugin',
    projectTypes: [],
    input: operations.includes('act') ? input : [],
    observation: captures ? ['screenshot'] : [],
    deterministic: [],
    watch: false,
    operations: ['open', ...operations, 'close'],
  }
}

export function isSessionId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_SESSION_ID
}

/**
 * Both ends are included; numeric strings, fractions and NaN are refused.
 */
export function isWhole(value: unknown, min: number, max: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max
}

function readViewport(value: unknown, min: number, max: number): Viewport | undefined {
  const { width, height } = asRecord(value)
  return isWhole(width, min, max) && isWhole(height, min, max) ? { width, height } : undefined
}
