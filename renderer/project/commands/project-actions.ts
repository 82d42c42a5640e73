/*
 * Carries out the commands that concern a project as a whole: export, rename, removal, its preview
 * and the opening of its files. Failed requests are reported through the window or replaced by a
 * default, so callers needn't catch them. An export and its cancellation meet only in the
 * `exporting` state, which goes from the kind, possibly through `cancelling`, back to undefined.
 */
import type { PublishContents } from '#shared/publish/published-game.ts'
import { ApiError } from '../../client/api-error.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { saveServiceDownload, savesToDownloads } from '../../client/downloads.ts'
import { projectName } from '../../client/project-name.ts'
import { stopPluginCommand } from '../../client/requests/plugin-pages.ts'
import { startPreview, stopPreview } from '../../client/requests/preview.ts'
import { deleteProject, renameProject } from '../../client/requests/projects.ts'
import { cancelPublishing, getPublishContents } from '../../client/requests/publishing.ts'
import { getWorkspaceVersion } from '../../client/workspace-versions.ts'
import { t } from '../../i18n/translate.ts'
import { refreshSidebarProjects, updateSidebarProject } from '../../shell/sidebar/sidebar-projects.ts'
import { closeGuardRegistry } from '../../shell/window/close-guard.ts'
import { reportBuild } from '../publishing/build-failed-dialog.tsx'
import type { ProjectWindow } from '../window/project-window.ts'
import '../../widgets/publishing/texts.ts'
import '../frame/texts.ts'

/** Saves the whole project, or the game as a web page, to a file. */
export async function exportProject(projectWindow: ProjectWindow, kind: 'project' | 'web') {
  const { project } = projectWindow.conversation
  if (!project || projectWindow.state.exporting) return
  projectWindow.set({ exporting: kind })
  // A function, not a value, since `cancelExport` can change the state during any of the awaits
  // below.
  const isCancelled = () => projectWindow.state.exporting === 'cancelling'
  try {
    const version = getWorkspaceVersion(project.id)
    await projectWindow.savePanel?.()
    // Pending edits are written before the export begins. A cancel that comes meanwhile is noticed
    // on the next line, before any download is requested.
    await closeGuardRegistry.flush()
    if (isCancelled()) return
    const suffix = kind === 'web' ? ` (${t('workspace.webBuildSuffix')})` : ''
    const fileName = `${projectName(project)}${suffix}.zip`
    const running = t('workspace.exporting', { fileName })
    // The catch sits inside the followed work, so a cancelled export resolves to undefined and
    // `followWork` doesn't see it fail. The check for `saved` then ends the function without a
    // toast.
    const saved = await projectWindow.host.followWork({ subject: fileName, running }, () =>
      saveServiceDownload(kind, project.id, fileName, kind === 'web' ? version : undefined).catch((error) => {
        if (isCancelled()) return undefined
        throw error
      }),
    )
    if (!saved) return
    // The application's window shows no downloads of its own.
    const title = savesToDownloads() ? 'workspace.exportedToDownloads' : 'workspace.exported'
    const toast = { title: t(title, { fileName }), tone: 'success' } as const
    const { missing } = saved
    // The later `tone` overrides the `success` spread in from `toast`. What is missing matters
    // more than how the file opens, so this comes before the limits are asked for.
    if (missing)
      return projectWindow.host.toast({ ...toast, description: missing, tone: 'warning', stays: true })
    // Only a web build is played from where it is put, so a project export needs no word on
    // limits.
    if (kind === 'project') return projectWindow.host.toast(toast)
    const { opensFromFolder } = await noticeLimits(projectWindow)
    projectWindow.host.toast({
      ...toast,
      description: t(opensFromFolder ? 'workspace.opensFromFolder' : 'workspace.opensFromServer'),
      stays: true,
    })
  } catch (error) {
    if (!isCancelled()) reportBuild(projectWindow, error)
  } finally {
    // Clears `cancelling` too, without which the check at the top would refuse the next export.
    projectWindow.set({ exporting: undefined })
  }
}

/** Ends the export of the game as a web page. */
export async function cancelExport(projectWindow: ProjectWindow) {
  // Set before the request, so that the error a stopped build causes in `exportProject` already
  // counts as a cancel. That function resets the state when it ends, even if this request fails.
  projectWindow.set({ exporting: 'cancelling' })
  await cancelPublishing(projectWindow.projectId).catch((error) => projectWindow.report(error))
}

/** Says of a build that leaves this computer where it can't be played. */
export async function noticeLimits(projectWindow: ProjectWindow): Promise<Partial<PublishContents>> {
  // When the contents can't be read, the empty object leads to no notice, and `exportProject`
  // falls back to the text about opening from a server.
  const contents: Partial<PublishContents> = await getPublishContents(projectWindow.projectId).catch(
    () => ({}),
  )
  const { hasLocalRooms, rootAddress, hasPathRoutes } = contents
  // At most one notice appears: a required address comes before path routes, and those before
  // local rooms.
  if (rootAddress) projectWindow.notice(t('workspace.exportedForRoot', { ...rootAddress }))
  else if (hasPathRoutes) projectWindow.notice(t('publish.pathRoutes'))
  else if (hasLocalRooms) projectWindow.notice(t('workspace.exportedLocalRooms'))
  return contents
}

/** True once the service has begun to stop it. */
export async function stopCommand(projectWindow: ProjectWindow, id: string): Promise<boolean> {
  try {
    await stopPluginCommand(projectWindow.projectId, id)
    return true
  } catch (error) {
    projectWindow.report(error)
    return false
  }
}

export async function rename(projectWindow: ProjectWindow, newName: string) {
  const name = newName.trim()
  const { project } = projectWindow.conversation
  // An empty or unchanged name ends here without a request. `"  Maze "` is trimmed first, so it
  // equals `Maze`.
  if (!project || !name || name === projectName(project)) return
  try {
    const renamed = await renameProject(project.id, name)
    // The window and the sidebar both take the project as the service returned it, not the name
    // typed here.
    projectWindow.dispatch({ type: 'project-updated', project: renamed })
    updateSidebarProject(renamed)
  } catch (error) {
    projectWindow.report(error)
  }
}

/** True when the project is gone. */
export async function removeProject(projectWindow: ProjectWindow): Promise<boolean> {
  projectWindow.set({ removing: true })
  try {
    const filesLeft = await deleteProject(projectWindow.projectId)
    if (filesLeft) projectWindow.host.toast({ title: filesLeft, tone: 'warning' })
  } catch (error) {
    // Only a failure resets `removing`; after a success it stays set, as the project is gone.
    projectWindow.set({ removing: false })
    projectWindow.report(error)
    return false
  }
  void refreshSidebarProjects().catch(() => {}) // the list is read again on the next page
  return true
}

export async function openProjectFolder(projectWindow: ProjectWindow) {
  try {
    // Without a desktop bridge, or with one that lacks this method, the optional calls do nothing
    // and raise no error.
    await desktopBridge()?.openProjectFile?.(projectWindow.projectId, '.', 'default')
  } catch (error) {
    projectWindow.report(error)
  }
}

export async function restartGame(projectWindow: ProjectWindow, reinstall = false) {
  const { project } = projectWindow.conversation
  // A preview that is still starting isn't started a second time.
  if (!project || project.preview.status === 'starting') return
  projectWindow.notice()
  try {
    await startPreview(project.id, reinstall)
  } catch (error) {
    // Stopping the preview while it starts makes the start fail with this code. That was asked
    // for, so it isn't reported.
    const wasStopped = error instanceof ApiError && error.code === 'PREVIEW_CANCELLED'
    if (!wasStopped) projectWindow.report(error)
  }
}

export async function stopGame(projectWindow: ProjectWindow) {
  try {
    await stopPreview(projectWindow.projectId)
  } catch (error) {
    projectWindow.report(error)
  }
}

/** Counted over all windows of a project, since the code panel remembers the last one. */
let openedFiles = 0

export function openWorkspaceFile(projectWindow: ProjectWindow, path: string) {
  projectWindow.host.showPanel('code')
  // The counter rises with each call, so opening the same path twice still gives a different
  // `openFile`. The first id is 1.
  projectWindow.set({ openFile: { path, id: ++openedFiles } })
}
