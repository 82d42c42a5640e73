import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'

export function findProject(
  projects: { get(id: string): ProjectRecord | undefined },
  { projectId }: { projectId: string },
): ProjectRecord {
  const project = projects.get(projectId)
  if (!project) throw new RequestError(404, 'Project not found')
  return project
}
