import { errorMessage } from '#shared/core/error-message.ts'
import { shortened } from '#shared/core/text-start.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import { HOST_MESSAGE_MAX_CHARS } from '#shared/plugins/host/extension-host-protocol.ts'
import { defaultHostEntry } from './extension-host/host-child.ts'
import { ExtensionHost, targetOf, type HostCall, type HostOptions } from './extension-host/index.ts'
import type { HostServices } from './extension-host/served-requests.ts'
import { NativeEngineSessions } from './native-engine-sessions.ts'

/** Followed by a Plugin Builder workspace's id. */
export const DRAFT_SCOPE_PREFIX = 'draft:'

const DEFAULTS = {
  idleMs: 300_000,
  callTimeoutMs: 60_000,
  activationTimeoutMs: 15_000,
  cancelGraceMs: 2000,
  /** This many host exits within the window quarantine the plugin that is blamed for them. */
  crashLimit: 3,
  crashWindowMs: 300_000,
  maxHeapMb: 1024,
  hostEntry: defaultHostEntry,
}
const CALL_NAMES = { command: 'Command', projectType: 'Project type hook', hook: 'Hook', tool: 'Tool' }

export type ExtensionHostsOptions = Partial<typeof DEFAULTS> & Pick<HostOptions, 'environment' | 'onLog'>

/** Which host runs a plugin. */
export interface Placement extends Pick<HostCall, 'plugin' | 'check'> {
  /** "app", a project folder's real path, or a draft's scope. */
  scope: string
  project?: string
  /** The digest of the plugin's package. A host that ran other files from the same folder is replaced. */
  digest?: string
}

/** The running extension hosts, one per scope, and the plugins that crashed them too often. */
export class ExtensionHosts {
  readonly editors: NativeEngineSessions
  #options: typeof DEFAULTS & HostOptions
  #hosts = new Map<string, ExtensionHost>()
  /** Also those that are stopping after the scope has got a new one. */
  #running = new Set<ExtensionHost>()
  /** Per host, the digest of each package folder that it ran. */
  #digests = new WeakMap<ExtensionHost, Map<string, string | undefined>>()
  #services: HostServices = {}
  #crashes = new Map<string, number[]>()
  #quarantined = new Set<string>()
  #generation = 0
  #isDisposed = false

  constructor(options: ExtensionHostsOptions) {
    this.#options = { ...DEFAULTS, ...options }
    this.editors = new NativeEngineSessions(options.environment)
  }

  /** Starts the scope's host and activates the plugin where needed. */
  async invoke(call: Placement & HostCall): Promise<unknown> {
    const { id } = call.plugin
    if (this.#quarantined.has(id)) {
      const message = `${id} stopped its extension host too often and is turned off until it is released`
      throw new ExtensionHostError('quarantined', message)
    }
    try {
      return await this.#hostFor(call).invoke(call)
    } catch (error) {
      const code = error instanceof ExtensionHostError ? error.code : 'failed'
      const { kind, name } = targetOf(call)
      if (code !== 'cancelled' && code !== 'unavailable')
        this.#logError(id, 'call', `${CALL_NAMES[kind]} ${name} failed: ${errorMessage(error)}`)
      throw error
    }
  }

  /** Activates a plugin outside any project, without a call. Its host stays awake until the result is called. */
  async activate({ scope, plugin, digest, check }: Placement): Promise<() => void> {
    if (this.#quarantined.has(plugin.id))
      throw new ExtensionHostError('quarantined', `${plugin.id} is quarantined`)
    const host = this.#hostFor({ scope, plugin, digest })
    const release = host.hold()
    try {
      await host.activate(plugin)
      await check?.()
      if (!host.alive) throw new ExtensionHostError('crashed', 'Extension host stopped during activation')
      return release
    } catch (error) {
      release()
      await host.deactivate(plugin.id).catch(() => {})
      this.#logError(
        plugin.id,
        'host',
        shortened(`App activation failed: ${errorMessage(error)}`, HOST_MESSAGE_MAX_CHARS),
      )
      throw error
    }
  }

  async deactivate(scope: string, plugin: string): Promise<void> {
    await this.#hosts.get(scope)?.deactivate(plugin)
  }

  async discard(scope: string, plugin: string): Promise<void> {
    await this.#alive(scope)?.discard(plugin)
  }

  async stop(scope: string): Promise<void> {
    await this.#hosts.get(scope)?.stop()
  }

  /** No host starts afterwards. */
  async dispose(): Promise<void> {
    this.#isDisposed = true
    await Promise.all([...[...this.#running].map((host) => host.stop()), this.editors.stop()])
    this.#hosts.clear()
  }

  quarantined(plugin: string): boolean {
    return this.#quarantined.has(plugin)
  }

  release(plugin: string) {
    this.#quarantined.delete(plugin)
    this.#crashes.delete(plugin)
  }

  scopes(): string[] {
    return [...this.#hosts.keys()]
  }

  /** The plugins that are loaded or loading in the scope's host. */
  active(scope: string): ReturnType<ExtensionHost['plugins']> {
    return this.#alive(scope)?.plugins() ?? new Map()
  }

  status() {
    return Promise.all(
      this.#hosts
        .values()
        .map(async (host) => ({ ...host.status(), stats: await host.stats().catch(() => undefined) })),
    )
  }

  /** The scopes whose host has imported the plugin's code, whether the plugin is still on or not. */
  importers(plugin: string): string[] {
    return this.scopes().filter((scope) => this.#alive(scope)?.imported(plugin))
  }

  generation(scope: string): number | undefined {
    return this.#alive(scope)?.generation
  }

  /** The hold doesn't carry over to the scope's next host. */
  hold(scope: string): (() => void) | undefined {
    return this.#alive(scope)?.hold()
  }

  log(scope: string): string[] {
    return this.#hosts.get(scope)?.log ?? []
  }

  serveGame(service: HostServices['game']) {
    this.#services.game = service
  }

  serveBrowser(service: HostServices['browser']) {
    this.#services.browser = service
  }

  serveSessions(service: HostServices['sessions']) {
    this.#services.sessions = service
  }

  serveModels(service: HostServices['models']) {
    this.#services.models = service
  }

  #alive(scope: string) {
    const host = this.#hosts.get(scope)
    return host?.alive ? host : undefined
  }

  #hostFor({ scope, project, plugin: { root }, digest }: Placement) {
    if (this.#isDisposed) throw new ExtensionHostError('failed', 'Extension hosts are shut down')
    const current = this.#alive(scope)
    if (current && current.project !== project)
      throw new ExtensionHostError('failed', `The extension host for ${scope} serves another folder`)

    // A process never reads a module again, so changed files need a new one.
    const ran = current && this.#digests.get(current)?.get(root)
    if (ran !== undefined && ran !== digest) current?.stop().catch(() => {})
    const host = this.#alive(scope) ?? this.#start(scope, project)
    this.#digests.get(host)?.set(root, digest)
    return host
  }

  #start(scope: string, project: string | undefined) {
    try {
      const host: ExtensionHost = new ExtensionHost({
        scope,
        project,
        generation: ++this.#generation,
        options: this.#options,
        services: this.#services,
        editors: this.editors,
        onGone: (reason, blamed) => {
          this.#running.delete(host)
          if (this.#hosts.get(scope) === host) this.#hosts.delete(scope)
          for (const plugin of blamed) this.#blame(plugin, reason)
        },
      })
      this.#hosts.set(scope, host)
      this.#running.add(host)
      this.#digests.set(host, new Map())
      return host
    } catch (error) {
      throw new ExtensionHostError('failed', `The extension host could not start: ${errorMessage(error)}`)
    }
  }

  #blame(plugin: string, reason: string) {
    const { crashLimit, crashWindowMs } = this.#options
    const now = Date.now()
    const crashes = [...(this.#crashes.get(plugin) ?? []).filter((time) => now - time <= crashWindowMs), now]
    this.#crashes.set(plugin, crashes)
    this.#logError(plugin, 'host', `Its extension host stopped (${reason}) while it was running`)
    if (crashes.length < crashLimit || this.#quarantined.has(plugin)) return

    this.#quarantined.add(plugin)
    const minutes = Math.round(crashWindowMs / 60_000)
    this.#logError(
      plugin,
      'host',
      `Turned off: it stopped its extension host ${crashes.length} times in ${minutes} minutes. It stays off until it is turned on again or Brivalto restarts.`,
    )
  }

  #logError(plugin: string, source: 'host' | 'call', text: string) {
    this.#options.onLog(plugin, { level: 'error', source, text })
  }
}
