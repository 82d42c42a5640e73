/*
 * Sends the requests that list, make, copy, import, change and remove projects, and those for
 * examples, game ideas, covers and logos. Most of the logic lies in removal: it goes through the
 * desktop bridge where that offers it and through the service otherwise, and only once the project
 * is gone are the other parts of the client told and its remembered traces dropped. Some answers
 * are reshaped on the way, such as listed names by `projectName` and examples by `inOwnLanguage`.
 */
import type { GameIdeaRequest } from '#shared/models/api.ts'
import type { AppearanceUpdate, CoverMode, RunSettings, NewProject } from '#shared/projects/api.ts'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import { inOwnLanguage } from '../../i18n/bundled-descriptions.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { ApiError, errorText } from '../api-error.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { missingText } from '../downloads.ts'
import { forgetLastProject } from '../general-preferences.ts'
import { notifyProjectRemoved } from '../project-changes.ts'
import { projectName } from '../project-name.ts'
import { ifNotFound, request, requestBytes } from '../request.ts'
import { forgetRewrites } from '../rewrite-keys.ts'
import { toModelRef } from './models.ts'
import './texts.ts'

export function postProject(fields: NewProject) {
  return request('POST /projects', { body: fields })
}

/** The type of project that a folder looks like. */
export function detectFolderProjectType(workspacePath: string) {
  return request('POST /projects/folder-type', { body: { workspacePath } })
}

/**
 * Only the list passes names through `projectName`. `getProject` returns the project just as the
 * service sent it.
 */
export async function listProjects() {
  const projects = await request('GET /projects')
  return projects.map((project) => ({ ...project, name: projectName(project) }))
}

export function getProject(projectId: string) {
  return request('GET /projects/:projectId', { params: { projectId } })
}

export function renameProject(projectId: string, name: string) {
  return request('PATCH /projects/:projectId', { params: { projectId }, body: { name } })
}

export function saveRunSettings(projectId: string, settings: RunSettings) {
  return request('PUT /projects/:projectId/settings/run', { params: { projectId }, body: settings })
}

/** Returns what the copy lacks, as a sentence. */
export async function duplicateProject(projectId: string): Promise<string | undefined> {
  const { leftOut } = await request('POST /projects/:projectId/duplicate', { params: { projectId } })
  return missingText(leftOut)
}

/** Whether a removed project's folder goes to the system's trash, from where the person can bring it back. */
export function canRemoveProjectOnDesktop(): boolean {
  // Asks for the method and not only for the bridge, since a bridge may lack it. `deleteProject`
  // decides by the same test, so the two must stay alike for the answer here to be true.
  return desktopBridge()?.removeProject !== undefined
}

/** Removes a project. Returns where its files are if they couldn't go to the system's trash, as a sentence. */
export async function deleteProject(projectId: string): Promise<string | undefined> {
  const bridge = desktopBridge()
  let filesLeft: string | undefined
  if (bridge?.removeProject) {
    // A failure here doesn't tell whether the project is still there, as it may concern only the
    // files. The service is asked: if the project is gone, the message becomes the return value,
    // and if not, the error is thrown and nothing below runs.
    await bridge.removeProject(projectId).catch(async (failure: unknown) => {
      const error = cleanBridgeError(failure)
      if (!(await isProjectGone(projectId))) throw error
      filesLeft = error.message
    })
  } else {
    await request('DELETE /projects/:projectId', { params: { projectId } })
  }
  // Reached only when the project was removed, even if its files were left behind. Forgetting it
  // any earlier would lose its traces although a failed removal keeps the project.
  notifyProjectRemoved(projectId)
  forgetLastProject(projectId)
  forgetRewrites(projectId)
  return filesLeft
}

/**
 * Only a 404 counts as gone. Any other failure, such as a lost connection, gives `false`, so that
 * the removal is reported as failed when nobody can tell.
 */
function isProjectGone(projectId: string): Promise<boolean> {
  return getProject(projectId).then(
    () => false,
    (error: unknown) => error instanceof ApiError && error.status === 404,
  )
}

/** The shell's own sentence, without what its transport puts before it. */
export function cleanBridgeError(error: unknown): Error {
  // "Error invoking remote method 'remove': Error: The disk is full" becomes "The disk is full". A
  // message without that beginning stays as it is, and the first error is kept as the cause.
  const message = errorText(error)
  return new Error(message.replace(/^Error invoking remote method '[^']*': (?:Error: )?/, ''), {
    cause: error,
  })
}

export function uploadProjectArchive(file: File) {
  return request('POST /projects/import', {
    query: { name: archiveProjectName(file.name) },
    body: file,
    headers: { 'content-type': PROJECT_ARCHIVE_CONTENT_TYPE },
  })
}

const MAX_NAME_LENGTH = 255

/** The project's name in the file name of an archive that was saved in either language. */
export function archiveProjectName(fileName: string): string {
  // Takes off one ending in any case: "Maze.ZIP" gives "Maze", and "Maze.zip.zip" gives
  // "Maze.zip".
  const name = fileName.replace(/\.zip$/i, '')
  // Both languages are tried, whatever the current one is, because the archive may come from
  // someone who uses the other. The space and the parentheses belong to the suffix.
  const suffix = (['en', 'zh-CN'] as const)
    .map((lng) => ` (${t('canvasSettings.projectFileSuffix', { lng })})`)
    .find((each) => name.endsWith(each))
  // The end is counted from the length because without a suffix `slice(0, -0)` would return an
  // empty name. The limit applies last, so a suffix is found even at the end of a very long name.
  return name.slice(0, name.length - (suffix?.length ?? 0)).slice(0, MAX_NAME_LENGTH)
}

export async function listExamples() {
  return (await request('GET /examples')).map(inOwnLanguage)
}

export function playExample(exampleId: string) {
  return request('POST /examples/:exampleId/play', { params: { exampleId } })
}

export function getExampleCover(exampleId: string) {
  // A rejection is handed to `ifNotFound`, which settles what the caller gets. The project's cover
  // and logo are fetched in the same way.
  return requestBytes('GET /examples/:exampleId/cover', { params: { exampleId } }).catch(ifNotFound)
}

const MAX_AVOIDED_IDEA = 2000

/**
 * The caller can't pass a locale, as it is filled in here. Without a model or an idea to avoid,
 * those fields stay undefined, and of a longer idea only the first 2000 characters are sent.
 */
export async function suggestGameIdea({
  type,
  model,
  avoid,
}: Omit<GameIdeaRequest, 'locale'>): Promise<string> {
  const body = {
    type,
    locale: currentLanguage,
    model: model && toModelRef(model),
    avoid: avoid?.slice(0, MAX_AVOIDED_IDEA),
  }
  return (await request('POST /ideas/game', { body })).idea
}

const WEBP = { 'content-type': 'image/webp' }

export function getProjectCover(projectId: string) {
  return requestBytes('GET /projects/:projectId/cover', { params: { projectId } }).catch(ifNotFound)
}

export function getProjectCoverState(projectId: string) {
  return request('GET /projects/:projectId/cover/state', { params: { projectId } })
}

/** "auto" is a picture that the interface took of the running game. */
export function uploadProjectCover(projectId: string, webp: Blob, source: CoverMode = 'custom') {
  // Only "auto" is named in the query. For any other mode, the default "custom" included, the
  // parameter is left out.
  return request('PUT /projects/:projectId/cover', {
    params: { projectId },
    query: { source: source === 'auto' ? source : undefined },
    body: webp,
    headers: WEBP,
  })
}

export function setProjectCoverState(projectId: string, mode: CoverMode) {
  return request('PUT /projects/:projectId/cover/state', { params: { projectId }, body: { mode } })
}

export function setProjectAppearance(projectId: string, appearance: AppearanceUpdate) {
  return request('PUT /projects/:projectId/appearance', { params: { projectId }, body: appearance })
}

export function getProjectLogo(projectId: string) {
  return requestBytes('GET /projects/:projectId/logo', { params: { projectId } }).catch(ifNotFound)
}

/** Without an image the logo goes away. */
export function setProjectLogo(projectId: string, webp?: Blob) {
  const params = { projectId }
  // The presence of the image picks the method on the same path, so leaving out the argument
  // deletes the logo and doesn't merely skip the upload.
  return webp
    ? request('PUT /projects/:projectId/logo', { params, body: webp, headers: WEBP })
    : request('DELETE /projects/:projectId/logo', { params })
}
