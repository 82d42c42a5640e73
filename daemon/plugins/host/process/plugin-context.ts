/*
 * Builds the API object that a plugin's `activate` receives, and keeps the books for one
 * activation of it. The `register…` members of the context write handlers into the `Activation`,
 * from which the host process later looks them up by kind and name. The other members turn the
 * plugin's calls into `ServiceRequests`, most of them tied to the activation's `lifetime` signal.
 * Disposing the activation aborts that signal, empties the tables and runs the plugin's cleanups,
 * so a new activation starts from a fresh `Activation`.
 */
import { asRecord } from '#shared/core/record.ts'
import {
  PROJECT_TYPE_HOOKS,
  validEngineStart,
  type CallKind,
  type HostConfiguration,
  type HostPlugin,
} from '#shared/plugins/host/extension-host-protocol.ts'
import { panelStateIssue } from '#shared/plugins/plugin-panel-state.ts'
import { runningPlugin } from './running-plugin.ts'
import type { ServiceRequests } from './service-requests.ts'

/** The second argument of every handler. */
export interface CallContext {
  signal: AbortSignal
  progress(message: unknown, options?: { url?: unknown }): void
  turn?: string
  build?: Readonly<{ folder: string }>
  configuration: Readonly<HostConfiguration>
}

export type PluginContext = ReturnType<typeof pluginContext>

type Handler = (input: unknown, call: CallContext) => unknown
type Cancellable = { signal?: AbortSignal }

/** What one activation of a plugin has registered and asked for. */
export class Activation {
  readonly plugin: HostPlugin
  /**
   * One table per kind, so a tool and a command may share a name. The host process reads these
   * maps directly when it invokes.
   */
  readonly handlers: Record<CallKind, Map<string, Handler>> = {
    tool: new Map(),
    command: new Map(),
    projectType: new Map(),
    hook: new Map(),
  }
  readonly disposers: (() => unknown)[] = []
  /**
   * Aborted once, on disposal. Requests that carry its signal end with the plugin instead of
   * outliving it.
   */
  readonly lifetime = new AbortController()

  constructor(plugin: HostPlugin) {
    this.plugin = plugin
  }

  registerDeclared(kind: CallKind, declared: string[], name: string, handler: unknown) {
    // Names must be among those the host was told of for this plugin, so code can't add a tool,
    // command or hook that its declaration leaves out.
    if (!declared.includes(name))
      throw new Error(`${this.plugin.id} does not declare a ${kind} named ${name}`)
    return this.#register(kind, name, handler)
  }

  registerProjectType(id: string, hooks: Record<string, unknown>) {
    if (!this.plugin.projectTypes.includes(id))
      throw new Error(`${this.plugin.id} does not contribute a project type named ${id}`)
    const registrations = Object.entries(hooks).map(([hook, handler]) => {
      if (!PROJECT_TYPE_HOOKS.some((known) => known === hook))
        throw new Error(`${hook} is not a project type hook`)
      // All project types share one table, so the key joins both names: hook `h` of type `quiz` is
      // stored as `quiz:h`. The same hook of another type doesn't collide with it.
      return this.#register('projectType', `${id}:${hook}`, handler)
    })
    return { dispose: () => registrations.forEach(({ dispose }) => dispose()) }
  }

  async dispose() {
    // Comes first, so that requests bound to the lifetime are already being given up when the
    // plugin's cleanups run, and a cleanup can't start a native session.
    this.lifetime.abort(new Error('Plugin deactivated'))
    for (const table of Object.values(this.handlers)) table.clear()
    // Cleanups run one at a time, newest first, since a later one may rely on what an earlier one
    // set up: A, B, C run as C, B, A. `splice(0)` empties the list, so a second disposal repeats
    // none of them.
    for (const dispose of this.disposers.splice(0).reverse()) await ignoringFailure(dispose)
  }

  #register(kind: CallKind, name: string, handler: unknown) {
    const table = this.handlers[kind]
    if (typeof handler !== 'function') throw new Error(`The ${kind} ${name} needs a handler function`)
    // A second registration fails rather than replacing the first. To swap a handler, a plugin
    // must dispose the old registration before it registers the new one.
    if (table.has(name)) throw new Error(`The ${kind} ${name} is already registered`)
    table.set(name, handler as Handler)
    return {
      dispose: () => {
        // The name may have been given to another function since. Comparing the handler keeps a
        // stale `dispose` from removing its successor.
        if (table.get(name) === handler) table.delete(name)
      },
    }
  }
}

/** A plugin's broken cleanup must not keep the rest from running. */
export async function ignoringFailure(cleanup: () => unknown) {
  try {
    // Awaiting inside the `try` catches a rejected promise as well as a direct throw.
    await cleanup()
  } catch {}
}

/** The argument of a plugin's `activate`, with the members that its manifest and the host's scope allow. */
export function pluginContext(activation: Activation, requests: ServiceRequests, folder: string | undefined) {
  const { plugin } = activation
  const inProject = folder !== undefined
  const lifetime = activation.lifetime.signal
  // A function rather than a list, because the running call is known only when the plugin makes
  // the request. Outside a call, as during `activate`, the store has no signal and the lifetime
  // alone applies.
  const whileCallRuns = () => [lifetime, runningPlugin.getStore()?.signal]

  const browser = {
    async open(url: unknown) {
      if (typeof url !== 'string') throw new Error('A page needs a web address')
      await requests.browser(plugin.id, { operation: 'open', url }, whileCallRuns())
    },
  }
  const panels = {
    async open(panel: unknown, options?: { state?: unknown }) {
      if (typeof panel !== 'string') throw new Error("panels.open needs the id of one of the plugin's panels")
      const state = options?.state
      // State is optional: when it is left out, the check is skipped and the panel opens without
      // any.
      const issue = state !== undefined && panelStateIssue(state)
      if (issue) throw new Error(issue)
      await requests.browser(plugin.id, { operation: 'panel', panel, state }, whileCallRuns())
    },
  }
  const nativeSessions = {
    async start(options: unknown) {
      // The engine request itself takes no signal, so a plugin on its way out has to be turned
      // down here, before anything is sent.
      if (requests.leaving || lifetime.aborted) throw new Error('The plugin is stopping')
      if (!validEngineStart(options)) throw new Error('Invalid native engine start options')
      // Picks out the four known fields, so that whatever else the plugin put on its object isn't
      // sent along.
      const { executable, args, cwd, label } = options
      return requests.startEngine(plugin.id, { executable, args, cwd, label })
    },
  }
  const sessions = {
    request: (request: unknown, options?: Cancellable) =>
      requests.sessions(plugin.id, request, [lifetime, options?.signal]),
  }
  const models = Object.freeze({
    // Bound to the lifetime alone, so the list still arrives if the call that asked for it ends.
    // `complete` also stops with the running call or the plugin's own signal.
    list: () => requests.models(plugin.id, { operation: 'list' }, [lifetime]),
    complete: (request: unknown, options?: Cancellable) =>
      requests.models(plugin.id, { operation: 'complete', request }, [...whileCallRuns(), options?.signal]),
  })

  // Members are left out, not set to undefined, when they don't apply, so a plugin can test for
  // them. Project access, browser and native sessions need a project folder, and panels and game
  // need a plugin flag as well. `sessions` exists just outside a project, and `models` in either
  // place.
  return {
    pluginId: plugin.id,
    version: plugin.version,
    dataFolder: plugin.dataFolder,
    configuration: Object.freeze(plugin.configuration),
    registerTool: (name: string, handler: unknown) =>
      activation.registerDeclared('tool', plugin.tools, name, handler),
    registerCommand: (name: string, handler: unknown) =>
      activation.registerDeclared('command', plugin.commands, name, handler),
    registerHook: (event: string, handler: unknown) =>
      activation.registerDeclared('hook', plugin.hooks, event, handler),
    registerProjectType: (id: string, hooks: Record<string, unknown>) =>
      activation.registerProjectType(id, hooks),
    onDispose: (callback: () => unknown) => void activation.disposers.push(callback),
    ...(inProject && { project: { folder }, browser, nativeSessions }),
    ...(inProject && plugin.panels && { panels }),
    ...(inProject && plugin.game && { game: gameAccess(plugin.id, requests) }),
    ...(!inProject && plugin.sessions && { sessions }),
    ...(plugin.models && { models }),
  }
}

function gameAccess(plugin: string, requests: ServiceRequests) {
  const ask = (operation: string, fields: object, call?: Cancellable) =>
    requests.game(plugin, { operation, ...fields }, call?.signal)

  function gameSession(snapshot: unknown) {
    const { sessionId: session, capabilities } = asRecord(snapshot)
    return Object.freeze({
      id: session,
      capabilities,
      snapshot,
      inspect: (call?: Cancellable) => ask('inspect', { session }, call),
      act: (actions: unknown, call?: Cancellable) => ask('act', { session, actions }, call),
      capture: (call?: Cancellable) => ask('capture', { session }, call),
      captureFrame: (frame: unknown, call?: Cancellable) => ask('captureFrame', { session, frame }, call),
      recordStart: (call?: Cancellable) => ask('recordStart', { session }, call),
      recordStop: (call?: Cancellable) => ask('recordStop', { session }, call),
      reload: (call?: Cancellable) => ask('reload', { session }, call),
      setOnline: (online: unknown, call?: Cancellable) => ask('network', { session, online }, call),
      // Waits for the service's reply but discards it, so closing resolves to nothing.
      close: async (call?: Cancellable) => {
        await ask('close', { session }, call)
      },
    })
  }

  return Object.freeze({
    async open(options: Cancellable & { viewport?: unknown; path?: unknown; networkControl?: unknown } = {}) {
      const { viewport, path, networkControl } = options
      // The plugin's options are narrowed before they are sent: a path that isn't a string is
      // ignored, and network control has to be exactly `true`, not merely truthy.
      const fields = {
        viewport,
        ...(typeof path === 'string' && { path }),
        ...(networkControl === true && { networkControl }),
      }
      return gameSession(await ask('open', fields, options))
    },
    async actTogether(players: { session: { id: unknown }; actions: unknown }[], call?: Cancellable) {
      // A session object also holds its snapshot, so it is cut down to the id, which is what the
      // other operations send too.
      const named = players.map(({ session, actions }) => ({ session: session.id, actions }))
      return ask('actTogether', { players: named }, call)
    },
  })
}
