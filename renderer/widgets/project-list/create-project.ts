import type { NewProject } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { postProject } from '../../client/requests/projects.ts'
import { seedWorkspaceLayout } from '../panel-layout/workspace-layout.ts'

/** Creates a project and stores its first panel layout. */
export async function createProject(fields: NewProject = {}): Promise<ProjectRecord> {
  const project = await postProject(fields)
  seedWorkspaceLayout(project)
  return project
}
