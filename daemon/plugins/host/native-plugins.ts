import { PLUGIN_BROWSER_LIMIT, PLUGIN_BROWSER_WINDOW_MS } from '#shared/game/browser.ts'
import type { ProjectTypeHook } from '#shared/plugins/host/extension-host-protocol.ts'
import { manifestHooks, type PluginHook } from '#shared/plugins/host/plugin-hooks.ts'
import type { ManifestCanvasNode } from '#shared/plugins/manifest/contributions-schema.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { isPluginSettingsCommand } from '#shared/plugins/plugin-settings.ts'
import { projectFolderKey } from '../../projects/project-file.ts'
import { Admission, hostPlugin, type CallOptions, type GateNeeds } from './admission.ts'
import { AppActivations, type EveryProjectPlugins } from './app-activations.ts'
import { unavailable, type CallTarget } from './extension-host/index.ts'
import { APP_SCOPE } from './extension-host/served-requests.ts'
import { DRAFT_SCOPE_PREFIX, type ExtensionHosts } from './extension-hosts.ts'
import {
  gameService,
  modelsService,
  sessionsService,
  type GameBridge,
  type Gate,
  type ModelsAnswerer,
  type SessionsAnswerer,
} from './host-answerers.ts'

/** For an asset source that declares no time limit: on a slow line a file takes minutes. */
const FETCH_SECONDS = 10 * 60

export interface ProjectCall extends Omit<CallOptions, 'build'> {
  folder: string
  /** The version that the caller's schemas are of. The call is refused when the project now uses another. */
  version?: string
  /** The folder of a fresh web build. */
  build?: string
}

interface CanvasNodeCall<Result> extends Pick<ProjectCall, 'folder' | 'signal' | 'timeoutMs'> {
  /** Returns the handler's input. */
  prepare(definition: ManifestCanvasNode, entry: PluginIndexEntry): unknown
  result(value: unknown, definition: ManifestCanvasNode): Promise<Result> | Result
}

type DraftCall = CallTarget &
  Pick<CallOptions, 'input' | 'signal' | 'timeoutMs' | 'onProgress'> &
  Record<'id' | 'scope' | 'folder' | 'dataFolder', string>

/**
 * The one gate between the service and plugins' native code. Items are named "publisher/name:item". Every refusal is
 * an `ExtensionHostError` with the code "unavailable".
 */
export class NativePlugins {
  #needs: GateNeeds
  #hosts: ExtensionHosts
  #admission: Admission
  #app: AppActivations
  #gate: Gate
  /** Per plugin, when it opened pages and panels. */
  #opens = new Map<string, number[]>()

  constructor(needs: GateNeeds) {
    this.#needs = needs
    this.#hosts = needs.hosts
    this.#admission = new Admission(needs)
    this.#app = new AppActivations(needs, this.#admission)
    this.#gate = {
      admission: this.#admission,
      isStopping: () => this.#app.isStopped,
      appGeneration: () => this.#hosts.generation(APP_SCOPE),
    }
  }

  async callTool(tool: string, options: ProjectCall): Promise<unknown> {
    const { entry, item, invoke } = await this.#ready(tool, options)
    const { id, version, manifest } = entry
    if (isOtherVersion(entry, options))
      throw unavailable(
        `${id} is now ${version}; this tool was for ${options.version}. Try again in a new turn.`,
      )
    const declared = manifest.contributes?.tools?.find(({ name }) => name === item)
    if (!declared) throw unavailable(`${id} does not declare a tool named ${item}`)
    return invoke({ tool: item }, declared.timeoutSeconds)
  }

  async runCommand(command: string, options: ProjectCall): Promise<unknown> {
    const { entry, item, invoke } = await this.#ready(command, options)
    const { id, version, manifest } = entry
    if (isPluginSettingsCommand(manifest, item))
      throw unavailable("Connection settings commands run only from the plugin's settings")
    if (isOtherVersion(entry, options))
      throw unavailable(`${id} is now ${version}; this command was for ${options.version}. Try again.`)
    const run = named(manifest.contributes?.commands, item)?.run
    if (!run || !('native' in run)) throw unavailable(`${id} has no native command named ${item}`)
    return invoke({ command: run.native }, run.timeoutSeconds)
  }

  runSettingsCommand(id: string, command: string, locale?: string) {
    return this.#app.runSettingsCommand(id, command, locale)
  }

  async runCanvasNode<Result>(node: string, options: CanvasNodeCall<Result>): Promise<Result> {
    const { entry, item, invoke } = await this.#ready(node, options)
    const definition = named(entry.manifest.contributes?.canvasNodes, item)
    if (!definition) throw unavailable(`${entry.id} ${entry.version} has no canvas node ${item}`)
    const { native: command, timeoutSeconds } = definition.run
    const input: unknown = await options.prepare(definition, entry)
    return options.result(await invoke({ command, input }, timeoutSeconds), definition)
  }

  /** Recorded with a node's output, so that one release's output isn't taken for another's. */
  async canvasNodePackage(folder: string, node: string): Promise<{ package: string; inputs: string[] }> {
    const [id, item] = splitName(node)
    const { version, digest, manifest } = await this.#admission.allowed(
      { scope: await projectFolderKey(folder) },
      id,
    )
    const inputs = named(manifest.contributes?.canvasNodes, item)?.inputs ?? []
    return { package: `${version}:${digest}`, inputs: inputs.map((input) => input.id) }
  }

  async runAssetSource(
    folder: string,
    source: string,
    handler: 'search' | 'fetch',
    options: Pick<ProjectCall, 'input' | 'signal' | 'timeoutMs'>,
  ): Promise<unknown> {
    const { entry, item, invoke } = await this.#ready(source, { ...options, folder })
    const declared = named(entry.manifest.contributes?.assetSources, item)
    if (!declared) throw unavailable(`${entry.id} ${entry.version} has no asset source ${item}`)
    const usual = handler === 'fetch' ? FETCH_SECONDS : undefined
    return invoke({ command: declared[handler] }, declared.timeoutSeconds ?? usual)
  }

  async projectTypeHook(type: string, hook: ProjectTypeHook, options: ProjectCall): Promise<unknown> {
    if (!type.includes(':')) throw unavailable(`${type} is one of the app's own types`)
    const { entry, item, invoke } = await this.#ready(type, options)
    if (!named(entry.manifest.contributes?.projectTypes, item))
      throw unavailable(`${entry.id} ${entry.version} has no project type ${item}`)
    return invoke({ projectType: `${item}:${hook}` })
  }

  async hook(id: string, event: PluginHook, options: ProjectCall): Promise<unknown> {
    const { entry, invoke } = await this.#ready(`${id}:${event}`, options)
    if (isOtherVersion(entry, options))
      throw unavailable(`${id} is now ${entry.version}; this hook was for ${options.version}`)
    if (!manifestHooks(entry.manifest).includes(event))
      throw unavailable(`${id} ${entry.version} doesn't hear ${event}`)
    return invoke({ hook: event })
  }

  /** The caller has checked that the person allowed the run. A command is named by its native handler. */
  async callDraft(entry: PluginIndexEntry, { id, folder, dataFolder, ...call }: DraftCall): Promise<unknown> {
    const plugin = hostPlugin(entry, { id, dataFolder, configuration: {}, sessions: false })
    const timeoutMs = call.timeoutMs ?? milliseconds(declaredSeconds(entry, call))
    return this.#hosts.invoke({ ...call, project: folder, plugin, configuration: {}, timeoutMs })
  }

  /** `folder` is the project's real path. */
  async authorizePanelOpen(
    folder: string,
    plugin: string,
    panel: string,
    signal?: AbortSignal,
  ): Promise<void> {
    const { manifest } = await this.#admission.allowed({ scope: folder }, plugin)
    signal?.throwIfAborted()
    if (!named(manifest.contributes?.panels, panel))
      throw unavailable(`${plugin} has no panel named ${panel}`)
    this.#countOpen(plugin, 'panels')
  }

  async authorizeBrowserOpen(folder: string, plugin: string, signal?: AbortSignal): Promise<void> {
    await this.#admission.allowed({ scope: folder }, plugin)
    signal?.throwIfAborted()
    this.#countOpen(plugin, 'pages')
  }

  serveGame(bridge: GameBridge) {
    this.#hosts.serveGame(gameService(this.#gate, bridge))
  }

  serveModels(answer: ModelsAnswerer) {
    this.#hosts.serveModels(modelsService(this.#gate, answer))
  }

  serveSessions(answer: SessionsAnswerer) {
    this.#hosts.serveSessions(sessionsService(this.#gate, answer))
  }

  /** Unloads what the project no longer allows, or now uses at another version. */
  async refreshProject(folder: string): Promise<void> {
    const scope = await scopeOf(folder)
    if (this.#hosts.active(scope).size === 0) return
    const project = await this.#needs.resolve(scope).catch(() => undefined)
    const allowed = project?.ok ? project.plugins.filter(({ status }) => status === 'active') : []
    const outdated = [...this.#hosts.active(scope)].filter(
      ([id, { version }]) => named(allowed, id)?.version !== version,
    )
    await Promise.all(
      outdated.map(async ([id]) => {
        await this.#hosts.deactivate(scope, id)
        // Its timers and servers would go on. A new version may be at work by now.
        if (!this.#hosts.active(scope).has(id)) await this.#hosts.discard(scope, id)
      }),
    )
  }

  /** The same for every host but the drafts', which their workspaces restart. */
  async refresh(): Promise<void> {
    const scopes = this.#hosts.scopes().filter((scope) => !scope.startsWith(DRAFT_SCOPE_PREFIX))
    await Promise.all(
      scopes.map((scope) => (scope === APP_SCOPE ? this.#app.refresh() : this.refreshProject(scope))),
    )
    await this.#app.reconcile()
  }

  /** Returns `undefined` when the project file is invalid. */
  async projectStatus(folder: string) {
    const scope = await projectFolderKey(folder)
    const project = await this.#needs.resolve(scope)
    if (!project.ok) return undefined
    const active = this.#hosts.active(scope)
    return project.plugins.map(({ id, version, status }) => ({
      id,
      version,
      status,
      quarantined: this.quarantined(id),
      loaded: active.get(id)?.version === version,
    }))
  }

  startPersistent(list: EveryProjectPlugins): Promise<void> {
    return this.#app.startPersistent(list)
  }

  stopPersistent(): Promise<void> {
    return this.#app.stopPersistent()
  }

  async dispose(): Promise<void> {
    await this.stopPersistent()
    await this.#hosts.dispose()
  }

  stopScope(scope: string): Promise<void> {
    return this.#hosts.stop(scope)
  }

  /** Lets go of code that was replaced or removed. */
  async reload(id: string): Promise<void> {
    const stop = (scope: string) =>
      scope === APP_SCOPE ? this.stopScope(scope) : this.#hosts.discard(scope, id)
    await Promise.all(this.#hosts.importers(id).map(stop))
  }

  async hostGeneration(folder: string): Promise<number | undefined> {
    return this.#hosts.generation(await scopeOf(folder))
  }

  async holdHost(folder: string): Promise<(() => void) | undefined> {
    return this.#hosts.hold(await scopeOf(folder))
  }

  async closeProject(folder: string): Promise<void> {
    await this.stopScope(await scopeOf(folder))
  }

  quarantined(id: string): boolean {
    return this.#hosts.quarantined(id)
  }

  release(id: string) {
    this.#hosts.release(id)
  }

  hosts() {
    return this.#hosts.status()
  }

  /** Makes the item's plugin ready in the project. The caller's time limit goes before the manifest's. */
  async #ready(name: string, { folder, input, signal, timeoutMs, onProgress, turn, build }: ProjectCall) {
    const [id, item] = splitName(name)
    const place = { scope: await projectFolderKey(folder) }
    const entry = await this.#admission.ready(place, id)
    const invoke = (target: CallTarget & { input?: unknown }, declared?: number) =>
      this.#admission.invoke(place, entry, {
        input,
        signal,
        onProgress,
        turn,
        build: build === undefined ? undefined : { folder: build },
        timeoutMs: timeoutMs ?? milliseconds(declared),
        ...target,
      })
    return { entry, item, invoke }
  }

  /** One quota per plugin, for pages and panels together, across all projects. */
  #countOpen(plugin: string, what: 'pages' | 'panels') {
    const now = performance.now()
    const isRecent = (time: number) => time > now - PLUGIN_BROWSER_WINDOW_MS
    for (const [id, times] of this.#opens) if (!times.some(isRecent)) this.#opens.delete(id)
    const recent = this.#opens.get(plugin)?.filter(isRecent) ?? []
    if (recent.length >= PLUGIN_BROWSER_LIMIT) throw unavailable(`This plugin is opening too many ${what}`)
    this.#opens.set(plugin, [...recent, now])
  }
}

function splitName(name: string): [plugin: string, item: string] {
  const colon = name.lastIndexOf(':')
  if (colon < 1) throw unavailable(`${name} is not "publisher/name:id"`)
  return [name.slice(0, colon), name.slice(colon + 1)]
}

function named<Item extends { id: string }>(items: Item[] | undefined, id: string) {
  return items?.find((item) => item.id === id)
}

function isOtherVersion(entry: PluginIndexEntry, { version }: ProjectCall) {
  return version !== undefined && version !== entry.version
}

function declaredSeconds({ manifest: { contributes } }: PluginIndexEntry, target: CallTarget) {
  if ('tool' in target) return contributes?.tools?.find(({ name }) => name === target.tool)?.timeoutSeconds
  if (!('command' in target)) return undefined
  const runs = contributes?.commands?.flatMap(({ run }) => ('native' in run ? run : []))
  return runs?.find(({ native }) => native === target.command)?.timeoutSeconds
}

function milliseconds(seconds: number | undefined) {
  return seconds === undefined ? undefined : seconds * 1000
}

/** A folder that was removed has no real path, and its host must still be found. */
function scopeOf(folder: string) {
  return projectFolderKey(folder).catch(() => folder)
}
