/*
 * Runs plugins in one child process and turns each tool, command or hook call into a promise. A
 * call first makes sure that its exact package is active, then goes out through `PendingRequests`.
 * `#receive` sorts what comes back: answers settle those requests, while requests that plugins
 * make themselves go to `ServedRequests` or the native engine sessions. Loads and unloads pass
 * through a queue keyed by plugin id. `#ending` decides whether the host still counts as alive,
 * and an exit of the process, whatever its cause, is cleaned up in `#onGone`.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import { shortened } from '#shared/core/text-start.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import {
  EXTENSION_HOST_PROTOCOL_VERSION,
  HOST_MESSAGE_MAX_CHARS,
  type EngineRequest,
  type HostLogLevel,
  type HostMessage,
  type HostPlugin,
  type HostStats,
  type Invocation,
  type RequestFamily,
  type ServiceReply,
  type ServiceRequest,
} from '#shared/plugins/host/extension-host-protocol.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { untilAborted } from '../../../core/until-aborted.ts'
import type { NativeEngineSessions } from '../native-engine-sessions.ts'
import { HostChild, type HostProgram } from './host-child.ts'
import {
  callCancelled,
  PendingRequests,
  type ProgressListener,
  type RequestOptions,
} from './pending-requests.ts'
import { ServedRequests, type HostServices } from './served-requests.ts'

/**
 * In milliseconds. A stats request names no plugin, so if it also outlasts the cancel grace, the
 * kill has no culprit and `#blamed` falls back to the plugins that were running.
 */
const STATS_TIMEOUT = 5000

export interface HostOptions extends HostProgram {
  /** A host with nothing to do stops after this. */
  idleMs: number
  callTimeoutMs: number
  /** For the host's start, and for each activation and deactivation. */
  activationTimeoutMs: number
  onLog: (
    plugin: string,
    entry: { level: HostLogLevel; source: 'host' | 'native' | 'call'; text: string },
  ) => void
}

/**
 * `targetOf` looks for `command`, then `projectType`, then `hook`, and takes what is left as a
 * tool.
 */
export type CallTarget = { tool: string } | { command: string } | { projectType: string } | { hook: string }

export type HostCall = CallTarget &
  Pick<Invocation, 'input' | 'turn' | 'configuration' | 'build'> & {
    plugin: HostPlugin
    timeoutMs?: number
    signal?: AbortSignal
    onProgress?: ProgressListener
    /** Runs after the activation, which may take long. Throws when the plugin may no longer run. */
    check?: () => Promise<void>
  }

interface Setup {
  scope: string
  project: string | undefined
  generation: number
  options: HostOptions
  services: HostServices
  editors: NativeEngineSessions
  /**
   * Runs after the host has cleared its own maps, so a callback that calls `plugins()` finds it
   * empty; the ids to blame come as an argument for that reason.
   */
  onGone(reason: string, blamed: string[]): void
}

/**
 * What counts as the same plugin code: an equal version from another folder is a different package
 * and is loaded anew.
 */
type Package = Pick<HostPlugin, 'version' | 'root'>

interface LoadedPlugin extends Package {
  sessions: boolean
  tools: string[]
  commands: string[]
  activationMs: number
}

/** One host process and the plugins in it. */
export class ExtensionHost {
  readonly scope: string
  readonly project: string | undefined
  readonly generation: number
  #setup: Setup
  #child: HostChild
  #requests: PendingRequests
  #served: ServedRequests
  /**
   * Settled once, by the ready message, a failed start or the exit, whichever comes first.
   */
  #ready = Promise.withResolvers<void>()
  /**
   * Resolved from `#onGone` after the child's `terminate` is done, so whoever waits for a stop
   * also waits for that.
   */
  #gone = Promise.withResolvers<void>()
  #startedAt = performance.now()
  #startMs: number | undefined
  #startTimer: NodeJS.Timeout
  #idleTimer: NodeJS.Timeout | undefined
  #idleMs: number
  #holds = 0
  /** Calls whose plugin is being activated or checked. */
  #preparing = new Set<HostCall>()
  /** Why it is no longer alive. "killing" is for a request that never ended. */
  #ending: { as: 'stopping' | 'exited' } | { as: 'killing'; culprit: string | undefined } | undefined
  /** The package that each plugin's calls should use, activated or not yet. */
  #activations = new Map<string, Package & { done: Promise<void> }>()
  /**
   * Counted as active by `#isActive`, because a plugin may ask for services during its activation,
   * before the answer puts it into `#loaded`.
   */
  #activating = new Set<string>()
  #loaded = new Map<string, LoadedPlugin>()
  /** The process keeps a module for good, even one whose import failed. */
  #imported = new Set<string>()
  #changes = new KeyedQueue()

  constructor(setup: Setup) {
    const { scope, project, generation, options } = setup
    this.scope = scope
    this.project = project
    this.generation = generation
    this.#setup = setup
    this.#idleMs = options.idleMs
    this.#child = new HostChild(options, project, {
      message: (message) => this.#receive(message),
      gone: (reason) => this.#onGone(reason),
    })
    this.#requests = new PendingRequests({
      cancelGraceMs: options.cancelGraceMs,
      send: (message) => this.#child.send(message),
      hung: (plugin) => this.#kill(plugin),
      activity: () => this.#resetIdleTimer(),
    })
    this.#served = new ServedRequests(
      {
        scope,
        project,
        generation,
        isActive: (plugin) => this.#isActive(plugin),
        reply: (reply) => this.#reply(reply),
      },
      setup.services,
    )
    this.#ready.promise.catch(() => {}) // whoever waits for the start gets its failure
    this.#startTimer = setTimeout(
      () => this.#failStart('Extension host did not start'),
      options.activationTimeoutMs,
    )
  }

  /**
   * Turns false when an end begins, though the process may still run, so that no new request
   * enters a host that is about to go.
   */
  get alive(): boolean {
    return !this.#ending && !this.#child.hasExited
  }

  get log(): string[] {
    return [...this.#child.log]
  }

  status() {
    const plugins = Object.fromEntries(this.#loaded)
    return {
      scope: this.scope,
      pid: this.#child.pid,
      startMs: this.#startMs,
      pending: this.#requests.size,
      plugins,
    }
  }

  /**
   * Undefined if the host has already ended. If it ends during the wait for its start, this
   * rejects instead.
   */
  async stats(): Promise<HostStats | undefined> {
    if (!this.alive) return undefined
    await this.#ready.promise
    return (await this.#ask({ type: 'stats' }, { timeoutMs: STATS_TIMEOUT })).stats
  }

  imported(plugin: string): boolean {
    return this.#imported.has(plugin)
  }

  /** A plugin that is being turned off is listed until it is unloaded. */
  plugins(): Map<string, Package & { loaded: boolean }> {
    // Later entries win in the map, so the wanted package hides the loaded one. With 1.0.0 loaded
    // and 2.0.0 waiting, the plugin is listed as 2.0.0 with `loaded: false`.
    const latest = [...this.#loaded, ...this.#activations]
    return new Map(
      latest.map(([id, { version, root }]) => [
        id,
        { version, root, loaded: isSamePackage(this.#loaded.get(id), { version, root }) },
      ]),
    )
  }

  /** A plugin activates once per package. A failed activation is tried again by the next call. */
  activate(plugin: HostPlugin): Promise<void> {
    const { id, version, root } = plugin
    const current = this.#activations.get(id)
    if (current && isSamePackage(current, plugin)) return current.done

    // Compares promises, not versions: a plugin turned off and on again with the same package has
    // a new activation, and the older queued load must then do nothing.
    const isWanted = (): boolean => this.#activations.get(id)?.done === done
    const done = this.#changes
      .run(id, () => this.#load(plugin, isWanted))
      .catch((error: unknown) => {
        // A newer activation may hold the entry by now, and it must stay.
        if (isWanted()) this.#activations.delete(id)
        throw error
      })
    // Replaces another package's entry at once, so that a load still queued for it finds itself
    // unwanted.
    this.#activations.set(id, { version, root, done })
    return done
  }

  /**
   * Activates, checks that the package is still the right one, runs the caller's check, then sends
   * the request. Until a request exists, membership in `#preparing` is what makes `#isIdle` false
   * for this call.
   */
  async invoke(call: HostCall): Promise<unknown> {
    const { plugin, input, turn, configuration, build, signal, onProgress } = call
    const { id } = plugin
    this.#preparing.add(call)
    try {
      await unlessCancelled(this.activate(plugin), signal)
      const activation = this.#activations.get(id)
      // `#activations` tells which package is wanted and `#loaded` which one the process has. A
      // call for 1.0.0 must fail if 2.0.0 has taken over either of them during the wait.
      if (!isSamePackage(activation, plugin) || !isSamePackage(this.#loaded.get(id), plugin))
        throw unavailable(`${id} ${plugin.version} was turned off or replaced while the call waited`)
      await call.check?.()
      // Compares the entry itself, so turning the same package off and on again counts as a
      // replacement too. A host that has ended has no entries left; the `alive` test leaves that
      // case to `#ask`, which fails with `crashed`.
      if (this.alive && this.#activations.get(id) !== activation)
        throw unavailable(`${id} was replaced while the call waited`)
    } finally {
      this.#preparing.delete(call)
      // After a success, the request below starts before any timer can fire and clears this one
      // again. After a failure, the timer stands.
      this.#resetIdleTimer()
    }

    const answer = await this.#ask(
      { type: 'invoke', plugin: id, ...targetOf(call), input, turn, configuration, build },
      { plugin: id, timeoutMs: call.timeoutMs ?? this.#setup.options.callTimeoutMs, signal, onProgress },
    )
    return answer.value
  }

  /** Cancels the plugin's calls and unloads it. */
  deactivate(plugin: string): Promise<void> {
    const cancelCalls = () =>
      this.#requests.giveUpCalls(plugin, new ExtensionHostError('cancelled', `${plugin} was turned off`))
    // Goes first: queued loads become unwanted, and the plugin's log lines and engine starts are
    // refused while its unload waits in the queue.
    this.#activations.delete(plugin)
    cancelCalls()
    return this.#changes.run(plugin, () => {
      cancelCalls() // those that started while this waited
      return this.#unload(plugin)
    })
  }

  /**
   * Ends the plugin's calls, and the process as soon as no other plugin is at work in it: only that frees all that the
   * plugin's code took, such as a port.
   */
  async discard(plugin: string): Promise<void> {
    // Stays at zero, so if other plugins are still at work now, the host stops as soon as their
    // work ends.
    this.#idleMs = 0
    const failure = new ExtensionHostError('cancelled', `${plugin} was updated or removed`)
    this.#requests.giveUpCalls(plugin, failure)
    if (this.#isIdle(plugin)) await this.stop()
  }

  /** Keeps the host from stopping while idle, until the result is called. */
  hold(): () => void {
    // Makes a second call of the result harmless; it would otherwise take away another holder's
    // count.
    let isHeld = true
    this.#holds++
    this.#resetIdleTimer()
    return () => {
      if (!isHeld) return
      isHeld = false
      this.#holds--
      this.#resetIdleTimer()
    }
  }

  /** No plugin is blamed for this end. */
  async stop(): Promise<void> {
    const wasAlive = this.alive
    // An end that is already under way keeps its reason, so a kill still blames its culprit.
    if (wasAlive) this.#ending = { as: 'stopping' }
    // The host is no longer alive here, so this just clears the timer.
    this.#resetIdleTimer()
    await Promise.all([this.#setup.editors.stop(this), wasAlive ? this.#shutDown() : this.#gone.promise])
  }

  /**
   * Asks the process to exit and gives it the cancel grace; without a channel, or when the grace
   * runs out, it is terminated.
   */
  async #shutDown() {
    if (this.#child.connected) {
      this.#child.send({ type: 'shutdown', id: this.#requests.nextId() })
      if (await this.#child.exitsWithin(this.#setup.options.cancelGraceMs)) return this.#gone.promise
    }
    await this.#child.terminate()
    // `#gone` resolves through `#onGone`, so waiting for it without an exit could leave the stop
    // pending.
    if (this.#child.hasExited) await this.#gone.promise
  }

  #stopInBackground() {
    this.stop().catch((error: unknown) => this.#child.note(errorMessage(error)))
  }

  async #load(plugin: HostPlugin, isWanted: () => boolean) {
    const { id, version, root, sessions } = plugin
    // Asked again below, since the unload and the start may take long and the plugin may be turned
    // off or replaced meanwhile.
    if (!isWanted()) return
    await this.#unload(id)
    await this.#ready.promise
    if (!isWanted()) return

    // Set before the request, because a failed activation may have imported the module as well.
    this.#imported.add(id)
    this.#activating.add(id)
    try {
      const timeoutMs = this.#setup.options.activationTimeoutMs
      const { tools, commands, ms } = await this.#ask({ type: 'activate', plugin }, { plugin: id, timeoutMs })
      this.#loaded.set(id, { sessions, version, root, tools, commands, activationMs: ms })
    } finally {
      this.#activating.delete(id)
      // A failed activation may already have opened requests, game sessions or engines, and no
      // later unload would close them.
      if (!this.#loaded.has(id))
        await Promise.all([this.#served.release(id), this.#setup.editors.stop(this, id)])
    }
  }

  /** Waits for the plugin's calls first. */
  async #unload(plugin: string) {
    await this.#requests.callsSettled(plugin)
    // The entry goes before the request, so `#isActive` is false and services are refused to the
    // plugin while it is being deactivated. A plugin that wasn't loaded, or a host that has ended,
    // needs no request.
    if (!this.#loaded.delete(plugin) || !this.alive) return
    const timeoutMs = this.#setup.options.activationTimeoutMs
    const deactivated = this.#ask({ type: 'deactivate', plugin }, { plugin, timeoutMs }).catch(
      (error: ExtensionHostError) => {
        // A host that is gone, or that answered late, has let go of the plugin as well.
        if (this.alive && error.code !== 'timeout') throw error
      },
    )
    try {
      await Promise.all([this.#setup.editors.stop(this, plugin), deactivated])
    } finally {
      await this.#served.release(plugin)
    }
  }

  /**
   * Being async turns the throw into a rejection, which the `catch` in `#unload` needs.
   */
  async #ask<Request extends ServiceRequest>(request: Request, options: RequestOptions) {
    if (!this.alive) throw new ExtensionHostError('crashed', 'Extension host is not running')
    return this.#requests.ask(request, options)
  }

  #receive(message: HostMessage) {
    switch (message.type) {
      case 'ready':
        return this.#onReady(message.protocol)
      case 'log': {
        const { plugin, level, text } = message
        if (!this.#activations.has(plugin)) return
        const entry = { level, source: 'native', text: shortened(text, HOST_MESSAGE_MAX_CHARS) } as const
        return this.#setup.options.onLog(plugin, entry)
      }
      case 'progress':
        return this.#requests.progress(message.id, message.message, message.url)
      case 'result':
      case 'error':
      case 'activated':
      case 'stats':
        return this.#requests.answer(message)
      case 'engine-start':
      case 'engine-stop':
        return void this.#serveEngine(message).then(
          () => this.#reply({ type: 'engine-reply', id: message.id }),
          (error: unknown) =>
            this.#reply({ type: 'engine-reply', id: message.id, error: errorMessage(error) }),
        )
      case 'browser':
      case 'sessions':
      case 'models':
      case 'game':
        return void this.#served.serve(message)
      default:
        // The remaining types are cancellations: `browser-cancel` withdraws from the family
        // `browser`.
        return this.#served.withdraw(message.type.replace('-cancel', '') as RequestFamily, message.id)
    }
  }

  #onReady(protocol: number) {
    // A second ready message, which a plugin can send too, changes nothing.
    if (this.#startMs !== undefined || !this.alive) return
    if (protocol !== EXTENSION_HOST_PROTOCOL_VERSION)
      return this.#failStart('Extension host protocol mismatch')
    clearTimeout(this.#startTimer)
    this.#startMs = performance.now() - this.#startedAt
    this.#ready.resolve()
    this.#resetIdleTimer()
  }

  /**
   * Rejects before stopping, so that waiting calls get this message and not the one about the exit
   * that follows.
   */
  #failStart(message: string) {
    clearTimeout(this.#startTimer)
    this.#ready.reject(new ExtensionHostError('failed', message))
    this.#stopInBackground()
  }

  async #serveEngine(request: EngineRequest) {
    const { editors } = this.#setup
    const { plugin, id } = request
    // Comes before the checks, so a plugin that is being turned off can still stop its engine.
    if (request.type === 'engine-stop') return editors.stop(this, plugin, request.session)
    if (
      this.project === undefined ||
      !this.alive ||
      !this.#activations.has(plugin) ||
      !this.#isActive(plugin)
    )
      throw new Error('The native plugin is not active in this project')
    await editors.start({ owner: this, project: this.project, plugin, id }, request.options)
  }

  #isActive(plugin: string) {
    return this.#loaded.has(plugin) || this.#activating.has(plugin)
  }

  #reply(reply: ServiceReply) {
    if (!this.alive || !this.#child.connected) return
    try {
      this.#child.send(reply)
    } catch (error) {
      // JSON can't carry the value. The plugin must not wait for good.
      this.#child.send({
        type: reply.type,
        id: reply.id,
        error: shortened(errorMessage(error), HOST_MESSAGE_MAX_CHARS),
      })
    }
  }

  #resetIdleTimer() {
    clearTimeout(this.#idleTimer)
    if (!this.alive || !this.#isIdle()) return
    // `unref` keeps this timer from holding the service's own process open.
    this.#idleTimer = setTimeout(() => this.#stopInBackground(), this.#idleMs).unref()
  }

  /** No call is under way, but for those of one plugin, and nothing that a plugin opened keeps it awake. */
  #isIdle(except?: string) {
    // Without an argument the comparison is with undefined, so each call in preparation counts.
    const isPreparing = this.#preparing.values().some(({ plugin }) => plugin.id !== except)
    return this.#holds === 0 && !isPreparing && !this.#requests.hasActivity(except)
  }

  #kill(culprit: string | undefined) {
    if (!this.alive) return
    this.#ending = { as: 'killing', culprit }
    void this.#child.terminate()
  }

  #onGone(reason: string) {
    // Must come first: it reads `#ending`, `#loaded` and the pending requests, which the lines
    // below overwrite or empty.
    const blamed = this.#blamed()
    const failure = new ExtensionHostError('crashed', `Extension host exited (${reason})`)
    // Set before the requests fail, since each one that ends resets the idle timer, and that must
    // not start again.
    this.#ending = { as: 'exited' }
    clearTimeout(this.#startTimer)
    clearTimeout(this.#idleTimer)
    this.#setup.editors.stop(this).catch((error: unknown) => this.#child.note(errorMessage(error)))
    this.#ready.reject(failure)
    this.#requests.failAll(failure)
    this.#loaded.clear()
    this.#activations.clear()
    // Before `release`, because the first abort fixes a signal's reason: game requests then report
    // the crash, not that the plugin stopped.
    this.#served.abortGameRequests(failure)
    void this.#served.release()
    void this.#child.terminate().then(this.#gone.resolve)
    this.#setup.onGone(reason, blamed)
  }

  /** A crash can't be traced to one call, so every plugin that was running is blamed. Those with `sessions` always are. */
  #blamed() {
    if (this.#ending?.as === 'stopping') return []
    if (this.#ending?.as === 'killing' && this.#ending.culprit !== undefined) return [this.#ending.culprit]
    const alwaysRunning = [...this.#loaded].filter(([, { sessions }]) => sessions).map(([id]) => id)
    // The set counts a plugin once, however many requests it has open.
    return [...new Set([...alwaysRunning, ...this.#requests.plugins()])]
  }
}

export function targetOf(target: CallTarget): Pick<Invocation, 'kind' | 'name'> {
  if ('command' in target) return { kind: 'command', name: target.command }
  if ('projectType' in target) return { kind: 'projectType', name: target.projectType }
  if ('hook' in target) return { kind: 'hook', name: target.hook }
  return { kind: 'tool', name: target.tool }
}

export function isSamePackage(known: Package | undefined, wanted: Package): boolean {
  // An undefined `known` already fails the version test, so `known.root` isn't reached.
  return known?.version === wanted.version && known.root === wanted.root
}

export function unavailable(message: string) {
  return new ExtensionHostError('unavailable', message)
}

/** The activation goes on for other calls; a person who stops a turn doesn't wait for it. */
async function unlessCancelled(activation: Promise<void>, signal: AbortSignal | undefined) {
  try {
    await (signal ? untilAborted(activation, signal) : activation)
  } catch (error) {
    // Once the signal has aborted, the error is reported as a cancellation, even if the activation
    // failed by itself.
    throw signal?.aborted ? callCancelled() : error
  }
}
