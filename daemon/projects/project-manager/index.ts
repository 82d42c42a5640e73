import { realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { MEDIA_MODEL_USAGES, type MediaModelUsage } from '#shared/core/contracts.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { fileExtension } from '#shared/media/media-files.ts'
import type { CoverMode, DuplicatedProject, RunSettings } from '#shared/projects/api.ts'
import { parseProjectAppearance, type ProjectAppearance } from '#shared/projects/project-appearance.ts'
import { PROJECT_DATA_DIRECTORY } from '#shared/projects/project-layout.ts'
import type {
  MediaModelDefaults as MediaDefaults,
  PluginProjectType,
  ProjectRecord,
  ProjectType,
} from '#shared/projects/project-record.ts'
import { buildsWebPreview, projectEngaged, startRefusal } from '#shared/projects/project-runtime.ts'
import {
  hasGamePage,
  withRename,
  type PageRename,
  type PublicationRecord,
} from '#shared/publish/publish-v1.ts'
import { isRealFolder } from '../../core/files/real-folder.ts'
import { isAssetName } from '../entry-names.ts'
import { ProjectAssetError, ProjectSettingsUnknownError, ProjectWorkspaceError } from '../errors.ts'
import { ProjectCovers } from '../project-covers.ts'
import { MediaModelDefaults, MediaUsageList } from '../records/metadata.ts'
import { isRunnableStartupWorkspace } from '../startup-folder.ts'
import { getWorkspaceMedia } from '../workspace/resolve.ts'
import {
  createImportStaging,
  createProject,
  duplicateProject,
  importProject,
  type NewProject,
} from './creation.ts'
import { WorkspaceEntries, type CanvasReferences } from './entries.ts'
import { loadProjects, type OnLoadProblem } from './loading.ts'
import { ProjectLocation } from './location.ts'
import {
  ProjectMedia,
  type AddedAsset,
  type GeneratedAssetFacts,
  type MediaOptions,
  type MediaSource,
} from './media.ts'
import { ProjectRegistry, type MigrateMediaModel } from './registry.ts'
import { deleteProject, removeProject } from './removal.ts'
import { checkRunSettings } from './run-settings.ts'

const checkMediaDefaults = jsonCheck(MediaModelDefaults)
const checkMediaUsages = jsonCheck(MediaUsageList)

export interface ProjectManagerOptions {
  dataDirectory: string
  /** A project came, went, or moved in the list. */
  onListChange: () => void
  /** A project from elsewhere was played, or got a message, for the first time. */
  onEngaged: (project: ProjectRecord) => void
  onStartHeld: (project: ProjectRecord) => void
  onAssetAdded: (project: ProjectRecord, asset: AddedAsset) => void
  /** Whether an installed plugin knows the folder as its engine's project. */
  recognizesEngine: (folder: string) => Promise<boolean>
  migrateMediaModel: MigrateMediaModel
  canvas: CanvasReferences
  /** Copies what the canvas shows of messages' files to the project's media. */
  keepMessageFiles: (project: ProjectRecord) => Promise<void>
}

/** The service's projects: their records, the files that store them, and the media that the service adds. */
export class ProjectManager {
  #registry: ProjectRegistry
  #location: ProjectLocation
  #removedFolder: string
  #covers = new ProjectCovers()
  #media: ProjectMedia
  #entries: WorkspaceEntries
  #options: ProjectManagerOptions

  constructor(options: ProjectManagerOptions) {
    const { dataDirectory } = options
    this.#options = options
    this.#registry = new ProjectRegistry(options)
    this.#location = new ProjectLocation(dataDirectory, this.#registry.storage)
    this.#removedFolder = join(dataDirectory, 'removed-projects')
    this.#media = new ProjectMedia(this, (project, asset) => this.#announce(project, asset))
    this.#entries = new WorkspaceEntries(this, options.canvas)
  }

  /** The folder that the person chose for new projects. */
  get location(): string | undefined {
    return this.#location.folder
  }

  /** Where new projects go while no location is chosen. */
  get storage(): string {
    return this.#registry.storage
  }

  setLocation(location: string | undefined): Promise<void> {
    return this.#location.set(location)
  }

  /** Reads every project, once, before anything asks for one. */
  async load(onProblem: OnLoadProblem) {
    await this.#location.load(onProblem)
    await loadProjects(this.#registry, this.#covers, onProblem)
  }

  list(): ProjectRecord[] {
    return this.#registry.list()
  }

  get(id: string): ProjectRecord | undefined {
    return this.#registry.get(id)
  }

  /** The project whose workspace a folder is. */
  async findByWorkspace(folder: string): Promise<ProjectRecord | undefined> {
    const path = await realpath(folder).catch(() => undefined)
    return this.list().find(({ workspacePath }) => resolve(workspacePath) === path)
  }

  create(
    name?: string,
    type: ProjectType = 'web-game',
    workspacePath?: string,
    pluginType?: PluginProjectType,
  ): Promise<ProjectRecord> {
    const project: NewProject = { name, type, workspacePath, pluginType }
    const { recognizesEngine } = this.#options
    return createProject({ registry: this.#registry, location: this.#location, recognizesEngine }, project)
  }

  async duplicate(id: string): Promise<DuplicatedProject> {
    await this.keepMessageFiles(id)
    return duplicateProject(this.#registry, id)
  }

  /** An empty folder in which an import is unpacked; whoever asks for it removes it. */
  createImportStaging(): Promise<string> {
    return createImportStaging(this.#registry)
  }

  /** Makes a project of a staged folder, which is moved; `settings` are what the archive said. */
  import(workspacePath: string, settings: Record<string, unknown>): Promise<ProjectRecord> {
    return importProject(this.#registry, workspacePath, settings)
  }

  /**
   * Removes a project from the application without deleting the person's files. Returns a folder to move to the Trash,
   * if any.
   */
  async remove(id: string): Promise<string | undefined> {
    if (this.#registry.require(id).workspaceLocation === 'external') await this.keepMessageFiles(id)
    return removeProject(this.#registry, this.#removedFolder, id)
  }

  /** `registrationOnly`: touches nothing in a folder that the person chose. */
  async delete(id: string, options: { registrationOnly?: boolean } = {}): Promise<ProjectRecord> {
    const isEmptied = this.#registry.require(id).workspaceLocation === 'external' && !options.registrationOnly
    if (isEmptied) await this.keepMessageFiles(id)
    return deleteProject(this.#registry, id, options)
  }

  /** Call it before the project's folder is copied or loses the files that belong to this computer. */
  async keepMessageFiles(id: string): Promise<void> {
    const project = this.#registry.require(id)
    if (await isRealFolder(project.workspacePath)) await this.#options.keepMessageFiles(project)
  }

  /** Reads the settings in the project's folder again; fails while they can't be read. */
  readySettings(id: string): Promise<void> {
    return this.#registry.readySettings(id)
  }

  /** Writes pending settings into the project's folder, once the folder is no longer empty. */
  storeSettings(id: string): Promise<void> {
    return this.#registry.storeSettings(id)
  }

  async rename(id: string, newName: string): Promise<ProjectRecord> {
    const record = this.#registry.require(id)
    const name = newName.trim()
    if (!name) throw withCode('name_required', new Error('Project name must not be empty'))
    await this.#registry.save(record, { name, nameSource: 'manual', updatedAt: now() })
    return record
  }

  /** Names a project that still has its default name; returns `undefined` when it kept its name. */
  async nameAutomatically(id: string, newName: string): Promise<ProjectRecord | undefined> {
    const record = this.get(id)
    const name = newName.trim()
    if (!record || !name) return undefined
    return (await this.#registry.save(record, { name, nameSource: 'ai' })) ? record : undefined
  }

  async touch(id: string): Promise<void> {
    await this.#registry.save(this.#registry.require(id), { updatedAt: now() })
  }

  /** Records a Play or message that a project's code waited for; says whether this was it. */
  async engage(id: string): Promise<boolean> {
    const record = this.#registry.require(id)
    if (!startRefusal(record)) return false
    const isFirst = await this.#registry.save(record, (current) =>
      startRefusal(current)
        ? { startChangedBy: undefined, ...(!projectEngaged(current) && { engagedAt: now() }) }
        : undefined,
    )
    if (isFirst) this.#options.onEngaged(record)
    return isFirst
  }

  /** The game no longer starts unasked, since a plugin's page changes what that runs. */
  async holdStart(id: string, plugin: string): Promise<void> {
    const record = this.#registry.require(id)
    if (record.startChangedBy !== undefined) return
    await this.#registry.save(record, { startChangedBy: plugin })
    this.#options.onStartHeld(record)
  }

  /** A usage has a model of its own, is off, or follows the choice for all projects. */
  async setMediaModelDefaults(id: string, defaults: MediaDefaults, off: MediaModelUsage[] = []) {
    const record = this.#registry.require(id)
    const isValid = checkMediaDefaults(defaults).value && checkMediaUsages(off).value
    if (!isValid || off.some((usage) => defaults[usage])) throw new Error('Invalid generation model defaults')
    await this.#registry.save(record, {
      mediaModelDefaults: Object.keys(defaults).length > 0 ? structuredClone(defaults) : undefined,
      mediaGenerationOff:
        off.length > 0 ? MEDIA_MODEL_USAGES.filter((usage) => off.includes(usage)) : undefined,
      updatedAt: now(),
    })
    return record
  }

  /** Keeps what the project's plugin says of its type now. */
  async setPluginType(
    id: string,
    { id: typeId, plugin, preview }: PluginProjectType,
  ): Promise<ProjectRecord> {
    const record = this.get(id)
    if (!record) throw new ProjectWorkspaceError('Project not found')
    const known = record.pluginType
    if (known?.id === typeId && known.plugin === plugin && known.preview === preview) return record
    await this.#registry.save(record, {
      pluginType: { id: typeId, plugin, preview },
      ...(record.type === 'general' && { webPreviewEnabled: preview === 'web' }),
    })
    return record
  }

  async setRunSettings(id: string, settings: RunSettings): Promise<ProjectRecord> {
    const record = this.#registry.require(id)
    const { changes, workspace } = await checkRunSettings(record, settings)
    await this.#registry.save(record, changes)
    const isIdle = record.preview.status === 'waiting' || record.preview.status === 'stopped'
    // A game that its plugin builds can always start, whatever its folder holds.
    if (record.type === 'general' && !buildsWebPreview(record) && (isIdle || !workspace)) {
      const status = workspace?.runnable ? 'stopped' : 'waiting'
      record.preview = { ...record.preview, status, issue: workspace?.issue }
    }
    return record
  }

  /** Looks again for the project's folder: the person may have moved it away, or connected its disk. */
  async refreshAvailability(id: string): Promise<ProjectRecord> {
    const record = this.#registry.require(id)
    const wasAvailable = record.workspaceAvailable
    record.workspaceAvailable = await isRealFolder(record.workspacePath)
    if (wasAvailable || !record.workspaceAvailable) return record

    // Its name and settings are in the folder, and may never have been read.
    await this.readySettings(id).catch((error) => {
      if (!(error instanceof ProjectSettingsUnknownError)) throw error
    })
    return this.refreshPreviewReadiness(id)
  }

  /** Looks again whether the workspace can start a preview, after files came or went. */
  async refreshPreviewReadiness(id: string): Promise<ProjectRecord> {
    const record = this.#registry.require(id)
    const runnable = await isRunnableStartupWorkspace(record)
    const { status } = record.preview
    if (status !== 'waiting' && status !== 'stopped') return record
    record.preview = runnable
      ? { ...record.preview, status: 'stopped', issue: undefined }
      : { ...record.preview, status: 'waiting' }
    return record
  }

  /** Sets icon, tone and template. The logo flag is set by its upload, not here. */
  async setAppearance(id: string, value: ProjectAppearance): Promise<ProjectRecord> {
    const record = this.#registry.require(id)
    const appearance = parseProjectAppearance(value)
    if (!appearance) throw new Error('Invalid project appearance')
    const { logo: _, ...chosen } = appearance
    await this.#registry.save(record, (current) => ({
      appearance: unlessEmpty({ ...chosen, ...(current.appearance?.logo && { logo: true as const }) }),
      updatedAt: now(),
    }))
    return record
  }

  async logo(id: string): Promise<Buffer | undefined> {
    const record = this.get(id)
    return record?.appearance?.logo ? this.#covers.readLogo(dataFolder(record)) : undefined
  }

  async setLogo(id: string, image: Uint8Array | undefined): Promise<ProjectRecord> {
    const record = this.#registry.require(id)
    await this.readySettings(id)
    await this.#covers.setLogo(dataFolder(record), image)
    await this.#registry.save(record, ({ appearance = {} }) => {
      const { logo: _, ...rest } = appearance
      return { appearance: unlessEmpty({ ...rest, ...(image && { logo: true as const }) }), updatedAt: now() }
    })
    return record
  }

  async cover(id: string): Promise<Buffer | undefined> {
    const record = this.get(id)
    if (!record || record.appearance?.cover === 'template') return undefined
    return this.#covers.read(dataFolder(record))
  }

  async coverState(id: string): Promise<CoverMode> {
    return this.#covers.state(dataFolder(this.#registry.require(id)))
  }

  async setCover(id: string, image: Uint8Array, source: CoverMode = 'custom'): Promise<void> {
    await this.#covers.set(dataFolder(this.#registry.require(id)), image, source)
  }

  async setCoverMode(id: string, mode: CoverMode): Promise<void> {
    await this.#covers.setMode(dataFolder(this.#registry.require(id)), mode)
  }

  async setPublication(id: string, publication: PublicationRecord | undefined): Promise<void> {
    await this.#registry.save(this.#registry.require(id), { publication, updatedAt: now() })
  }

  async renamePublication(id: string, renamed: PageRename): Promise<void> {
    await this.#registry.save(this.#registry.require(id), ({ publication }) =>
      publication?.gameId === renamed.gameId ? { publication: withRename(publication, renamed) } : undefined,
    )
  }

  /** Gives a publication from before games had pages its page. */
  async fillPublicationPage(id: string, page: PageRename): Promise<void> {
    await this.#registry.save(this.#registry.require(id), ({ publication }) =>
      publication?.gameId === page.gameId && !hasGamePage(publication)
        ? { publication: withRename(publication, page) }
        : undefined,
    )
  }

  /** Stores generated media under its own name, over an earlier file of that name; returns its path. */
  addGeneratedAsset(id: string, fileName: string, bytes: Uint8Array, facts: GeneratedAssetFacts = {}) {
    return this.#media.addGenerated(id, fileName, bytes, facts)
  }

  /** Stores media under a free name; returns its path. */
  addMedia(id: string, name: string, source: MediaSource, options: MediaOptions = {}): Promise<string> {
    return this.#media.add(id, name, source, options)
  }

  /** Where a result of an asset source was added before, while its file is there. */
  sourcedMedia(id: string, source: string): Promise<string | undefined> {
    return this.#media.sourced(id, source)
  }

  generatedAssetPrompt(id: string, path: string): Promise<string | undefined> {
    return this.#media.generatedPrompt(id, path)
  }

  /** Renames a media file; its extension stays. */
  async renameAsset(id: string, path: string, newName: string): Promise<string> {
    const { workspacePath } = this.#registry.require(id)
    const name = newName.trim()
    if (!isAssetName(name)) throw new ProjectAssetError('Invalid asset name', 400)
    const { relativePath } = await getWorkspaceMedia(workspacePath, path)
    return this.#entries.rename(id, relativePath, `${name}${fileExtension(relativePath)}`)
  }

  async deleteAsset(id: string, path: string): Promise<void> {
    const { workspacePath } = this.#registry.require(id)
    const { relativePath } = await getWorkspaceMedia(workspacePath, path)
    await this.#entries.delete(id, relativePath)
  }

  importWorkspaceFile(id: string, name: string, bytes: Uint8Array, folder?: string): Promise<string> {
    return this.#entries.importFile(id, name, bytes, folder)
  }

  createImportFolder(id: string, name: string): Promise<string> {
    return this.#entries.createImportFolder(id, name)
  }

  createWorkspaceEntry(id: string, parent: string, name: string, kind: 'file' | 'folder'): Promise<string> {
    return this.#entries.create(id, parent, name, kind)
  }

  renameWorkspaceEntry(id: string, path: string, name: string): Promise<string> {
    return this.#entries.rename(id, path, name)
  }

  deleteWorkspaceEntry(id: string, path: string): Promise<void> {
    return this.#entries.delete(id, path)
  }

  /** A listener's failure is ignored: the asset is already saved. */
  #announce(project: ProjectRecord, asset: AddedAsset) {
    try {
      this.#options.onAssetAdded(project, asset)
    } catch {}
  }
}

function dataFolder({ workspacePath }: ProjectRecord) {
  return join(workspacePath, PROJECT_DATA_DIRECTORY)
}

function unlessEmpty(appearance: ProjectAppearance) {
  return Object.keys(appearance).length > 0 ? appearance : undefined
}

function now() {
  return new Date().toISOString()
}
