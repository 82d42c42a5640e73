import { ApiError } from '../../client/api-error.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { saveServiceDownload } from '../../client/downloads.ts'
import { startPreview, stopPreview } from '../../client/requests/preview.ts'
import { deleteProject, renameProject } from '../../client/requests/projects.ts'
import { getWorkspaceVersion } from '../../client/workspace-versions.ts'
import { t } from '../../i18n/translate.ts'
import { refreshSidebarProjects, updateSidebarProject } from '../../sidebar/sidebar-projects.ts'
import { closeGuardRegistry } from '../../window/close-guard.ts'
import type { ProjectWindow } from '../window/project-window.ts'

/** Saves the whole project, or the game as a web page, to a file. */
export async function exportProject(window: ProjectWindow, kind: 'project' | 'web') {
  const { project } = window.conversation
  if (!project || window.state.exporting) return
  window.set({ exporting: kind })
  try {
    const version = getWorkspaceVersion(project.id)
    await window.savePanel?.()
    await closeGuardRegistry.flush()
    const suffix = kind === 'web' ? ` (${t('workspace.webBuildSuffix')})` : ''
    const fileName = `${project.name}${suffix}.zip`
    await saveServiceDownload(kind, project.id, fileName, kind === 'web' ? version : undefined)
  } catch (error) {
    window.report(error)
  } finally {
    window.set({ exporting: undefined })
  }
}

export async function rename(window: ProjectWindow, newName: string) {
  const name = newName.trim()
  const { project } = window.conversation
  if (!project || !name || name === project.name) return
  try {
    const renamed = await renameProject(project.id, name)
    window.dispatch({ type: 'project-updated', project: renamed })
    updateSidebarProject(renamed)
  } catch (error) {
    window.report(error)
  }
}

/** True when the project is gone. */
export async function removeProject(window: ProjectWindow): Promise<boolean> {
  try {
    await deleteProject(window.projectId)
  } catch (error) {
    window.report(error)
    return false
  }
  void refreshSidebarProjects().catch(() => {}) // the list is read again on the next page
  return true
}

export async function openProjectFolder(window: ProjectWindow) {
  try {
    await desktopBridge()?.openProjectFile?.(window.projectId, '.', 'default')
  } catch (error) {
    window.report(error)
  }
}

export async function restartGame(window: ProjectWindow, reinstall = false) {
  const { project } = window.conversation
  if (!project || project.preview.status === 'starting') return
  window.notice()
  try {
    await startPreview(project.id, reinstall)
  } catch (error) {
    const wasStopped = error instanceof ApiError && error.code === 'PREVIEW_CANCELLED'
    if (!wasStopped) window.report(error)
  }
}

export async function stopGame(window: ProjectWindow) {
  try {
    await stopPreview(window.projectId)
  } catch (error) {
    window.report(error)
  }
}

export function openWorkspaceFile(window: ProjectWindow, path: string) {
  const type = window.conversation.project?.type
  if (type === 'asset-canvas' || type === 'plugin') window.host.showPanel('code')
  window.set({ openFile: { path, id: (window.state.openFile?.id ?? 0) + 1 } })
}
