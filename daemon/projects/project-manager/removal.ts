import { mkdir, readdir, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { PROJECT_LOCAL_DIRECTORY } from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { moveEntry } from '../../core/files/held-file.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { IMPORT_STAGING_PREFIX } from './creation.ts'
import { folderName } from './location.ts'
import type { ProjectRegistry } from './registry.ts'

/**
 * Removes a project from the application without deleting the person's files. Returns the folder that a managed
 * workspace was moved to, for the Trash.
 */
export function removeProject(registry: ProjectRegistry, removedFolder: string, id: string) {
  return leave(registry, id, async (record) => {
    if (record.workspaceLocation === 'managed') return setAside(record, join(removedFolder, id))
    await removeLocalFiles(record)
    return undefined
  })
}

/** Deletes a project; a folder that the person chose stays. */
export async function deleteProject(
  registry: ProjectRegistry,
  id: string,
  { registrationOnly = false }: { registrationOnly?: boolean },
): Promise<ProjectRecord> {
  const record = registry.require(id)
  await leave(registry, id, async () => {
    if (record.workspaceLocation === 'external' && !registrationOnly) await removeLocalFiles(record)
  })
  return record
}

/** Queued behind all earlier changes, so that none of them writes into a folder being removed. */
async function leave<T>(
  registry: ProjectRegistry,
  id: string,
  release: (record: ProjectRecord) => Promise<T>,
) {
  registry.require(id)
  return registry.enqueue(id, async () => {
    const record = registry.require(id)
    const result = await release(record)
    await removeStorage(registry, record)
    registry.forget(id)
    return result
  })
}

/** Renamed first, so that a half-removed folder is never loaded as a project. */
async function removeStorage(registry: ProjectRegistry, { id, storagePath }: ProjectRecord) {
  const leaving = join(registry.storage, `${IMPORT_STAGING_PREFIX}${id}`)
  await replaceFile(storagePath, leaving)
  try {
    await rm(leaving, { recursive: true, maxRetries: 5, retryDelay: 100 })
  } catch (error) {
    await replaceFile(leaving, storagePath)
    throw error
  }
}

async function setAside({ name, workspacePath }: ProjectRecord, folder: string): Promise<string | undefined> {
  await mkdir(folder, { recursive: true })
  // An earlier removal may have got as far as the move: then the only copy is here.
  const earlier = await readdir(folder)
  let free = folderName(name)
  for (let n = 2; earlier.includes(free); n++) free = `${folderName(name)} ${n}`
  await moveEntry(workspacePath, join(folder, free)).catch((error) => {
    if (!isMissing(error)) throw error
  })

  const [kept, ...others] = await readdir(folder)
  if (kept === undefined) await rmdir(folder)
  else return others.length > 0 ? folder : join(folder, kept)
}

/** Removes the files that the folder held for this computer only. */
async function removeLocalFiles({ workspacePath }: ProjectRecord) {
  if (await realFolders(workspacePath, PROJECT_LOCAL_DIRECTORY))
    await rm(join(workspacePath, PROJECT_LOCAL_DIRECTORY), { recursive: true, force: true })
}
