import { mkdir, readdir, realpath, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { ASSET_PREVIEWS_DIRECTORY } from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { moveEntry } from '../../core/files/held-file.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { unlessDiskFull } from '../../core/files/unless-disk-full.ts'
import { watchedWrite } from '../../core/files/watched-writes.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { readProjectAssets, removeProjectAssets, renameProjectAssets } from '../asset-registry/index.ts'
import { isAssetName, workspaceEntryName } from '../entry-names.ts'
import { ProjectAssetError } from '../errors.ts'
import { assertEditableWorkspacePath } from '../workspace/editable-path.ts'
import { resolveWorkspaceDirectory, resolveWorkspaceEntry } from '../workspace/resolve.ts'
import { removeEntry } from './entry-removal.ts'
import { IMPORTED_FILES, makeFolders, requireProject, storeUnderFreeName } from './media.ts'

/** What the Canvas keeps of a project's files. */
export interface CanvasReferences {
  removeAssets(project: ProjectRecord, assetIds: string[]): Promise<void>
  renameDocumentLinks(project: ProjectRecord, from: string, to: string): Promise<void>
}

interface Projects {
  get(id: string): ProjectRecord | undefined
  touch(id: string): Promise<void>
}

/** Creates, renames and deletes files and folders in a project, and updates the records that refer to them. */
export class WorkspaceEntries {
  #projects: Projects
  #canvas: CanvasReferences
  #queue = new KeyedQueue()

  constructor(projects: Projects, canvas: CanvasReferences) {
    this.#projects = projects
    this.#canvas = canvas
  }

  async create(id: string, parent: string, entryName: string, kind: 'file' | 'folder'): Promise<string> {
    const record = requireProject(this.#projects, id)
    const name = workspaceEntryName(entryName)
    const path = parent ? `${parent}/${name}` : name
    assertEditableWorkspacePath(path)
    return this.#change(record, async () => {
      const folder = await resolveWorkspaceDirectory(record.workspacePath, parent)
      try {
        const entry = join(folder, name)
        if (kind === 'folder') await mkdir(entry)
        else await watchedWrite(entry, () => writeFile(entry, '', { flag: 'wx' }))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw nameTaken()
        throw error
      }
      return path
    })
  }

  async rename(id: string, requested: string, entryName: string): Promise<string> {
    const record = requireProject(this.#projects, id)
    const name = workspaceEntryName(entryName)
    assertEditableWorkspacePath(requested)
    return this.#queue.run(id, async () => {
      const { absolutePath, relativePath } = await resolveWorkspaceEntry(record.workspacePath, requested)
      const parent = dirname(relativePath)
      const renamed = parent === '.' ? name : `${parent}/${name}`
      assertEditableWorkspacePath(relativePath)
      assertEditableWorkspacePath(renamed)
      if (renamed === relativePath) return relativePath

      const target = join(dirname(absolutePath), name)
      if (!(await isFree(absolutePath, target))) throw nameTaken()
      await moveEntry(absolutePath, target)
      await this.#followRename(record, relativePath, renamed).catch(async (error) => {
        await moveEntry(target, absolutePath)
        throw error
      })
      await this.#projects.touch(id).catch(unlessDiskFull)
      return renamed
    })
  }

  async delete(id: string, requested: string): Promise<void> {
    const record = requireProject(this.#projects, id)
    assertEditableWorkspacePath(requested)
    await this.#change(record, async () => {
      const { workspacePath } = record
      const { relativePath } = await resolveWorkspaceEntry(workspacePath, requested)
      assertEditableWorkspacePath(relativePath)
      const assets = await readProjectAssets(workspacePath).then(
        (registry) => Object.entries(registry.assets),
        () => [],
      )
      const ids = assets.filter(([, { path }]) => isUnder(path, relativePath)).map(([assetId]) => assetId)

      const { previews } = await removeEntry(record, relativePath, async () => {
        if (ids.length > 0) await this.#canvas.removeAssets(record, ids)
        return removeProjectAssets(workspacePath, relativePath)
      })
      if (previews.length > 0 && (await realFolders(workspacePath, ASSET_PREVIEWS_DIRECTORY)))
        await Promise.all(previews.map((preview) => rm(join(workspacePath, preview), { force: true })))
    })
  }

  /** Keeps a file that the Canvas imports and that is no media. */
  async importFile(id: string, name: string, bytes: Uint8Array, folder = IMPORTED_FILES): Promise<string> {
    const record = requireProject(this.#projects, id)
    if (!isUnder(folder, IMPORTED_FILES))
      throw new ProjectAssetError(`Imported files belong under ${IMPORTED_FILES}`, 400)
    return this.#change(record, () => storeUnderFreeName(record.workspacePath, folder, name, { bytes }))
  }

  /** Makes a folder for one that the Canvas imports, under a free name. */
  async createImportFolder(id: string, name: string): Promise<string> {
    const record = requireProject(this.#projects, id)
    if (!isAssetName(name)) throw new ProjectAssetError('Invalid folder name', 400)
    return this.#change(record, async () => {
      const parent = await makeFolders(record.workspacePath, IMPORTED_FILES)
      const composed = name.normalize('NFC')
      let free = composed
      for (let n = 2; await entryStatus(join(parent, free)); n++) free = `${composed}-${n}`
      await mkdir(join(parent, free))
      return `${IMPORTED_FILES}/${free}`
    })
  }

  #change<T>({ id }: ProjectRecord, operation: () => Promise<T>): Promise<T> {
    return this.#queue.run(id, async () => {
      const result = await operation()
      await this.#projects.touch(id).catch(unlessDiskFull)
      return result
    })
  }

  async #followRename(record: ProjectRecord, from: string, to: string) {
    if (!(await renameProjectAssets(record.workspacePath, from, to))) return
    await this.#canvas.renameDocumentLinks(record, from, to).catch(async (error: unknown) => {
      await renameProjectAssets(record.workspacePath, to, from)
      throw error
    })
  }
}

/** Whether an entry can take a name: nothing has it, or only its own name in other letter case does. */
async function isFree(source: string, target: string) {
  const status = await entryStatus(target)
  if (!status) return true
  const changesCase = basename(source).toLowerCase() === basename(target).toLowerCase()
  if (!changesCase || status.isSymbolicLink()) return false
  // On a file system that ignores case, the folder lists only the old spelling.
  if ((await readdir(dirname(target))).includes(basename(target))) return false
  return (await realpath(target)) === source
}

function nameTaken() {
  return withCode(
    'entry_name_taken',
    new ProjectAssetError('A file or folder with that name already exists', 409),
  )
}
