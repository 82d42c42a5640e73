import { join } from 'node:path'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginLog } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { KeyProtection } from '../../core/settings/key-protection.ts'
import type { SettingsWrites } from '../../core/settings/settings-writes.ts'
import { ExtensionHosts } from '../host/extension-hosts.ts'
import { NativePlugins } from '../host/native-plugins.ts'
import { PluginIndex } from '../packages/plugin-index.ts'
import type { PageToolRunner } from './contributions/calls.ts'
import { assertPluginId, ProjectCopies } from './project/copies.ts'
import { FolderMatches } from './project/folders.ts'
import { ProjectFileEdits } from './project/project-file-edits.ts'
import {
  activeEntries,
  isRunnable,
  newestVersions,
  onInEveryProject,
  resolveProjectPlugins,
  type PluginResolutionScope,
  type ResolvedProjectPlugins,
} from './project/resolve.ts'
import { setProjectPlugin, type PluginSwitch } from './project/switches.ts'
import { capabilityGrants, wasSeen } from './store/grant-strings.ts'
import { PluginGrants } from './store/grants.ts'
import { PluginInstallation, publisherOf } from './store/installation.ts'
import { PluginLogs } from './store/logs.ts'
import { recoverInterruptedInstalls } from './store/package-folders.ts'
import { PluginToolApprovals } from './store/tool-approvals.ts'
import { PluginValues, type PluginConfigurationChanges } from './store/values.ts'

/** Shipped plugins that were in beta and start off. Legacy: before beta.5.8. */
export const BUNDLED_PLUGINS_OFF: ReadonlySet<string> = new Set([
  'brivalto/taptap-maker',
  'brivalto/aseprite',
  'brivalto/cocos-creator',
  'brivalto/douyin-minigame',
  'brivalto/tiled',
  'brivalto/unity',
  'brivalto/unreal-engine',
  'brivalto/wechat-minigame',
])

export interface PluginServicesOptions {
  /** The service's data folder. */
  dataDirectory: string
  /** The service's own; hosts and engines get it without the service's variables. */
  environment: NodeJS.ProcessEnv
  settingsWrites: SettingsWrites
  keyProtection: KeyProtection
  /** The folder of the plugins that ship with the application. */
  bundled?: string
  /** Ids of shipped plugins for which a preinstalled release takes over. */
  bundledReplacements: () => Promise<ReadonlySet<string>>
  onBundledError: (error: unknown) => void
  /** Every plugin reads as switched off, and projects carry no copies. */
  safeMode: boolean
  /** Takes a workspace path or its real path. */
  projectAt: (folder: string) => Promise<ProjectRecord | undefined>
}

/** Without a folder, every project may be affected. */
type ChangeListener = (folder: string | undefined) => void

/**
 * The installed plugins, the person's decisions about them, and the gate to their code. Loads at first use. Every
 * change is announced here, after the hosts have let go of what is no longer allowed.
 */
export class PluginServices {
  readonly safeMode: boolean
  readonly bundled: string | undefined
  readonly packagesDirectory: string
  readonly dataDirectory: string
  readonly projectAt: PluginServicesOptions['projectAt']
  readonly index: PluginIndex
  readonly grants: PluginGrants
  readonly values: PluginValues
  readonly approvals: PluginToolApprovals
  readonly logs = new PluginLogs((id) => this.values.secrets(id))
  readonly hosts: ExtensionHosts
  readonly native: NativePlugins
  readonly installation: PluginInstallation
  readonly copies: ProjectCopies
  readonly scope: PluginResolutionScope
  /** Answers the tools that name a panel; absent while nothing serves plugin pages. */
  pageTools: PageToolRunner | undefined
  #options: PluginServicesOptions
  #fileEdits = new ProjectFileEdits((folder) => this.changed(folder))
  #listeners = new Set<ChangeListener>()
  #loading: Promise<void> | undefined

  constructor(options: PluginServicesOptions) {
    const directory = join(options.dataDirectory, 'plugin-store')
    const { safeMode, projectAt, settingsWrites, keyProtection } = options
    const matches = new FolderMatches()
    this.#options = options
    this.safeMode = safeMode
    this.bundled = options.bundled
    this.projectAt = projectAt
    this.packagesDirectory = join(directory, 'packages')
    this.dataDirectory = join(directory, 'data')
    this.index = new PluginIndex(join(directory, 'index.json'), this.packagesDirectory)
    this.grants = new PluginGrants(join(directory, 'grants.json'), { safeMode })
    this.values = new PluginValues(join(directory, 'configuration.json'), settingsWrites, keyProtection)
    this.approvals = new PluginToolApprovals(options.dataDirectory)
    this.hosts = new ExtensionHosts({
      environment: options.environment,
      onLog: (id, entry) => this.logs.add(id, entry),
    })
    this.native = new NativePlugins({
      index: this.index,
      hosts: this.hosts,
      resolve: (folder) => this.resolve(folder),
      appPlugin: (id) => this.appPlugin(id),
      settingsPlugin: (id) => this.settingsPlugin(id),
      configuration: (entry) => this.values.forNative(entry),
      secrets: (id) => this.values.secrets(id),
      configure: (id, changes, expected) => this.configure(id, changes, expected),
      dataFolder: (id) => this.dataFolder(id),
    })
    this.installation = new PluginInstallation(this)
    this.copies = new ProjectCopies(this)
    this.scope = {
      index: this.index,
      grants: this.grants,
      startsOff: BUNDLED_PLUGINS_OFF,
      kind: projectAt,
      folderHas: (folder, patterns) => matches.folderHas(folder, patterns),
      copies: (folder) => this.copies.read(folder),
      copyGrants: (folder) => this.copies.grants(folder),
    }
  }

  /** Every caller shares one load. After a failure, the next call tries again. */
  ready(): Promise<void> {
    return (this.#loading ??= this.#load().catch((error: unknown) => {
      this.#loading = undefined
      throw error
    }))
  }

  async resolve(folder: string): Promise<ResolvedProjectPlugins> {
    await this.ready()
    return resolveProjectPlugins(folder, this.scope)
  }

  /** The packages that run in a project, in its order; none when the project can't be resolved. */
  async active(folder: string): Promise<PluginIndexEntry[]> {
    await this.ready()
    return activeEntries(await this.resolve(folder).catch(() => undefined))
  }

  /** Like `active`, for an agent's session: from now on an edit of the project file announces a change. */
  activeForSession(folder: string): Promise<PluginIndexEntry[]> {
    this.#fileEdits.watch(folder)
    return this.active(folder)
  }

  /** The package that runs in the project. Fails when the project can't be resolved. */
  async projectPlugin(folder: string, id: string): Promise<PluginIndexEntry | undefined> {
    return activeEntries(await this.resolve(folder)).find((entry) => entry.id === id)
  }

  onInEveryProject(id: string): boolean {
    return onInEveryProject(this.scope, id)
  }

  /**
   * The plugins that join the application itself (model providers, agents, themes). That takes no consent, except to the
   * person's own, which an agent may have written and installed.
   */
  async installed(): Promise<PluginIndexEntry[]> {
    await this.ready()
    return newestVersions(this.index).filter(
      (entry) =>
        this.onInEveryProject(entry.id) &&
        isRunnable(this.grants, entry) &&
        (publisherOf(entry.id) !== PERSONAL_PUBLISHER || this.grants.missing(entry).length === 0),
    )
  }

  /** The plugins that a new project starts with. */
  async everyProject(): Promise<PluginIndexEntry[]> {
    return (await this.installed()).filter((entry) => this.grants.missing(entry).length === 0)
  }

  /** The package whose native code may run outside projects. */
  async appPlugin(id: string): Promise<PluginIndexEntry | undefined> {
    const entry = await this.settingsPlugin(id)
    return this.onInEveryProject(id) ? entry : undefined
  }

  /** The package whose settings status and actions may run. */
  async settingsPlugin(id: string): Promise<PluginIndexEntry | undefined> {
    const entry = await this.newest(id)
    if (!entry || !isRunnable(this.grants, entry) || this.grants.missing(entry).length > 0) return undefined
    // A plugin that follows conversations keeps its pairing in an activation that runs only while it is on in every project.
    return entry.manifest.capabilities?.sessions && !this.onInEveryProject(id) ? undefined : entry
  }

  async newest(id: string): Promise<PluginIndexEntry | undefined> {
    await this.ready()
    return this.index.get(id)
  }

  async requireInstalled(id: string): Promise<PluginIndexEntry> {
    const entry = await this.newest(id)
    if (!entry) throw new Error(`${id} is not installed`)
    return entry
  }

  dataFolder(id: string): string {
    assertPluginId(id)
    return join(this.dataDirectory, id)
  }

  log(id: string): PluginLog {
    return { entries: this.logs.read(id), quarantined: this.native.quarantined(id) }
  }

  async configure(id: string, changes: PluginConfigurationChanges, expected?: object): Promise<void> {
    await this.values.update(await this.requireInstalled(id), changes, expected)
    await this.changed()
  }

  /** Only for an installed plugin, so that a package which takes the id later asks again. */
  async consent(id: string, allowed: readonly string[]): Promise<void> {
    await this.requireInstalled(id)
    await this.grants.consent(id, allowed)
    await this.changed()
  }

  /** Turning it on allows what it asks for, unless that is more than was seen. */
  async setEveryProject(id: string, on: boolean, seen?: string[]): Promise<void> {
    const { manifest } = await this.requireInstalled(id)
    if (on && wasSeen(manifest, seen)) await this.grants.consent(id, capabilityGrants(manifest))
    await this.grants.setEveryProject(id, on)
    await this.changed()
  }

  async setProjectPlugin(change: PluginSwitch): Promise<void> {
    await this.ready()
    await setProjectPlugin(this.scope, change)
    await this.changed(change.folder)
  }

  /** Lifts a quarantine. */
  async restart(id: string): Promise<void> {
    await this.ready()
    if (this.safeMode)
      throw new Error('Plugins stay off in safe mode. Restart Brivalto normally to turn one on.')
    this.native.release(id)
    await this.changed()
  }

  onChange(listener: ChangeListener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  async changed(folder?: string): Promise<void> {
    await this.ready()
    await (folder === undefined ? this.native.refresh() : this.native.refreshProject(folder))
    this.#tell(folder)
  }

  async closeProject(folder: string): Promise<void> {
    await this.#fileEdits.unwatch(folder)
    await this.copies.forget(folder)
    await this.native.closeProject(folder)
  }

  async close(): Promise<void> {
    await this.#fileEdits.close()
    await this.copies.close()
    await this.native.dispose()
  }

  async #load() {
    const loadIndex = async () => {
      await recoverInterruptedInstalls(this.packagesDirectory)
      await this.index.load()
    }
    await Promise.all([loadIndex(), this.grants.load(), this.values.load()])
    await this.grants.upgrade(this.#asked())
    if (this.bundled) await this.#addBundled(this.bundled).catch(this.#options.onBundledError)
    await this.installation.consolidateManagedVersions()
  }

  /** Plugins that an agent made are left out: they always wait for the person. */
  #asked() {
    const asked = new Map<string, string[]>()
    for (const { id, manifest } of this.index.entries()) {
      if (publisherOf(id) !== PERSONAL_PUBLISHER)
        asked.set(id, [...(asked.get(id) ?? []), ...capabilityGrants(manifest)])
    }
    return asked
  }

  /** Only the listeners are told: no host runs yet, and the gate's refresh would wait for this very load. */
  async #addBundled(directory: string) {
    await this.installation.addBundled(directory, await this.#options.bundledReplacements())
    this.#tell(undefined)
  }

  #tell(folder: string | undefined) {
    for (const listener of this.#listeners) {
      try {
        listener(folder)
      } catch {
        // The others must still hear of the change.
      }
    }
  }
}
