import { CORE_PROJECT_TYPES } from '#shared/projects/project-file.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { SkillTarget } from '#shared/skills/api.ts'
import { projectFolderKey } from '../projects/project-file.ts'
import { SkillLibraryError, type SkillPlace } from './library/places.ts'

export interface Projects {
  get(id: string): ProjectRecord | undefined
  list(): ProjectRecord[]
}

export function knownProject(projects: Projects, id: string): ProjectRecord {
  const project = projects.get(id)
  if (!project) throw new SkillLibraryError('There is no such project.', 404)
  return project
}

/** The place that a request names. */
export async function skillPlace(projects: Projects, { scope, project }: SkillTarget): Promise<SkillPlace> {
  if (scope === 'global') return { scope }
  if (project === undefined) throw new SkillLibraryError('Name the project.')
  return { scope, folder: await projectFolderKey(knownProject(projects, project).workspacePath) }
}

/** The projects that may have Skills of their own. A Plugin Builder draft keeps its Skills in the plugin. */
export function skillProjects(projects: Projects): ProjectRecord[] {
  return projects.list().filter(({ type }) => type !== 'plugin')
}

/** The type that a project's file gets when the project has none yet. */
export function coreType({ type }: ProjectRecord): string {
  return CORE_PROJECT_TYPES.find((core) => core === type) ?? 'general'
}
