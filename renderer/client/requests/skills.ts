import { currentLanguage } from '../../i18n/language.ts'
import { apiRequest } from '../api-request.ts'
import { getBytes, json, query, route, upload } from '../route.ts'

/** Where a skill is put: the person's library, or one project. */
export type SkillTarget = { scope: 'global' } | { scope: 'project'; project: string }
export interface SkillReference {
  scope: SkillTarget['scope']
  name: string
}

/** The library's skills and those of every project. */
export function listSkillLibrary(): Promise<unknown> {
  return apiRequest(`/skills${query({ projects: 'all' })}`)
}

export function listProjectSkills(projectId: string): Promise<unknown> {
  return apiRequest(`/skills${query({ project: projectId })}`)
}

export function inspectSkillSource(source: unknown, target: SkillTarget): Promise<unknown> {
  return apiRequest('/skills/inspect', json('POST', { source, ...target }))
}

interface InstallOptions {
  /** Only these of the source's skills. */
  names?: readonly string[]
  /** Also over skills of the same name. */
  replace?: boolean
}

export function installSkillSource(
  source: unknown,
  target: SkillTarget,
  options: InstallOptions = {},
): Promise<unknown> {
  return apiRequest('/skills', json('POST', { source, ...target, ...options }))
}

export function inspectSkillArchive(file: File, target: SkillTarget): Promise<unknown> {
  const path = `/skills/archive/inspect${skillArchiveQuery(file, target)}`
  return apiRequest(path, upload('POST', file, 'application/zip'))
}

export function installSkillArchive(
  file: File,
  target: SkillTarget,
  options: InstallOptions = {},
): Promise<unknown> {
  const path = `/skills/archive${skillArchiveQuery(file, target, options)}`
  return apiRequest(path, upload('POST', file, 'application/zip'))
}

/** A project's skill needs the project's id. */
export function deleteSkill(reference: SkillReference, projectId?: string): Promise<unknown> {
  return apiRequest(skillPath(reference) + query({ project: projectId }), { method: 'DELETE' })
}

export function moveSkill(reference: SkillReference, project: string): Promise<unknown> {
  return apiRequest(`${skillPath(reference)}/move`, json('POST', { project }))
}

export function setProjectSkill(projectId: string, name: string, on: boolean): Promise<unknown> {
  return apiRequest(route`/projects/${projectId}/skills/${name}`, json('PUT', { on }))
}

export function listSkillFiles(reference: SkillReference, projectId?: string): Promise<unknown> {
  return apiRequest(`${skillPath(reference)}/files${query({ project: projectId })}`)
}

export function getSkillFile(
  reference: SkillReference,
  projectId: string | undefined,
  path: string,
  signal?: AbortSignal,
): Promise<Blob> {
  return getBytes(`${skillPath(reference)}/file${query({ path, project: projectId })}`, signal)
}

export function getSkillMarket(): Promise<unknown> {
  return apiRequest(`/skills/market${query({ locale: currentLanguage })}`)
}

export function getSkillMarketAsset(path: string, signal?: AbortSignal): Promise<Blob> {
  return getBytes(`/skills/market/asset${query({ path })}`, signal)
}

export function installMarketSkill(name: string, target: SkillTarget, replace = false): Promise<unknown> {
  return apiRequest(
    '/skills/market/install',
    json('POST', { name, ...target, replace: replace || undefined }),
  )
}

/** Confirmed when the person agreed to lose their own changes of the skill. */
export function updateMarketSkill(name: string, target: SkillTarget, confirmed = false): Promise<unknown> {
  const body = { name, ...target, confirmed: confirmed || undefined }
  return apiRequest('/skills/market/update', json('POST', body))
}

export function listSkillUpdates(): Promise<unknown> {
  return apiRequest('/skills/market/updates')
}

function skillPath({ scope, name }: SkillReference) {
  return route`/skills/${scope}/${name}`
}

function skillArchiveQuery(
  file: File,
  target: SkillTarget,
  { replace = false, names = [] }: InstallOptions = {},
) {
  const project = target.scope === 'project' && target.project
  const chosen = names.map((name) => `&names=${encodeURIComponent(name)}`).join('')
  return query({ scope: target.scope, name: file.name, project, replace: replace && 'true' }) + chosen
}
