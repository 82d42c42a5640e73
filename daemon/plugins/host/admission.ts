import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { redactCredentials } from '#shared/core/redaction/redact-credentials.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import type { HostConfiguration, HostPlugin } from '#shared/plugins/host/extension-host-protocol.ts'
import { manifestHooks } from '#shared/plugins/host/plugin-hooks.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { matchesPluginPackageDigest } from '../packages/index.ts'
import { isSamePackage, unavailable, type CallTarget, type HostCall } from './extension-host/index.ts'
import { APP_SCOPE } from './extension-host/served-requests.ts'
import type { ExtensionHosts, Placement } from './extension-hosts.ts'

const CHECK_ATTEMPTS = 3

export type ProjectResolution =
  | { ok: false; issues: string[] }
  | { ok: true; plugins: { id: string; version: string; status: string; entry?: PluginIndexEntry }[] }

export interface GateNeeds {
  index: { verify(id: string, version: string): Promise<boolean> }
  hosts: ExtensionHosts
  resolve(folder: string): Promise<ProjectResolution>
  /** The package whose code may run outside projects. */
  appPlugin(id: string): Promise<PluginIndexEntry | undefined>
  /** The package whose settings status and actions may run. */
  settingsPlugin(id: string): Promise<PluginIndexEntry | undefined>
  /** The values as native code receives them. */
  configuration(entry: PluginIndexEntry): HostConfiguration
  /** The plugin's saved secrets. */
  secrets(id: string): readonly string[]
  /** Refuses when the plugin's values are no longer the expected ones. */
  configure(
    id: string,
    changes: Record<string, string | boolean | null>,
    expected: HostConfiguration,
  ): Promise<void>
  dataFolder(id: string): string
}

/** Where a plugin is asked to run. Settings run in the app's scope, under a rule of their own. */
export interface Place {
  scope: string
  forSettings?: true
}

export type CallOptions = Pick<HostCall, 'input' | 'signal' | 'timeoutMs' | 'onProgress' | 'turn' | 'build'>

export const APP: Place = { scope: APP_SCOPE }

/** Decides whether a plugin's code may run in a place now, and makes the call. Decisions may change at every wait. */
export class Admission {
  #needs: GateNeeds

  constructor(needs: GateNeeds) {
    this.#needs = needs
  }

  /** The package that may run there now; otherwise throws why none may. */
  async allowed({ scope, forSettings }: Place, id: string): Promise<PluginIndexEntry> {
    if (scope === APP_SCOPE) {
      const entry = await (forSettings ? this.#needs.settingsPlugin(id) : this.#needs.appPlugin(id))
      if (!entry) throw unavailable(`${id} is off, or not allowed what it asks for`)
      return entry
    }
    const project = await this.#needs.resolve(scope)
    if (!project.ok) throw unavailable(`brivalto.json is invalid: ${project.issues.join('; ')}`)
    const plugin = project.plugins.find((used) => used.id === id)
    if (!plugin) throw unavailable(`The project doesn't use ${id}`)
    if (plugin.status !== 'active' || !plugin.entry)
      throw unavailable(`${id} is not on in this project (${plugin.status})`)
    return plugin.entry
  }

  /** Like `allowed`, and the package has native code and was checked on disk before its host loads it. */
  async ready(place: Place, id: string): Promise<PluginIndexEntry> {
    for (let attempt = 0; attempt < CHECK_ATTEMPTS; attempt++) {
      const entry = withNativeCode(await this.allowed(place, id))
      if (isSamePackage(this.#needs.hosts.active(place.scope).get(id), entry)) return entry
      if (!(await this.#isIntact(entry)))
        throw unavailable(`${id} ${entry.version} changed on disk and is no longer a valid package`)
      const current = await this.allowed(place, id)
      if (isSamePackage(current, entry)) return withNativeCode(current)
    }
    throw unavailable(`${id} kept changing while it was checked`)
  }

  /** Equal for the same package under the same settings. */
  fingerprint(entry: PluginIndexEntry): string {
    const state = [entry.version, entry.root, entry.digest, this.#needs.configuration(entry)]
    return createHash('sha256').update(JSON.stringify(state)).digest('hex')
  }

  /** Failures and progress reach the person and the model, so they leave here without the plugin's secrets. */
  async invoke(place: Place, entry: PluginIndexEntry, call: CallTarget & CallOptions): Promise<unknown> {
    const placement = this.placement(place, entry)
    const secrets = () => this.#needs.secrets(entry.id)
    const onProgress = (message: string, url?: string) => {
      // A sign-in link may well hold a token of its own, so only a saved secret drops it.
      const isSafe =
        url !== undefined && !secrets().some((secret) => secret.length > 3 && url.includes(secret))
      call.onProgress?.(redactCredentials(message, secrets()), isSafe ? url : undefined)
    }
    try {
      const { configuration } = placement.plugin
      return await this.#needs.hosts.invoke({ ...call, ...placement, configuration, onProgress })
    } catch (error) {
      if (!(error instanceof ExtensionHostError)) throw error
      // A new error, since the stack holds the message too.
      throw new ExtensionHostError(error.code, redactCredentials(error.message, secrets()))
    }
  }

  placement(place: Place, entry: PluginIndexEntry): Placement {
    const { scope } = place
    const { id, digest, manifest } = entry
    const fingerprint = scope === APP_SCOPE ? this.fingerprint(entry) : undefined
    const plugin = hostPlugin(entry, {
      id,
      dataFolder: this.#needs.dataFolder(id),
      configuration: this.#needs.configuration(entry),
      sessions: scope === APP_SCOPE && manifest.capabilities?.sessions === true,
    })
    const { hosts } = this.#needs
    const running = hosts.active(scope).get(id)
    const loadedIn = running?.loaded === true && isSamePackage(running, entry) && hosts.generation(scope)
    const check = async () => {
      // A call to a loaded plugin hasn't waited, and turning the plugin off cancels it: no need to read the project again.
      if (scope !== APP_SCOPE && loadedIn === hosts.generation(scope)) return
      const current = await this.allowed(place, id)
      const isSame =
        isSamePackage(current, entry) && (!fingerprint || fingerprint === this.fingerprint(current))
      if (!isSame) throw unavailable(`${id} changed while the call waited`)
    }
    return { scope, project: scope === APP_SCOPE ? undefined : scope, plugin, digest, check }
  }

  #isIntact({ id, version, root, digest, source }: PluginIndexEntry) {
    if (source !== 'project') return this.#needs.index.verify(id, version)
    return matchesPluginPackageDigest(root, digest)
  }
}

/** Also makes the data folder. */
export function hostPlugin(
  entry: PluginIndexEntry,
  own: Pick<HostPlugin, 'id' | 'dataFolder' | 'configuration' | 'sessions'>,
): HostPlugin {
  const { version, root, manifest } = entry
  const { contributes = {}, capabilities = {} } = manifest
  const {
    tools = [],
    commands = [],
    canvasNodes = [],
    assetSources = [],
    projectTypes = [],
    panels = [],
  } = contributes
  const native = manifest.entrypoints?.native
  if (native === undefined) throw unavailable(`${own.id} has no native code`)
  const handlers = [
    ...[...commands, ...canvasNodes].flatMap(({ run }) => ('native' in run ? run.native : [])),
    ...assetSources.flatMap(({ search, fetch }) => [search, fetch]),
  ]
  // Synchronous, since it precedes every call: a trip through the thread pool costs more than the system call.
  mkdirSync(own.dataFolder, { recursive: true, mode: 0o700 })
  return {
    ...own,
    version,
    root,
    entry: native,
    tools: tools.filter(({ panel }) => panel === undefined).map(({ name }) => name),
    commands: [...new Set(handlers)],
    projectTypes: projectTypes.map(({ id }) => id),
    hooks: manifestHooks(manifest),
    game: capabilities.game === true,
    models: capabilities.models === true,
    panels: panels.length > 0,
  }
}

function withNativeCode(entry: PluginIndexEntry) {
  if (!entry.manifest.entrypoints?.native) throw unavailable(`${entry.id} has no native code`)
  return entry
}
