import type { SkillInstallSource, SkillList, SkillTarget } from '#shared/skills/api.ts'
import { inOwnLanguage } from '../../i18n/bundled-descriptions.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { request, requestBytes } from '../request.ts'

// The installed Skills, and the market that others come from.

/** An installed Skill, by its place and its name. */
export interface SkillReference extends SkillTarget {
  name: string
}

/** The Skills for every project, and those of each project. */
export function listSkillLibrary() {
  return request('GET /skills', { query: { projects: 'all' } }).then(described)
}

export function listProjectSkills(projectId: string) {
  return request('GET /skills', { query: { project: projectId } }).then(described)
}

/** The Skills that come with the application are installed for every project. */
function described<List extends Pick<SkillList, 'global'>>(list: List): List {
  return { ...list, global: list.global.map(inOwnLanguage) }
}

export function inspectSkillSource(source: SkillInstallSource, target: SkillTarget) {
  return request('POST /skills/inspect', { body: { source, ...target } })
}

interface InstallOptions {
  /** Only these of the source's Skills. */
  names?: string[]
  /** Also over Skills of the same name. */
  replace?: boolean
}

export function installSkillSource(
  source: SkillInstallSource,
  target: SkillTarget,
  options: InstallOptions = {},
) {
  return request('POST /skills', { body: { source, ...target, ...options } })
}

export function inspectSkillArchive(file: File, target: SkillTarget) {
  return request('POST /skills/archive/inspect', { query: { ...target, name: file.name }, ...zip(file) })
}

export function installSkillArchive(
  file: File,
  target: SkillTarget,
  { names, replace }: InstallOptions = {},
) {
  return request('POST /skills/archive', {
    query: { ...target, name: file.name, replace: replace ? 'true' : undefined, names },
    ...zip(file),
  })
}

export function deleteSkill({ scope, name, project }: SkillReference) {
  return request('DELETE /skills/:scope/:name', { params: { scope, name }, query: { project } })
}

export function deleteSkills(names: string[], { scope, project }: SkillTarget) {
  return request('POST /skills/remove', { body: { names, scope, project } })
}

/** From every project into `project`, or from that one to every project. */
export function moveSkill({ scope, name }: SkillReference, project: string) {
  return request('POST /skills/:scope/:name/move', { params: { scope, name }, body: { project } })
}

/** Turns a Skill that is there for every project on or off in one of them. */
export function setProjectSkill(projectId: string, name: string, on: boolean) {
  return request('PUT /projects/:projectId/skills/:name', { params: { projectId, name }, body: { on } })
}

export function listSkillFiles({ scope, name, project }: SkillReference) {
  return request('GET /skills/:scope/:name/files', { params: { scope, name }, query: { project } })
}

export function getSkillFile({ scope, name, project }: SkillReference, path: string, signal?: AbortSignal) {
  return requestBytes('GET /skills/:scope/:name/file', {
    params: { scope, name },
    query: { path, project },
    signal,
  })
}

export function getSkillMarket() {
  return request('GET /skills/market', { query: { locale: currentLanguage } })
}

export function getSkillMarketAsset(path: string, signal?: AbortSignal) {
  return requestBytes('GET /skills/market/asset', { query: { path }, signal })
}

export function installMarketSkill(name: string, target: SkillTarget, replace = false) {
  return request('POST /skills/market/install', {
    body: { name, ...target, replace: replace || undefined },
  })
}

/** `confirmed` when the person agreed to lose their own changes to the Skill's files. */
export function updateMarketSkill({ scope, name, project }: SkillReference, confirmed = false) {
  return request('POST /skills/market/update', {
    body: { name, scope, project, confirmed: confirmed || undefined },
  })
}

export function listSkillUpdates() {
  return request('GET /skills/market/updates')
}

function zip(file: File) {
  return { body: file, headers: { 'content-type': 'application/zip' } }
}
