import { RequestError } from './error-reply.ts'

/** The project that a route's address names. */
export function findProject<Project>(
  projects: { get(id: string): Project | undefined },
  { projectId }: { projectId: string },
): Project {
  const project = projects.get(projectId)
  if (!project) throw new RequestError(404, 'Project not found')
  return project
}
