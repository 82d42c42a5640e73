import type { PluginFileListing } from '#shared/plugins/pages/files-api.ts'
import type { PluginPage } from '../page-lookup.ts'
import type { PluginWrites } from '../writes/plugin-writes.ts'
import { isOwned, ownedFolders } from './owned-folders.ts'
import { ProjectIdle, type PendingWritesOptions, type PluginPendingWrites } from './pending-writes/index.ts'
import {
  createPluginFolder,
  deletePluginFile,
  movePluginFile,
  writePluginFile,
} from './plugin-files/changing.ts'
import { fileNotFound, ifNotFound, PluginFileError, pluginFileReply } from './plugin-files/file-error.ts'
import { writablePath } from './plugin-files/paths.ts'
import { listPluginFiles, openPluginFile, type ListOptions, type OpenedFile } from './plugin-files/reading.ts'

const STILL_WAITING = "An earlier save of this file or folder hasn't been written yet. Try again in a moment."

/** A page whose file access was checked, and the panel that it shows in when the request names one. */
export interface FilePage extends PluginPage {
  panel?: string
}

interface Services {
  writes: Pick<PluginWrites, 'run' | 'busy'>
  pending: PluginPendingWrites
  beforeChange: PendingWritesOptions['beforeChange']
  pageTools: { running(projectId: string, plugin: string, panel: string): boolean }
}

interface Change<T> {
  action: 'write' | 'create-folder' | 'move' | 'delete'
  title: string
  /** As the page sent them. */
  paths: string[]
  /** `workspace` is given when the root is a folder inside it. */
  operation: (root: string, workspace: string | undefined) => Promise<T>
  /** Only for the changes that can wait. */
  stage?: () => Promise<T>
}

/** A project's files as a plugin's page sees and changes them: the workspace, with what still waits on top. */
export class PageFiles {
  #services: Services

  constructor(services: Services) {
    this.#services = services
  }

  async list({ project, plugin, root }: FilePage, options: ListOptions): Promise<PluginFileListing> {
    let isOnDisk = true
    const listDisk = async () => {
      const listing = await listPluginFiles(root, options).catch(ifNotFound)
      isOnDisk = listing !== undefined
      return listing ?? { entries: [], truncated: false }
    }
    const listing = await this.#services.pending.list(project, plugin, listDisk, options)
    if (!isOnDisk && listing.entries.length === 0) throw fileNotFound()
    return listing
  }

  async open({ project, plugin, root }: FilePage, path: string): Promise<OpenedFile> {
    const staged = await this.#services.pending.read(project, plugin, path)
    if (staged === 'deleted') throw fileNotFound()
    return staged ?? (await openPluginFile(root, path))
  }

  write(page: FilePage, path: string, bytes: Uint8Array): Promise<string> {
    return this.#change(page, {
      action: 'write',
      title: `Write ${path}`,
      paths: [path],
      operation: (root, workspace) => writePluginFile(root, path, bytes, workspace),
      stage: () => this.#services.pending.stageWrite(page.project, page.plugin, path, bytes),
    })
  }

  createFolder(page: FilePage, path: string): Promise<string> {
    return this.#change(page, {
      action: 'create-folder',
      title: `Create ${path}`,
      paths: [path],
      operation: (root, workspace) => createPluginFolder(root, path, workspace),
    })
  }

  move(page: FilePage, from: string, to: string): Promise<string> {
    return this.#change(page, {
      action: 'move',
      title: `Move ${from} to ${to}`,
      paths: [from, to],
      operation: (root, workspace) => movePluginFile(root, from, to, workspace),
    })
  }

  delete(page: FilePage, path: string): Promise<void> {
    return this.#change(page, {
      action: 'delete',
      title: `Delete ${path}`,
      paths: [path],
      operation: (root, workspace) => deletePluginFile(root, path, workspace),
      stage: () => this.#services.pending.stageDelete(page.project, page.plugin, path),
    })
  }

  async #change<T>(
    { project, plugin, entry, panel, root, isDraft }: FilePage,
    change: Change<T>,
  ): Promise<T> {
    const { writes, pending, pageTools, beforeChange } = this.#services
    const paths = change.paths.map(writablePath)
    const owned = isDraft ? [] : ownedFolders(entry.manifest.projectFiles)
    const stage = paths.every((path) => isOwned(path, owned)) ? change.stage : undefined
    const isInTool = () => panel !== undefined && pageTools.running(project.id, plugin, panel)
    const isBehind = () => paths.some((path) => pending.waitsAt(project, plugin, path))

    const whileBusy = stage && !isInTool() && writes.busy(project) && (await staged(stage))
    if (whileBusy) return whileBusy.value

    await (isInTool() ? pending.land(project, plugin) : pending.flush(project, plugin))
    // What couldn't land is tried again later, and would then run over this change.
    const behind = stage && isBehind() && (await staged(stage))
    if (behind) return behind.value

    const operation = async () => {
      if (isBehind()) throw new PluginFileError(STILL_WAITING, 409)
      await beforeChange(project, plugin, paths)
      // Mapped here already, since a failure's message is kept in the plugin change.
      return await change.operation(root, isDraft ? project.workspacePath : undefined).catch(pluginFileReply)
    }
    // The tool's caller holds the workspace and records the change.
    if (isInTool()) return await operation()
    const action = { plugin, action: `files:${change.action}`, title: change.title, inPlace: true }
    return (await writes.run(project, action, operation)).result
  }
}

/** `undefined` when the change needn't wait after all. */
async function staged<T>(stage: () => Promise<T>) {
  try {
    return { value: await stage() }
  } catch (error) {
    if (error instanceof ProjectIdle) return undefined
    throw error
  }
}
