/*
 * Answers what plugins ask of the service: browser, sessions, games and models. `serve` finds the
 * service that may do the work, records the request with an abort controller, runs it and sends
 * one reply of the same family and id. `withdraw` and `release` abort that work from outside, and
 * the record in `#open` tells `serve` afterwards whether the request was still wanted. Failures of
 * a service become error replies, so they don't reach the caller of `serve`.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import { textStart } from '#shared/core/text-start.ts'
import {
  HOST_MAX_OPEN_REQUESTS,
  HOST_MESSAGE_MAX_CHARS,
  HOST_RESULT_MAX_BYTES,
  type BrowserRequest,
  type HostRequest,
  type ModelsRequest,
  type OperationRequest,
  type RequestFamily,
  type ServiceReply,
} from '#shared/plugins/host/extension-host-protocol.ts'

/** The host that asks, and the plugin in it. */
export interface HostCaller {
  scope: string
  project?: string
  generation: number
  plugin: string
}

export interface HostService<Request> {
  /** The answer must be JSON. */
  handle(caller: HostCaller, request: Request, signal: AbortSignal): Promise<unknown>
}

export interface GameService extends HostService<OperationRequest> {
  /** Closes the game sessions that a host, or one plugin in it, opened. */
  release(owner: { scope: string; generation: number; plugin?: string }): unknown
}

export type BrowserService = (
  folder: string,
  plugin: string,
  request: BrowserRequest,
  signal: AbortSignal,
) => Promise<unknown>

/** Read at every request, so a service may be registered after a host started. */
export interface HostServices {
  game?: GameService
  browser?: BrowserService
  sessions?: HostService<OperationRequest>
  models?: HostService<ModelsRequest>
}

interface Host extends Omit<HostCaller, 'plugin'> {
  isActive(plugin: string): boolean
  reply(reply: ServiceReply): void
}

type Work = (signal: AbortSignal) => Promise<unknown>

/**
 * The one scope whose plugins get session access in `#work`.
 */
export const APP_SCOPE = 'app'

/**
 * Without `tooMany` a family has no cap on open requests, and without `tooLarge` its answers
 * aren't measured.
 */
const RULES: Record<RequestFamily, { withdrawn: string; tooMany?: string; tooLarge?: string }> = {
  browser: { withdrawn: 'Browser request cancelled', tooMany: 'Too many browser requests' },
  sessions: {
    withdrawn: 'Session request cancelled',
    tooMany: 'Too many session requests',
    tooLarge: 'Session response is too large',
  },
  game: { withdrawn: 'The plugin gave up on its game request' },
  models: {
    withdrawn: 'Model request cancelled',
    tooMany: 'Too many model requests',
    tooLarge: "The model's answer is too large",
  },
}

/** The requests of one host's plugins that the service is answering. */
export class ServedRequests {
  #host: Host
  #services: HostServices
  /**
   * One map per family, so equal ids in two families don't collide and each cap counts its own
   * family.
   */
  #open: Record<RequestFamily, Map<number, { plugin: string; controller: AbortController }>> = {
    browser: new Map(),
    sessions: new Map(),
    game: new Map(),
    models: new Map(),
  }

  constructor(host: Host, services: HostServices) {
    this.#host = host
    this.#services = services
  }

  async serve(request: HostRequest): Promise<void> {
    const { type: family, id, plugin } = request
    const open = this.#open[family]
    const { tooMany } = RULES[family]
    const reply = (outcome: Pick<ServiceReply, 'value' | 'error'>) =>
      this.#host.reply({ type: `${family}-reply`, id, ...outcome })

    const work = this.#host.isActive(plugin) && this.#work(request)
    // Covers three cases alike: the plugin isn't active, the service isn't registered, or this
    // host may not use it.
    if (!work) return reply({ error: textStart(refusal(request), HOST_MESSAGE_MAX_CHARS) })
    // The first request with this id is still running and will be answered. A game request may
    // reuse an id; it then takes over the entry.
    if (family !== 'game' && open.has(id)) return
    if (tooMany && open.size >= HOST_MAX_OPEN_REQUESTS) return reply({ error: tooMany })

    const served = { plugin, controller: new AbortController() }
    open.set(id, served)
    const outcome = await outcomeOf(family, work, served.controller.signal)
    // Compares the record, not the id, since `release` may have removed it or a later game request
    // replaced it. The newer entry must not be deleted here.
    const isStillOpen = open.get(id) === served
    if (isStillOpen) open.delete(id)
    if (isStillOpen || family !== 'browser') reply(outcome)
  }

  /** Except for the browser, the answer is still sent: the host closes a game session that it no longer wants. */
  withdraw(family: RequestFamily, id: number) {
    const served = this.#open[family].get(id)
    // A missing entry tells `serve` to send no reply. Other families keep theirs until the work
    // ends, so withdrawn requests still count towards the cap.
    if (family === 'browser') this.#open.browser.delete(id)
    served?.controller.abort(new Error(RULES[family].withdrawn))
  }

  abortGameRequests(reason: Error) {
    // Leaves the entries in place; `release` removes them.
    for (const { controller } of this.#open.game.values()) controller.abort(reason)
  }

  /** Aborts the requests of a plugin, or of all, and closes their game sessions. */
  async release(plugin?: string): Promise<void> {
    for (const open of Object.values(this.#open)) {
      // A map allows its current entry to be deleted during iteration.
      for (const [id, served] of open) {
        if (plugin !== undefined && served.plugin !== plugin) continue
        open.delete(id)
        served.controller.abort(new Error(`${served.plugin} stopped`))
      }
    }
    const { scope, generation } = this.#host
    try {
      // The `plugin` key is left out when the whole host ends, which widens the release to all its
      // plugins.
      await this.#services.game?.release({ scope, generation, ...(plugin !== undefined && { plugin }) })
    } catch {
      // The plugin has stopped either way.
    }
  }

  /**
   * Undefined means refused. The browser needs a project, and sessions need the application's
   * scope. The services are read here, at each request.
   */
  #work({ type, plugin, request }: HostRequest): Work | undefined {
    const { scope, project, generation } = this.#host
    const { browser, game, sessions, models } = this.#services
    const caller = { scope, project, generation, plugin }
    switch (type) {
      case 'browser':
        if (project === undefined) return undefined
        return browser && ((signal) => browser(project, plugin, request, signal))
      case 'sessions':
        if (scope !== APP_SCOPE) return undefined
        return sessions && ((signal) => sessions.handle(caller, request, signal))
      case 'game':
        return game && ((signal) => game.handle(caller, request, signal))
      case 'models':
        return models && ((signal) => models.handle(caller, request, signal))
    }
  }
}

function refusal({ type, plugin, request }: HostRequest) {
  switch (type) {
    case 'browser':
      return request.operation === 'panel'
        ? "Panels can't be opened here"
        : 'Browser access is unavailable here'
    case 'sessions':
      return 'Session access is unavailable here'
    case 'game':
      return `${plugin} can't play the game here`
    case 'models':
      return 'AI models are unavailable here'
  }
}

async function outcomeOf(family: RequestFamily, work: Work, signal: AbortSignal) {
  const { tooLarge } = RULES[family]
  try {
    // JSON drops a key whose value is undefined, so an empty answer is sent as null.
    const value = (await work(signal)) ?? null
    // A browser reply tells just that the work is done, without a value.
    if (family === 'browser') return {}
    // Measures the JSON in bytes: "é" is one character but counts as 4, two for itself and two for
    // its quotes. A value that can't be serialized throws here and becomes an error reply.
    if (tooLarge && Buffer.byteLength(JSON.stringify(value)) > HOST_RESULT_MAX_BYTES)
      return { error: tooLarge }
    return { value }
  } catch (error) {
    return { error: textStart(errorMessage(error), HOST_MESSAGE_MAX_CHARS) }
  }
}
