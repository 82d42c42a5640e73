/*
 * Fills the project registry from the storage folder when the service starts. Leftovers of
 * interrupted imports are sent for removal in the background, and the project folders are read
 * with limited concurrency, brought up to date, rewritten where needed and turned into records. A
 * project that fails is reported and left out, while the others carry on. Registration begins
 * after the whole batch has settled.
 */
import { lstatSync, statSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { PROJECT_DATA_DIRECTORY } from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { mapConcurrent } from '../../core/map-concurrent.ts'
import { ProjectSettingsUnknownError } from '../errors.ts'
import { migrateProjectLayout } from '../legacy/layout-migration.ts'
import type { ProjectCovers } from '../project-covers.ts'
import { hideLocalFiles } from '../records/folder-settings.ts'
import { projectState, workspaceOf } from '../records/metadata.ts'
import { readProject, writeProject, type SettingsLocation } from '../records/record-file.ts'
import { isRunnableStartupWorkspace } from '../startup-folder.ts'
import { IMPORT_STAGING_PREFIX } from './creation.ts'
import { recoverRemovals } from './entry-removal.ts'
import type { ProjectRegistry } from './registry.ts'

const PROJECT_LOAD_CONCURRENCY = 8
const PROJECT_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** Told about a file or folder that can't be used; the rest goes on without it. */
export type OnLoadProblem = (path: string, cause: unknown, message: string) => void

/** Registers every project of the storage folder. One that can't be read is left as it is and reported. */
export async function loadProjects(
  registry: ProjectRegistry,
  covers: ProjectCovers,
  onProblem: OnLoadProblem,
) {
  await mkdir(registry.storage, { recursive: true })
  const entries = await readdir(registry.storage, { withFileTypes: true })
  for (const { name } of entries)
    if (name.startsWith(IMPORT_STAGING_PREFIX)) removeInBackground(join(registry.storage, name))

  // Plain files and folders whose name isn't a UUID of version 1 to 5 are passed over without a
  // report.
  const ids = entries.filter((entry) => entry.isDirectory() && PROJECT_ID.test(entry.name))
  const projects = await mapConcurrent(ids, PROJECT_LOAD_CONCURRENCY, async ({ name: id }) => {
    try {
      return await loadProject(id, registry, covers, onProblem)
    } catch (error) {
      onProblem(join(registry.storage, id), error, 'Could not load project; skipped during startup')
      return undefined
    }
  })
  // `undefined` entries are the projects that failed above and were already reported.
  for (const project of projects) if (project) registry.register(project.record, project.settingsLocation)
}

/** An interrupted import can leave gigabytes, so the start doesn't wait for their removal. */
function removeInBackground(folder: string) {
  // `force` accepts a folder that is already gone. The empty catch keeps a failed removal from
  // becoming an unhandled rejection; the next start finds the folder by its prefix again.
  rm(folder, { recursive: true, force: true }).catch(() => {})
}

/** What only looks is synchronous: nothing else runs yet, and with hundreds of projects each promise would be felt. */
async function loadProject(
  id: string,
  registry: ProjectRegistry,
  covers: ProjectCovers,
  onProblem: OnLoadProblem,
): Promise<{ record: ProjectRecord; settingsLocation: SettingsLocation }> {
  const storagePath = join(registry.storage, id)
  const { mtime } = statSync(storagePath)
  // Taken before the steps below write anything, since a change inside the folder can move its
  // modification time.
  const fallbackUpdatedAt = mtime.toISOString()
  const stored = await readProject({ storagePath, id, fallbackUpdatedAt, library: registry.library })
  const { metadata, needsRewrite, problem } = stored
  const hasMigratedDefaults = registry.migrateMediaDefaults(metadata)

  const workspacePath = workspaceOf(metadata, storagePath)
  // `lstatSync` doesn't follow links, so a symbolic link counts as unavailable, just like a
  // missing folder. Other errors, such as a denied permission, throw and make `loadProjects` skip
  // the project.
  const workspaceAvailable = lstatSync(workspacePath, { throwIfNoEntry: false })?.isDirectory() ?? false
  if (workspaceAvailable) {
    const report = (error: unknown) =>
      onProblem(storagePath, error, "Could not bring the project's folder up to date")
    // Each step has its own catch, so a failure is reported and the next step still runs.
    await covers.migrate(storagePath, join(workspacePath, PROJECT_DATA_DIRECTORY)).catch(report)
    await migrateProjectLayout(workspacePath).catch(report)
    await hideLocalFiles(workspacePath).catch(report)
    await recoverRemovals({ storagePath, workspacePath }).catch(report)
  }

  let { settingsLocation } = stored
  // The location that the write returns replaces the one that was read, and is what gets checked
  // below and registered.
  if (needsRewrite || settingsLocation === 'pending' || hasMigratedDefaults)
    settingsLocation = await writeProject({ storagePath, workspacePath, metadata, settingsLocation })
  // This lands in the catch of `loadProjects`, so the project is skipped. An unknown location
  // without migrated defaults is let through.
  if (hasMigratedDefaults && settingsLocation === 'unknown') throw new ProjectSettingsUnknownError()

  const runnable = await isRunnableStartupWorkspace({ ...metadata, workspacePath })
  const record = projectState(metadata, { storagePath, runnable, workspaceAvailable })
  // A problem found while reading doesn't drop the project: it stays in the list, with its preview
  // showing the error.
  if (problem !== undefined) {
    onProblem(storagePath, new Error(problem), "Could not bring the project's folder up to date")
    record.preview = { status: 'error', error: problem }
  }
  return { record, settingsLocation }
}
