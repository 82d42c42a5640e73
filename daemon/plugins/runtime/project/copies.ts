import { mkdir, readdir } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { pluginAppOnly } from '#shared/plugins/manifest/index.ts'
import { isPluginId } from '#shared/plugins/plugin-id.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { PROJECT_PLUGINS_DIRECTORY } from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { projectEngaged } from '#shared/projects/project-runtime.ts'
import { watchFolder } from '../../../core/files/folder-watch.ts'
import { entryStatus, isRealFolder } from '../../../core/files/real-folder.ts'
import { removeFolder } from '../../../core/files/remove-folder.ts'
import { projectFolderKey } from '../../../projects/project-file.ts'
import { PluginGrants } from '../store/grants.ts'
import type { PluginLogs } from '../store/logs.ts'
import { copyPackage } from '../store/package-folders.ts'
import { readProjectPlugins } from './read-copies.ts'
import type { CarriedPlugins } from './resolve.ts'

const QUIET_MS = 300
const NOTHING: CarriedPlugins = { entries: [], problems: [] }

interface Services {
  safeMode: boolean
  logs: PluginLogs
  native: { closeProject(folder: string): Promise<unknown> }
  projectAt(folder: string): Promise<ProjectRecord | undefined>
  requireInstalled(id: string): Promise<PluginIndexEntry>
  ready(): Promise<void>
  changed(folder: string): Promise<void>
}

/** Exists only while a project has a plugins folder. One that is no longer in the map does nothing more. */
interface Copies {
  read: Promise<CarriedPlugins>
  stopWatching?: () => Promise<void>
  timer?: NodeJS.Timeout
}

/** The plugins that projects carry in their own folders: read once, and watched for edits. */
export class ProjectCopies {
  #services: Services
  #copies = new Map<string, Copies>()
  #isClosed = false
  /** By the project's storage folder. */
  #grants = new Map<string, Promise<PluginGrants>>()

  constructor(services: Services) {
    this.#services = services
  }

  /** `folder` is a real path. A project from elsewhere carries nothing until the person has engaged it. */
  async read(folder: string): Promise<CarriedPlugins> {
    const project = this.#services.safeMode ? undefined : await this.#services.projectAt(folder)
    if (!project || !projectEngaged(project)) return NOTHING
    return (this.#copies.get(folder) ?? this.#start(folder)).read
  }

  async carried(path: string, id: string): Promise<PluginIndexEntry | undefined> {
    const folder = await projectFolderKey(path).catch(() => undefined)
    return folder ? (await this.read(folder)).entries.find((entry) => entry.id === id) : undefined
  }

  /**
   * What the person allowed the copies of a project from elsewhere; `undefined` for a project made here. It is kept in
   * the project's storage folder, so nothing that arrives with a workspace can allow itself.
   */
  async grants(folder: string): Promise<PluginGrants | undefined> {
    const project = await this.#services.projectAt(folder)
    if (!project?.origin) return undefined
    const { storagePath } = project
    const grants = this.#grants.get(storagePath) ?? loadCopyGrants(storagePath)
    this.#grants.set(storagePath, grants)
    return grants.catch((error: unknown) => {
      this.#grants.delete(storagePath)
      throw error
    })
  }

  /** For the end of an agent's run: nothing watches a project for a plugins folder that it doesn't have yet. */
  async copiesMayHaveAppeared(path: string): Promise<void> {
    const folder = await projectFolderKey(path).catch(() => undefined)
    if (!folder || this.#copies.has(folder)) return
    if (await isRealFolder(join(folder, PROJECT_PLUGINS_DIRECTORY))) await this.#services.changed(path)
  }

  /** Copies the installed plugin into the project, over a copy that is there. */
  async forkPlugin(folder: string, id: string): Promise<{ path: string; version: string }> {
    assertPluginId(id)
    const { root, manifest, version } = await this.#services.requireInstalled(id)
    if (pluginAppOnly(manifest))
      throw new Error(
        `${id} only adds model providers, agents or templates to the app, which a project's copy can't`,
      )
    // Checkpoints leave these folders out, so an undo could never bring them back.
    const names = (await readdir(root, { recursive: true })).flatMap((path) => path.split(sep))
    if (names.includes('node_modules') || names.includes('.git'))
      throw new Error(`${id} bundles npm packages, which a project's copy can't keep`)

    const target = await copyFolder(folder, id)
    // Nobody has read the copies of a project that isn't engaged yet.
    await (await this.grants(folder))?.keepWaiting((await readProjectPlugins(folder)).entries)
    await removeFolder(target)
    await mkdir(dirname(target), { recursive: true })
    await copyPackage(root, target)
    await this.#copiesChanged(folder)
    return { path: `${PROJECT_PLUGINS_DIRECTORY}/${id}`, version }
  }

  /** The project goes back to the installed plugin. */
  async deleteCopy(folder: string, id: string): Promise<void> {
    await this.#services.ready()
    assertPluginId(id)
    const target = await copyFolder(folder, id)
    if (!(await entryStatus(target))) throw new Error(`The project has no copy of ${id}`)
    await removeFolder(target)
    await this.#copiesChanged(folder)
  }

  async forget(path: string): Promise<void> {
    const folder = await projectFolderKey(path).catch(() => path)
    await this.#drop(folder, this.#copies.get(folder))
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await Promise.all([...this.#copies].map(([folder, copies]) => this.#drop(folder, copies)))
  }

  /** The record is in the map before anything is awaited, so concurrent callers share one read and one watcher. */
  #start(folder: string) {
    const copies: Copies = { read: Promise.resolve().then(() => this.#load(folder, copies)) }
    this.#copies.set(folder, copies)
    copies.read.catch(() => this.#drop(folder, copies))
    return copies
  }

  async #load(folder: string, copies: Copies) {
    if (!(await isRealFolder(join(folder, PROJECT_PLUGINS_DIRECTORY)))) {
      await this.#drop(folder, copies)
      return NOTHING
    }
    if (!this.#isClosed) await this.#watch(folder, copies)
    const carried = await readProjectPlugins(folder)
    await (await this.grants(folder))?.keepWaiting(carried.entries)
    for (const { id, manifest } of carried.entries) {
      const { providers = [], agents = [] } = manifest.contributes ?? {}
      if (providers.length + agents.length === 0 && !manifest.capabilities?.sessions) continue
      const text = `The copy in ${folder} adds model providers, agents or app sessions, which only an installed plugin can; they are left out.`
      this.#services.logs.add(id, { level: 'warn', source: 'host', text })
    }
    return carried
  }

  /** Without a watcher the copies still work; their edits then take effect after a restart. */
  async #watch(folder: string, copies: Copies) {
    const changed = () => {
      if (this.#copies.get(folder) !== copies) return
      clearTimeout(copies.timer)
      copies.timer = setTimeout(() => void this.#copiesChanged(folder).catch(() => {}), QUIET_MS).unref()
    }
    // Lost events may have been edits, so they count as one.
    const listener = { changed, lost: changed }
    const stop = await watchFolder(join(folder, PROJECT_PLUGINS_DIRECTORY), [], listener).catch(
      () => undefined,
    )
    if (this.#copies.get(folder) === copies) copies.stopWatching = stop
    else await stop?.()
  }

  /** The project's host has the old code imported, so it starts again on its next call. */
  async #copiesChanged(folder: string) {
    await this.forget(folder)
    await this.#services.native.closeProject(folder)
    await this.#services.changed(folder)
  }

  async #drop(folder: string, copies: Copies | undefined) {
    if (!copies || this.#copies.get(folder) !== copies) return
    this.#copies.delete(folder)
    clearTimeout(copies.timer)
    await copies.stopWatching?.().catch(() => {}) // fails when the folder is gone
  }
}

async function loadCopyGrants(storagePath: string) {
  const grants = new PluginGrants(join(storagePath, 'plugin-copy-grants.json'))
  await grants.load()
  return grants
}

export function assertPluginId(id: string) {
  if (!isPluginId(id)) throw new Error(`Not a plugin id: ${id}`)
}

/** Refuses a way out of the project through a link. */
async function copyFolder(folder: string, id: string) {
  const segments = `${PROJECT_PLUGINS_DIRECTORY}/${id}`.split('/')
  for (let length = 1; length < segments.length; length++) {
    const path = segments.slice(0, length).join('/')
    const status = await entryStatus(join(folder, path))
    if (status && !status.isDirectory()) throw new Error(`${path} isn't a folder in the project`)
  }
  return join(folder, ...segments)
}
