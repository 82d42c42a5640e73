import { realpath } from 'node:fs/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import type { PreviewConfiguration } from '#shared/preview/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { resolvePackageManager, resolvePackageManagerExecutable } from '../core/processes/package-manager.ts'
import { projectProcessEnvironment } from '../core/processes/project-environment.ts'
import { resolvePreviewWorkspace } from '../projects/startup-folder.ts'
import { previewDependencyDirectory } from './preview-launch.ts'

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
    return { error: errorMessage(error) }
  }
}
