import { realpath } from 'node:fs/promises'
import type { ProjectPackageManager } from '#shared/core/contracts.ts'
import type { PreviewMode } from '#shared/preview/preview-settings.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { resolvePackageManager, resolvePackageManagerExecutable } from '../core/processes/package-manager.ts'
import { projectProcessEnvironment } from '../core/processes/project-environment.ts'
import { resolvePreviewWorkspace } from '../projects/startup-folder.ts'
import { previewDependencyDirectory } from './preview-launch.ts'

export interface PreviewConfiguration {
  mode?: PreviewMode
  manager?: ProjectPackageManager
  /** Why this package manager. */
  source?: string
  /** Why the preview couldn't run. */
  error?: string
}

/** What a preview would run with these settings. Installs and starts nothing, and never fails. */
export async function inspectPreviewConfiguration(project: ProjectRecord): Promise<PreviewConfiguration> {
  try {
    const { mode, runnable, error, absolutePath } = await resolvePreviewWorkspace(project)
    if (!runnable) return { mode, error }
    if (mode !== 'script') return { mode }

    const folder = await previewDependencyDirectory(await realpath(project.workspacePath), absolutePath)
    const { manager, source } = await resolvePackageManager(folder, project.packageManager)
    const problem = await resolvePackageManagerExecutable(
      manager,
      projectProcessEnvironment(process.env),
    ).then(
      () => undefined,
      (missing: Error) => missing.message,
    )
    return { mode, manager, source, ...(problem && { error: problem }) }
  } catch (error) {
    return { error: (error as Error).message }
  }
}
