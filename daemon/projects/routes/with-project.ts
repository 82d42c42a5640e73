import { existsSync } from 'node:fs'
import { withCode } from '#shared/core/known-errors.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'

/** Runs `work` on the project that a route names. If it fails because the project's folder is gone, says so with 409. */
export async function withProject<Result>(
  projects: { get(id: string): ProjectRecord | undefined },
  params: { projectId: string },
  work: (project: ProjectRecord) => Promise<Result>,
): Promise<Result> {
  const project = findProject(projects, params)
  try {
    return await work(project)
  } catch (error) {
    if (!isMissing(error) || existsSync(project.workspacePath)) throw error
    throw withCode(
      'project_folder_missing',
      new RequestError(409, 'The project folder is not available.', {}, { cause: error }),
    )
  }
}
