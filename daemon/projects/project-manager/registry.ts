import { join } from 'node:path'
import { MEDIA_MODEL_USAGES, type MediaModelUsage } from '#shared/core/contracts.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { PROJECT_SETTING_KEYS } from '#shared/projects/project-archive.ts'
import { defaultProjectName } from '#shared/projects/project-names.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isRealFolder } from '../../core/files/real-folder.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { ProjectFolderMissingError, projectNotFound, ProjectSettingsUnknownError } from '../errors.ts'
import { legacyLibrary, type LegacyLibrary } from '../legacy/story-assets.ts'
import { readFolderSettings } from '../records/folder-settings.ts'
import { applyMetadata, metadataFor, type ProjectMetadata } from '../records/metadata.ts'
import { writeProject, type SettingsLocation } from '../records/record-file.ts'

/** Maps a default model of a built-in vendor that became a plugin; the same reference when nothing maps. */
export type MigrateMediaModel = (model: ModelRef, usage: MediaModelUsage) => ModelRef

/** A field set to `undefined` is removed. */
export type ProjectChanges = Partial<Omit<ProjectMetadata, 'version' | 'id' | 'workspacePath'>>

interface RegistryOptions {
  dataDirectory: string
  onListChange: () => void
  migrateMediaModel: MigrateMediaModel
}

/** The projects in memory, and the only writer of their stored records. */
export class ProjectRegistry {
  /** The folder that holds one storage folder for each project. */
  readonly storage: string
  readonly library: LegacyLibrary
  #onListChange: () => void
  #migrateMediaModel: MigrateMediaModel
  #projects = new Map<string, ProjectRecord>()
  #settingsLocations = new Map<string, SettingsLocation>()
  #queue = new KeyedQueue()

  constructor({ dataDirectory, onListChange, migrateMediaModel }: RegistryOptions) {
    this.storage = join(dataDirectory, 'projects')
    this.library = legacyLibrary(dataDirectory)
    this.#onListChange = onListChange
    this.#migrateMediaModel = migrateMediaModel
  }

  /** Newest first; on a tie, the one registered later. */
  list(): ProjectRecord[] {
    const latestFirst = [...this.#projects.values()].reverse()
    return latestFirst.sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
  }

  get(id: string): ProjectRecord | undefined {
    return this.#projects.get(id)
  }

  require(id: string): ProjectRecord {
    const record = this.#projects.get(id)
    if (!record) throw projectNotFound(id)
    return record
  }

  /** Takes in a project whose files are in place. */
  register(record: ProjectRecord, settingsLocation: SettingsLocation) {
    this.#projects.set(record.id, record)
    this.#settingsLocations.set(record.id, settingsLocation)
  }

  add(record: ProjectRecord, settingsLocation: SettingsLocation): ProjectRecord {
    this.register(record, settingsLocation)
    this.#onListChange()
    return record
  }

  forget(id: string) {
    this.#projects.delete(id)
    this.#settingsLocations.delete(id)
    this.#onListChange()
  }

  /** Runs an operation on a project's files after every change that was asked for earlier. */
  enqueue<T>(id: string, operation: () => Promise<T>): Promise<T> {
    return this.#queue.run(id, operation)
  }

  /**
   * Saves changes of a project; a function computes them from the record as earlier changes left it.
   * False when there was nothing to save: the project is gone, or the change no longer applies.
   */
  save(
    record: ProjectRecord,
    changes: ProjectChanges | ((current: ProjectRecord) => ProjectChanges | undefined),
  ): Promise<boolean> {
    return this.enqueue(record.id, async () => {
      if (!this.#isCurrent(record)) return false
      await this.#refreshSettings(record)

      const changed = typeof changes === 'function' ? changes(record) : changes
      if (!changed) return false
      const isAutomaticName = changed.nameSource === 'ai'
      if (isAutomaticName && !hasDefaultName(record)) return false

      let settingsLocation = this.#settingsLocation(record)
      const isPortable = PROJECT_SETTING_KEYS.some((key) => key in changed)
      const metadata = definedOnly({ ...metadataFor(record), ...changed })
      if (!isPortable || settingsLocation !== 'unknown') {
        const writeFolder = isPortable || settingsLocation === 'pending'
        settingsLocation = await this.#write(record, metadata, settingsLocation, writeFolder)
      }
      // The folder's settings file is unreadable, so the change was not saved anywhere.
      if (isPortable && settingsLocation === 'unknown') {
        if (isAutomaticName) return false
        await requireFolder(record)
        throw new ProjectSettingsUnknownError()
      }
      this.#apply(record, metadata)
      return true
    })
  }

  /** Reads the settings in the project's folder again, and fails while they can't be read. */
  async readySettings(id: string) {
    const record = this.require(id)
    await this.enqueue(id, async () => {
      if (!this.#isCurrent(record)) throw projectNotFound(id)
      await requireFolder(record)
      await this.#refreshSettings(record)
      if (this.#settingsLocation(record) === 'unknown') throw new ProjectSettingsUnknownError()
    })
  }

  /** Moves settings that wait in the application's storage to the project's folder, if it can take them now. */
  async storeSettings(id: string) {
    const record = this.require(id)
    if (this.#settingsLocation(record) === 'pending') await this.save(record, {})
  }

  /** Replaces default models of vendors that became plugins; says whether there was one. */
  migrateMediaDefaults(metadata: ProjectMetadata): boolean {
    const defaults = metadata.mediaModelDefaults
    if (!defaults) return false
    const migrated = { ...defaults }
    for (const usage of MEDIA_MODEL_USAGES) {
      const model = defaults[usage]
      if (model) migrated[usage] = this.#migrateMediaModel(model, usage)
    }
    if (MEDIA_MODEL_USAGES.every((usage) => migrated[usage] === defaults[usage])) return false
    metadata.mediaModelDefaults = migrated
    return true
  }

  #isCurrent(record: ProjectRecord) {
    return this.#projects.get(record.id) === record
  }

  #settingsLocation({ id }: ProjectRecord): SettingsLocation {
    return this.#settingsLocations.get(id) ?? 'pending'
  }

  /** The folder's settings are the truth: git, an editor or another computer may have changed them. */
  async #refreshSettings(record: ProjectRecord) {
    if (this.#settingsLocation(record) === 'pending') return
    const found = await readFolderSettings(record.workspacePath)
    if (found === 'missing') return
    if (found === 'unreadable') {
      this.#settingsLocations.set(record.id, 'unknown')
      return
    }

    const { kind: _, ...settings } = found
    const cleared = Object.fromEntries(PROJECT_SETTING_KEYS.map((key) => [key, undefined]))
    const metadata = definedOnly({ ...metadataFor(record), ...cleared, ...settings })
    if (this.migrateMediaDefaults(metadata)) {
      const settingsLocation = await this.#write(record, metadata, 'folder', true)
      if (settingsLocation !== 'folder') throw new ProjectSettingsUnknownError()
    }
    this.#settingsLocations.set(record.id, 'folder')
    this.#apply(record, metadata)
  }

  async #write(
    { id, storagePath, workspacePath }: ProjectRecord,
    metadata: ProjectMetadata,
    settingsLocation: SettingsLocation,
    writeFolder: boolean,
  ) {
    this.migrateMediaDefaults(metadata)
    const location = await writeProject({
      storagePath,
      workspacePath,
      metadata,
      settingsLocation,
      writeFolder,
    })
    this.#settingsLocations.set(id, location)
    return location
  }

  #apply(record: ProjectRecord, metadata: ProjectMetadata) {
    const { name, nameSource, updatedAt } = record
    applyMetadata(record, metadata)
    if (name !== record.name || nameSource !== record.nameSource || updatedAt !== record.updatedAt)
      this.#onListChange()
  }
}

/** A folder on a drive that isn't connected must not pass for damaged settings. */
async function requireFolder({ workspacePath }: ProjectRecord) {
  if (!(await isRealFolder(workspacePath))) throw new ProjectFolderMissingError(workspacePath)
}

function hasDefaultName({ name, nameSource, type }: ProjectRecord) {
  return nameSource === 'default' && name === defaultProjectName(type)
}
