/*
 * Runs the game sessions that an agent plays in, from opening to closing. A request passes through
 * `request`, which watches for a hanging game, to `#dispatch`, which finds the session and hands
 * the work to the modules for actions, inspection and capture. The session map is the shared
 * state: entries are made before loading starts, and `#close` is the one place that removes them,
 * whether asked for, after idling or after a failed opening. Visibility is one setting for all
 * sessions, and listeners hear of it together with the number of sessions.
 */
import { isLoopbackHostname } from '#shared/core/local-debug.ts'
import type { AgentPlaytestView } from '#shared/desktop/bridge.ts'
import { AGENT_RECORDING_MAX_SECONDS } from '#shared/game/game-recording.ts'
import {
  abortError,
  DEFAULT_VIEWPORT,
  WEB_GAME_USE_CAPABILITIES,
  type GameUseDriver,
  type GameUseRequest,
  type GameUseResult,
} from '#shared/game/playtest.ts'
import { PLAYTEST_QUERY, withoutQueryKeys } from '#shared/preview/preview-page.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import type { Partitions } from '../../platform/index.ts'
import type { MenuLabels } from '../../windows/menus.ts'
import type { GameRecorder } from '../game-recorder.ts'
import { actTogether, checkPlayers, checkSamples } from './act-together.ts'
import { act, validateViewport } from './actions.ts'
import { capture, inspect } from './inspection.ts'
import { PlaytestSession } from './session.ts'

const MAX_SESSIONS = 4
/**
 * Ten minutes, counted anew from each `#use` of the session.
 */
const IDLE_TIMEOUT_MS = 600_000
/** Below the 30 seconds after which the service gives up on a request. */
const HANG_CHECK_MS = 20_000
const HANGS =
  "The game doesn't answer: its script is probably in an endless loop. Mend it, close this session and open a new one."
const MAX_RECORDING_TITLE = 120

interface PlaytestOptions {
  partitions: Partitions
  onWatchStateChange?: (state: AgentPlaytestView) => void
  labels?: () => MenuLabels
  idleTimeoutMs?: number
  hangCheckMs?: number
  /** Without it recording is refused. */
  recorder?: Pick<GameRecorder, 'start' | 'stop'>
}

type Request<Operation> = GameUseRequest & { operation: Operation }

export class DesktopPlaytestDriver implements GameUseDriver {
  readonly available = true
  readonly capabilities = WEB_GAME_USE_CAPABILITIES
  #options: PlaytestOptions
  /** Also those that are still loading. */
  #sessions = new Map<string, { session: PlaytestSession; idle: NodeJS.Timeout }>()
  #visible = false

  constructor(options: PlaytestOptions) {
    this.#options = options
  }

  watchState(): AgentPlaytestView {
    return { visible: this.#visible, activeSessions: this.#sessions.size }
  }

  setVisible(visible: boolean): AgentPlaytestView {
    this.#visible = visible
    // Passes on that the view was asked for, unlike `#open`, which shows a new session by the
    // setting already in force.
    for (const { session } of this.#sessions.values()) this.#showOrHide(session, true)
    this.#publish()
    return this.watchState()
  }

  /**
   * Runs one operation under two ways to stop: the caller's signal, and a regular check whether
   * the sessions it involves still answer. A script in an endless loop would otherwise keep the
   * operation waiting.
   */
  async request(request: GameUseRequest, signal = new AbortController().signal): Promise<GameUseResult> {
    const hang = new AbortController()
    const check = async () => {
      if (await this.#hangs(request)) hang.abort(new Error(HANGS))
    }
    const timer = setInterval(() => void check(), this.#options.hangCheckMs ?? HANG_CHECK_MS)
    try {
      signal.throwIfAborted()
      return await this.#dispatch(request, AbortSignal.any([signal, hang.signal]))
    } catch (error) {
      // A cancel by the caller wins over everything else. Next comes the hang, since the error
      // caught may only be its consequence, and `hang.signal.reason` is undefined unless a hang
      // was found.
      throw signal.aborted ? abortError() : (hang.signal.reason ?? error)
    } finally {
      clearInterval(timer)
    }
  }

  close() {
    // `#close` deletes from the map during this loop, which a Map's iterator allows.
    for (const id of this.#sessions.keys()) this.#close(id)
  }

  async #dispatch(request: GameUseRequest, signal: AbortSignal): Promise<GameUseResult> {
    switch (request.operation) {
      case 'open':
        return { operation: 'open', snapshot: await this.#open(request, signal) }
      case 'reload':
      case 'network':
      case 'inspect':
      case 'act': {
        // These four share one course: find the session, do the work if there is any, and answer
        // with a new snapshot. Plain `inspect` does only the last part.
        const session = this.#use(request.sessionId)
        if (request.operation === 'reload') await session.reload(signal)
        if (request.operation === 'network') session.setOnline(request.online)
        if (request.operation === 'act') await act(session, request.actions, signal)
        return { operation: request.operation, snapshot: await inspect(session, signal) }
      }
      case 'actTogether': {
        const { players, samples = [] } = request
        // Checked before `#use`, so a malformed request extends no session's idle time. An unknown
        // session also fails here, before any player has started.
        checkPlayers(players)
        checkSamples(samples)
        const playing = players.map(({ sessionId, actions }) => ({ session: this.#use(sessionId), actions }))
        return { operation: 'actTogether', ...(await actTogether(playing, samples, signal)) }
      }
      case 'capture':
        return { operation: 'capture', capture: await capture(this.#use(request.sessionId), signal) }
      case 'captureFrame':
        throw new Error('The web game runtime captures the current frame; use capture')
      case 'recordStart':
        return await this.#recordStart(request, signal)
      case 'recordStop':
        return await this.#recordStop(request.sessionId, signal)
      case 'close':
        this.#close(request.sessionId)
        return { operation: 'close' }
      case 'closeAll':
        this.close()
        return { operation: 'closeAll' }
    }
  }

  async #open(
    { target, viewport = DEFAULT_VIEWPORT, networkControl = false }: Request<'open'>,
    signal: AbortSignal,
  ) {
    if (target.runtime !== 'web')
      throw new Error(`The desktop shell's game use does not support the ${target.runtime} runtime`)
    const url = validatedPlaytestUrl(target.url)
    validateViewport(viewport)
    // Sessions that are still loading count too. Nothing waits between this check and the entry in
    // the map, so openings at the same time can't exceed the limit together: with four held, the
    // fifth is refused.
    if (this.#sessions.size >= MAX_SESSIONS)
      throw new Error(`Close an existing game session before opening more than ${MAX_SESSIONS}`)

    const session = new PlaytestSession(() => this.#close(session.id))
    // With `unref`, a waiting timer doesn't keep the process alive.
    const idle = setTimeout(
      () => this.#close(session.id),
      this.#options.idleTimeoutMs ?? IDLE_TIMEOUT_MS,
    ).unref()
    this.#sessions.set(session.id, { session, idle })
    this.#publish()
    try {
      // The wait ends on a cancel even if the loading itself goes on; the `catch` then closes the
      // session, which frees its place.
      await untilAborted(session.open(this.#options.partitions, { url, viewport, networkControl }), signal)
      this.#showOrHide(session, false)
      return await inspect(session, signal)
    } catch (error) {
      this.#close(session.id) // nobody was told its id
      throw error
    }
  }

  async #recordStart(
    { sessionId, projectId, title = 'Agent playtest' }: Request<'recordStart'>,
    signal: AbortSignal,
  ): Promise<GameUseResult> {
    const session = this.#use(sessionId)
    const { recorder } = this.#options
    if (!recorder) throw new Error('Recording is not available in this environment')
    // A recording that has reached its time limit still counts until `recordStop` collects it.
    if (session.recording)
      throw new Error('This game session has already recorded; stop it first with recordStop')

    const options = {
      title: title.slice(0, MAX_RECORDING_TITLE),
      maxSeconds: AGENT_RECORDING_MAX_SECONDS,
      projectId,
    }
    // Two waits are kept apart here: `starting` settles once the recorder has started, while
    // `outcome` is the promise of the result. It comes inside an object because a promise that
    // resolves to a bare promise would wait for that one as well.
    const starting = recorder.start(recordingId(sessionId), session.page, options).then(({ outcome }) => {
      session.recording = outcome
      // Marks a rejection as handled, so that a recording that fails before anyone asks for it
      // doesn't raise an unhandled rejection. The stored promise still rejects for `recordStop`.
      outcome.catch(() => {}) // "recordStop" reports it
    })
    await untilAborted(starting, signal)
    return { operation: 'recordStart', sessionId, maxSeconds: options.maxSeconds }
  }

  async #recordStop(sessionId: string, signal: AbortSignal): Promise<GameUseResult> {
    const session = this.#use(sessionId)
    const outcome = session.recording
    if (!outcome) throw new Error('This game session is not recording; start with recordStart')
    // Cleared before the wait below, so that a second stop is refused instead of collecting the
    // same result twice.
    session.recording = undefined
    this.#options.recorder?.stop(recordingId(sessionId))
    return { operation: 'recordStop', sessionId, recording: await untilAborted(outcome, signal) }
  }

  async #hangs(request: GameUseRequest) {
    const sessions = [...this.#sessions.values()].map(({ session }) => session)
    // All are asked at the same time, and one that doesn't answer is enough. With no session
    // involved the list is empty and nothing hangs.
    const answers = await Promise.all(involved(request, sessions).map((session) => session.answers()))
    return answers.includes(false)
  }

  #use(id: string): PlaytestSession {
    const held = this.#sessions.get(id)
    if (!held) throw new Error(`Game session not found: ${id}`)
    held.idle.refresh()
    return held.session
  }

  /**
   * Does nothing for an id that is already gone, so the idle timer, a request and the session's
   * own callback may all call it. The entry goes first, so that a call made while the session
   * closes finds nothing left to do.
   */
  #close(id: string) {
    const held = this.#sessions.get(id)
    if (!held) return
    clearTimeout(held.idle)
    this.#sessions.delete(id)
    this.#publish()
    this.#options.recorder?.stop(recordingId(id))
    held.session.close()
  }

  #showOrHide(session: PlaytestSession, isAsked: boolean) {
    if (!this.#visible) return session.hide()
    const title = this.#options.labels?.().playtest ?? 'Agent Playtest - View only'
    // Closing one view turns the setting off and so hides the views of all sessions.
    session.show({ title, isAsked, onClose: () => this.setVisible(false) })
  }

  #publish() {
    this.#options.onWatchStateChange?.(this.watchState())
  }
}

/**
 * Picks the sessions whose silence should end this request. An opening doesn't know its id yet, so
 * it watches those that aren't ready. Others go by the ids they name, and `closeAll`, which names
 * none, watches nobody.
 */
function involved(request: GameUseRequest, sessions: PlaytestSession[]) {
  if (request.operation === 'reload') return [] // it has a limit of its own
  if (request.operation === 'open') return sessions.filter((session) => !session.isReady)
  const players = 'players' in request ? request.players : 'sessionId' in request ? [request] : []
  return sessions.filter(({ id }) => players.some(({ sessionId }) => sessionId === id))
}

/** A person's recordings go by their project's id, so the two never meet. */
function recordingId(sessionId: string) {
  return `agent:${sessionId}`
}

function validatedPlaytestUrl(address: string): URL {
  const url = new URL(address)
  // The address must be plain HTTP on a loopback host without a user name or password, so `https:`
  // is refused even on this machine.
  if (url.protocol !== 'http:' || !isLoopbackHostname(url.hostname) || url.username || url.password) {
    throw new Error('Game use only supports local HTTP preview URLs')
  }
  // The playtest key is removed before it is added, so it appears once even if the address already
  // had it. The `&` is put in only when other keys remain: `level=2` is kept in front, and an
  // empty query becomes just the key with the value 1.
  const query = withoutQueryKeys(url.search, PLAYTEST_QUERY)
  url.search = `${query}${query && '&'}${PLAYTEST_QUERY}=1`
  return url
}
