import type { ProjectPackageManager, ProjectTypeId } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { PreviewSettings } from '#shared/preview/preview-settings.ts'
import type { ProjectAppearance } from '#shared/projects/project-appearance.ts'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { errorText } from '../api-error.ts'
import { apiRequest } from '../api-request.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { forgetLastProject } from '../general-preferences.ts'
import { notifyProjectRemoved } from '../project-changes.ts'
import { getBytesIfAny, json, query, requestDirect, route } from '../route.ts'
import { workspaceWriteHeaders } from '../service-connection.ts'
import { toModelRef } from './models.ts'
import './texts.ts'

export interface NewProject {
  name?: string
  type?: ProjectTypeId
  exampleId?: string
  /** An existing folder, which may already be a project's. */
  workspacePath?: string
  pluginId?: string
  /** A plugin's type, "publisher/name:type". */
  projectType?: string
}

export function postProject(fields: NewProject): Promise<ProjectRecord> {
  return apiRequest('/projects', json('POST', fields))
}

/** The type of project that a folder looks like. */
export function detectFolderProjectType(workspacePath: string): Promise<{ type?: string }> {
  return apiRequest('/projects/folder-type', json('POST', { workspacePath }))
}

export function listProjects(): Promise<ProjectRecord[]> {
  return apiRequest('/projects')
}

export function getProject(projectId: string): Promise<ProjectRecord> {
  return apiRequest(route`/projects/${projectId}`)
}

export function renameProject(projectId: string, name: string): Promise<ProjectRecord> {
  return apiRequest(route`/projects/${projectId}`, json('PATCH', { name }))
}

export interface RunSettings extends PreviewSettings {
  webPreviewEnabled?: boolean
  startupDirectory?: string
  startupScript?: string
  packageManager?: ProjectPackageManager
  previewPath?: string
  previewViewport?: string
}

export function saveRunSettings(projectId: string, settings: RunSettings): Promise<ProjectRecord> {
  return apiRequest(route`/projects/${projectId}/settings/run`, json('PUT', settings))
}

export function duplicateProject(projectId: string): Promise<ProjectRecord> {
  return apiRequest(route`/projects/${projectId}/duplicate`, { method: 'POST' })
}

/** Whether a removed project's folder goes to the system's trash, from where the person can bring it back. */
export function canRemoveProjectOnDesktop(): boolean {
  return desktopBridge()?.removeProject !== undefined
}

export async function deleteProject(projectId: string): Promise<void> {
  const bridge = desktopBridge()
  if (bridge?.removeProject) {
    await bridge.removeProject(projectId).catch((error: unknown) => {
      throw cleanBridgeError(error)
    })
  } else {
    await apiRequest(route`/projects/${projectId}`, { method: 'DELETE' })
  }
  notifyProjectRemoved(projectId)
  forgetLastProject(projectId)
}

/** The shell's own sentence, without what its transport puts before it. */
export function cleanBridgeError(error: unknown): Error {
  const message = errorText(error)
  return new Error(message.replace(/^Error invoking remote method '[^']*': (?:Error: )?/, ''), {
    cause: error,
  })
}

export async function uploadProjectArchive(file: File): Promise<ProjectRecord> {
  const path = `/projects/import${query({ name: archiveProjectName(file.name) })}`
  const headers = { 'content-type': PROJECT_ARCHIVE_CONTENT_TYPE }
  return (await requestDirect(path, { method: 'POST', body: file, headers })).json()
}

const MAX_NAME_LENGTH = 255

/** The project's name in the file name of an archive that was saved in either language. */
export function archiveProjectName(fileName: string): string {
  const name = fileName.replace(/\.zip$/i, '')
  const suffix = (['en', 'zh-CN'] as const)
    .map((lng) => ` (${t('canvasSettings.projectFileSuffix', { lng })})`)
    .find((each) => name.endsWith(each))
  return name.slice(0, name.length - (suffix?.length ?? 0)).slice(0, MAX_NAME_LENGTH)
}

export interface ExampleProject {
  id: string
  type: ProjectTypeId
  name: string
  description: string
}

export function listExamples(): Promise<ExampleProject[]> {
  return apiRequest('/examples')
}

export function playExample(exampleId: string): Promise<{ url: string }> {
  return apiRequest(route`/examples/${exampleId}/play`, { method: 'POST' })
}

export function getExampleCover(exampleId: string): Promise<Blob | undefined> {
  return getBytesIfAny(route`/examples/${exampleId}/cover`)
}

const MAX_AVOIDED_IDEA = 2000

interface IdeaRequest {
  type: ProjectTypeId
  model?: ModelRef
  /** An idea that must not come again. */
  avoid?: string
}

export async function suggestGameIdea({ type, model, avoid }: IdeaRequest): Promise<string> {
  const body = {
    type,
    locale: currentLanguage,
    model: model && toModelRef(model),
    avoid: avoid?.slice(0, MAX_AVOIDED_IDEA),
  }
  return (await apiRequest<{ idea: string }>('/ideas/game', json('POST', body))).idea
}

/** "auto": the cover follows the game. */
export type CoverMode = 'auto' | 'custom'

export function getProjectCover(projectId: string): Promise<Blob | undefined> {
  return getBytesIfAny(route`/projects/${projectId}/cover`)
}

export function getProjectCoverState(projectId: string): Promise<{ mode: CoverMode }> {
  return apiRequest(route`/projects/${projectId}/cover/state`)
}

/** "auto" is a picture that the interface took of the running game. */
export async function uploadProjectCover(
  projectId: string,
  webp: Blob,
  source: 'auto' | 'custom' = 'custom',
): Promise<void> {
  const path = route`/projects/${projectId}/cover` + query({ source: source === 'auto' && source })
  await requestDirect(path, {
    method: 'PUT',
    body: webp,
    headers: { 'content-type': 'image/webp', ...workspaceWriteHeaders(projectId) },
  })
}

export function setProjectCoverState(projectId: string, mode: CoverMode): Promise<void> {
  return apiRequest(route`/projects/${projectId}/cover/state`, json('PUT', { mode }))
}

export function setProjectAppearance(
  projectId: string,
  appearance: ProjectAppearance,
): Promise<ProjectRecord> {
  return apiRequest(route`/projects/${projectId}/appearance`, json('PUT', appearance))
}

export function getProjectLogo(projectId: string): Promise<Blob | undefined> {
  return getBytesIfAny(route`/projects/${projectId}/logo`)
}

/** Without an image the logo goes away. */
export async function setProjectLogo(projectId: string, webp?: Blob): Promise<ProjectRecord> {
  const path = route`/projects/${projectId}/logo`
  const access = workspaceWriteHeaders(projectId)
  const response = await requestDirect(
    path,
    webp
      ? { method: 'PUT', body: webp, headers: { 'content-type': 'image/webp', ...access } }
      : { method: 'DELETE', headers: access },
  )
  return response.json()
}
