import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { withCode } from '#shared/core/known-errors.ts'
import { countText, sizeText } from '#shared/core/limit-text.ts'
import { PROJECT_ARCHIVE_MAX_BYTES, PROJECT_ARCHIVE_MAX_ENTRIES } from '#shared/projects/project-archive.ts'
import { projectSettings, projectSettingsFileText } from '#shared/projects/project-archive.ts'
import { AUTOMATIC_COVER_FILE, PROJECT_LOCAL_DIRECTORY } from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { stopFlag, Threads } from '../../core/threads.ts'
import { leftOutNames } from '../left-out.ts'
import { DEFAULT_LIMITS, ProjectArchiveError, type ArchiveLimits } from './archive-error.ts'
import type { PackWork } from './pack-thread.ts'

interface ExportedProject {
  archive: Readable
  /** Names what the account may not read. */
  leftOut?: string
}

const threads = new Threads<PackWork>(new URL('pack-thread.ts', import.meta.url))

/**
 * Packs a project's folder, without the files that belong to this computer. The archive is written completely before
 * its stream is returned, so failures surface here. It is deleted when the stream closes.
 */
export async function exportProjectArchive(
  project: ProjectRecord,
  { limits = DEFAULT_LIMITS, signal }: { limits?: ArchiveLimits; signal?: AbortSignal } = {},
): Promise<ExportedProject> {
  const { workspacePath: workspace, workspaceAvailable } = project
  // The folder may have gone since the projects were loaded.
  if (!workspaceAvailable || !(await stat(workspace).catch(() => undefined))?.isDirectory())
    throw withCode(
      'project_folder_missing',
      new ProjectArchiveError('The project folder is not available.', 409),
    )

  const settings = projectSettingsFileText(projectSettings(project))
  const extraFiles = (await hasAutomaticCover(workspace)) ? [AUTOMATIC_COVER_FILE] : []
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-project-export-'))
  const stop = stopFlag(signal)
  try {
    signal?.throwIfAborted()
    const archive = join(folder, 'project.zip')
    const result = await threads.run('pack', { workspace, settings, extraFiles, archive, limits, stop })
    if (result === 'stopped') throw signal!.reason
    signal?.throwIfAborted()
    if (result === 'too-large') {
      throw withCode(
        'project_too_large',
        new ProjectArchiveError(
          `This project is too large to export: a project archive holds up to ${countText(PROJECT_ARCHIVE_MAX_ENTRIES)} files and ${sizeText(PROJECT_ARCHIVE_MAX_BYTES)}.`,
          409,
        ),
      )
    }
    const stream = createReadStream(archive)
    stream.once('close', () => void rm(folder, { recursive: true, force: true }).catch(() => {}))
    await once(stream, 'open')
    return { archive: stream, leftOut: leftOutNames(result.leftOut) }
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}

async function hasAutomaticCover(workspace: string) {
  if (!(await realFolders(workspace, PROJECT_LOCAL_DIRECTORY))) return false
  return (await entryStatus(join(workspace, AUTOMATIC_COVER_FILE)))?.isFile() ?? false
}
