import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rmdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, definedOnly } from '#shared/core/record.ts'
import type { NewWorkspace } from '#shared/plugins/builder/api.ts'
import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import {
  DRAFT_PLAYGROUND,
  draftPlugin,
  isSetupId,
  NEW_PLUGIN_TITLE,
} from '#shared/plugins/builder/plugin-setup.ts'
import { PERSONAL_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { PLUGIN_MANIFEST_PATH, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { sessionDirectory } from '../../agent/conversations/index.ts'
import { writeFileAtomic, replaceFile } from '../../core/files/atomic-file.ts'
import { moveEntry } from '../../core/files/held-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { DRAFT_SCOPE_PREFIX } from '../host/extension-hosts.ts'
import { readPluginIconAsset, type PluginImage } from '../packages/plugin-icons.ts'
import { displayNameOf } from '../runtime/contributions/views.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { publisherOf } from '../runtime/store/installation.ts'
import { copyPackage } from '../runtime/store/package-folders.ts'
import { inspectPluginFiles, pluginDraftPath, readPluginDraftFile } from './plugin-draft/index.ts'
import { parseSetupState, type PluginSetupState } from './setup-state.ts'

/** In the name that a workspace's folder has while it is being deleted. */
const REMOVED = '.removed-'

/** Each workspace is a project of its own. */
export interface BuilderProjects {
  /** Makes a project of type "plugin" on the folder. */
  create(name: string | undefined, workspace: string): Promise<ProjectRecord>
  get(id: string): ProjectRecord | undefined
  /** Removes the project with everything that the application holds of it. */
  remove(project: ProjectRecord): Promise<unknown>
  /** Whether its agent works. */
  busy(id: string): boolean
  /** Runs an operation while no turn and no write enters the project's workspace. */
  exclusive<T>(id: string, operation: () => Promise<T>): Promise<T>
}

interface Needs {
  dataDirectory: string
  plugins: PluginServices
  projects: BuilderProjects
}

/** The workspaces of the Plugin Builder. Each is a folder here and a project, which has the conversation. */
export class PluginSetupManager {
  #directory: string
  #plugins: PluginServices
  #projects: BuilderProjects
  /** Every reader of a workspace shares one object. */
  #states = new Map<string, PluginSetupState>()
  #loads = new KeyedQueue()
  #writes = new KeyedQueue()
  #hasCleaned = false

  constructor({ dataDirectory, plugins, projects }: Needs) {
    this.#directory = join(dataDirectory, 'plugin-setup')
    this.#plugins = plugins
    this.#projects = projects
  }

  /** The last changed first. One that can't be read is left out. */
  async list(): Promise<PluginSetupSummary[]> {
    const summaries = await Promise.all((await this.states()).map((state) => this.summarize(state)))
    return summaries.sort((a, b) => b.updatedAt - a.updatedAt)
  }

  async read(id: string): Promise<PluginSetupSummary> {
    return this.summarize(await this.load(id))
  }

  /** For a new plugin, or with a copy of an installed one that the person made. */
  async create({
    pluginId,
    mode = pluginId ? 'edit' : 'create',
  }: NewWorkspace = {}): Promise<PluginSetupSummary> {
    if (mode === 'create' && pluginId) throw new Error('Create a new plugin without an installed target')
    await this.#plugins.ready()
    const edited = mode === 'edit' ? this.#editable(pluginId) : undefined

    const id = randomUUID()
    const workspace = this.workspace(id)
    const name = edited && displayNameOf(edited, 'en')
    let project: ProjectRecord | undefined
    try {
      await mkdir(workspace, { recursive: true })
      project = await this.#projects.create(name, workspace)
      const now = Date.now()
      const state: PluginSetupState = {
        id,
        title: name ?? NEW_PLUGIN_TITLE,
        mode,
        projectId: project.id,
        busy: false,
        createdAt: now,
        updatedAt: now,
        ...(edited && (await copiedDraft(edited, workspace))),
      }
      this.#states.set(id, state)
      await this.save(state)
      return await this.summarize(state)
    } catch (error) {
      this.#states.delete(id)
      if (project) await this.#projects.remove(project).catch(() => {})
      await removeFolder(this.#folder(id))
      throw error
    }
  }

  /** Deletes the workspace with its project and conversation. */
  async remove(id: string): Promise<void> {
    const state = await this.load(id)
    await this.hold(state, 'Wait for the builder to finish before deleting its workspace', async () => {
      const { native, hosts, logs } = this.#plugins
      const folder = this.#folder(id)
      const liftGuard = await hosts.editors.guardRemoval(folder)
      try {
        await native.stopScope(draftScope(id)).catch(() => {}) // it could still write into the workspace
        const project = this.#projects.get(state.projectId)
        if (project) await this.#projects.remove(project)
        const leaving = folder + REMOVED + randomUUID()
        // Queued with the saves: one that ran during or after the move would make the folder again.
        await this.#writes.run(id, async () => {
          await moveEntry(folder, leaving)
          this.#states.delete(id)
        })
        logs.forget(draftPlugin(id))
        await removeFolder(leaving)
      } finally {
        liftGuard()
      }
    })
  }

  /** The draft's icon, or the picture in the draft that `path` names. */
  async icon(id: string, path?: string): Promise<PluginImage | undefined> {
    const state = await this.load(id)
    if (state.draftPath === undefined) return undefined
    const root = await pluginDraftPath(this.workspace(id), state.draftPath)
    const asked = path ?? (await this.#iconPath(state))
    return asked === undefined ? undefined : readPluginIconAsset(root, { type: 'asset', path: asked })
  }

  workspace(id: string): string {
    return join(this.#folder(id), 'workspace')
  }

  /** What the draft's native code keeps. */
  dataFolder(id: string): string {
    return join(this.#folder(id), 'data')
  }

  /** Concurrent callers share one load, so that an old workspace gets only one project. */
  async load(id: string): Promise<PluginSetupState> {
    if (!isSetupId(id)) throw new Error('Invalid plugin setup session')
    const loaded = this.#states.get(id)
    const state = loaded ?? (await this.#loads.run(id, () => this.#states.get(id) ?? this.#read(id)))
    await this.#forgetUninstalled(state)
    return state
  }

  async states(): Promise<PluginSetupState[]> {
    const names = await readdir(this.#directory).catch(ifMissing([]))
    if (!this.#hasCleaned) void this.#removeLeftovers(names)
    this.#hasCleaned = true
    const loads = await Promise.allSettled(names.filter(isSetupId).map((id) => this.load(id)))
    return loads.flatMap((load) => (load.status === 'fulfilled' ? [load.value] : []))
  }

  /** The workspace that a project is. */
  async ofProject(projectId: string): Promise<PluginSetupState | undefined> {
    const isIt = (state: PluginSetupState) => state.projectId === projectId
    return this.#states.values().find(isIt) ?? (await this.states()).find(isIt)
  }

  /** Writes the state as it is now. */
  async save(state: PluginSetupState): Promise<void> {
    const text = JSON.stringify(state)
    await this.#writes.run(state.id, async () => {
      if (this.#states.get(state.id) === state) await writeFileAtomic(this.#stateFile(state.id), text)
    })
  }

  /** Refuses with `refusal` while another operation or the agent works there. */
  async hold<T>(state: PluginSetupState, refusal: string, operation: () => Promise<T>): Promise<T> {
    if (state.busy || this.#projects.busy(state.projectId)) throw new Error(refusal)
    state.busy = true
    try {
      return await operation()
    } finally {
      state.busy = false
      await this.save(state)
    }
  }

  async summarize(state: PluginSetupState): Promise<PluginSetupSummary> {
    const { id, projectId, mode, pluginId, createdAt } = state
    const project = this.#projects.get(projectId)
    const icon = await this.#iconPath(state)
    const isNamedByModel = state.title === NEW_PLUGIN_TITLE && project?.nameSource === 'ai'
    return definedOnly({
      id,
      projectId,
      mode,
      pluginId,
      title: isNamedByModel ? project.name : state.title,
      icon: icon === undefined ? undefined : { type: 'asset' as const, path: icon },
      createdAt,
      updatedAt: Math.max(state.updatedAt, project ? Date.parse(project.updatedAt) : 0),
      status: this.#status(state),
    })
  }

  /** The draft's manifest as it is on disk, which may be half written: then it is empty. */
  async draftManifest({ id, draftPath }: PluginSetupState): Promise<Record<string, unknown>> {
    if (draftPath === undefined) return {}
    try {
      const root = await pluginDraftPath(this.workspace(id), draftPath)
      const { content } = await readPluginDraftFile(root, PLUGIN_MANIFEST_PATH)
      return asRecord(parseJson(content))
    } catch {
      return {}
    }
  }

  async #iconPath(state: PluginSetupState) {
    const { icon } = await this.draftManifest(state)
    return typeof icon === 'string' ? icon : undefined
  }

  #status({ busy, projectId, pluginId, installedRevision, draftPath }: PluginSetupState) {
    if (busy || this.#projects.busy(projectId)) return 'working'
    if (pluginId && installedRevision) return 'installed'
    return draftPath === undefined ? 'idle' : 'ready'
  }

  #editable(pluginId: string | undefined): PluginIndexEntry {
    const entry = pluginId ? this.#plugins.index.get(pluginId) : undefined
    if (!entry) throw new Error('Select an installed plugin')
    if (publisherOf(entry.id) !== PERSONAL_PUBLISHER) throw new Error('Only a plugin you made can be edited')
    return entry
  }

  async #read(id: string): Promise<PluginSetupState> {
    const stored = parseSetupState(id, await readFile(this.#stateFile(id), 'utf8'))
    const project = stored.projectId === undefined ? undefined : this.#projects.get(stored.projectId)
    const state = { ...stored, projectId: (project ?? (await this.#adopt(stored))).id }
    this.#states.set(id, state)
    if (!project) await this.save(state)
    return state
  }

  /** Gives a project to a workspace that has none: an early one, or one whose project has gone. */
  async #adopt({ id, title }: { id: string; title: string }) {
    await mkdir(this.workspace(id), { recursive: true })
    const name = title === NEW_PLUGIN_TITLE ? undefined : title
    const project = await this.#projects.create(name, this.workspace(id))
    const earlier = join(this.#folder(id), 'sessions')
    const conversations = await readdir(earlier).catch(ifMissing(undefined))
    if (!conversations) return project
    await mkdir(sessionDirectory(project), { recursive: true })
    for (const file of conversations)
      await replaceFile(join(earlier, file), join(sessionDirectory(project), file))
    await rmdir(earlier)
    return project
  }

  async #forgetUninstalled(state: PluginSetupState) {
    const { pluginId } = state
    if (!pluginId || state.busy) return
    await this.#plugins.ready()
    // An install may have begun, or ended, during the wait.
    if (this.#plugins.index.get(pluginId) || state.pluginId !== pluginId || state.busy) return
    delete state.pluginId
    delete state.installedRevision
    delete state.baseRevision
    state.checks = {}
    state.updatedAt = Date.now()
    await this.save(state)
  }

  /** Ends the removals that an earlier run of the service left half done. */
  async #removeLeftovers(names: string[]) {
    const leftovers = names.filter((name) => name.includes(REMOVED))
    await Promise.allSettled(leftovers.map((name) => removeFolder(join(this.#directory, name))))
  }

  #folder(id: string) {
    return join(this.#directory, id)
  }

  #stateFile(id: string) {
    return join(this.#folder(id), 'state.json')
  }
}

/** The scope of the host that runs a draft's code, apart from every project's. */
export function draftScope(id: string): string {
  return DRAFT_SCOPE_PREFIX + id
}

/** The name of a plugin's folder in its workspace. A draft inside the playground couldn't run. */
export function draftFolder(id: string): string {
  const name = basename(id)
  return name === DRAFT_PLAYGROUND ? `${name}-plugin` : name
}

/** An editing workspace begins with what is installed. */
async function copiedDraft({ id, root, digest }: PluginIndexEntry, workspace: string) {
  const draftPath = draftFolder(id)
  const folder = join(workspace, draftPath)
  await copyPackage(root, folder)
  const { revision } = await inspectPluginFiles(folder)
  return { pluginId: id, draftPath, baseRevision: digest, installedRevision: revision }
}
