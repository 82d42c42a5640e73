import { PUBLISH_CANCELLED, publicationOf } from '#shared/publish/publish-v1.ts'
import type { GameMetadata } from '#shared/publish/published-game.ts'
import { ApiError } from '../../client/api-error.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { publishProject } from '../../client/requests/publishing.ts'
import type { Auth } from '../../shell/account/auth-context.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { isBusy } from '../window/window-values.ts'
import { reportBuild } from './build-failed-dialog.tsx'
import { dropPendingPublish, keepPendingPublish } from './pending-publish.ts'

/** Publishes the project to the community, after a sign-in where that is needed. False when nothing was published. */
export async function publishCurrentProject(
  projectWindow: ProjectWindow,
  auth: Pick<Auth, 'state' | 'requestAccessToken'>,
  details: GameMetadata,
): Promise<boolean> {
  const { project } = projectWindow.conversation
  if (!project || projectWindow.state.publishing || isBusy(projectWindow.state)) return false
  // Without the shell, signing in navigates away from this page.
  const leaves = !desktopBridge()?.auth && auth.state.status !== 'signed-in'
  if (leaves) keepPendingPublish(project.id, details)
  projectWindow.set({ publishing: true, publishesHere: true })
  projectWindow.notice()
  try {
    const token = await auth.requestAccessToken()
    if (leaves) dropPendingPublish()
    if (!token) return false
    const { game } = await publishProject(project.id, token, details)
    const publication = publicationOf(game)
    projectWindow.dispatch({ type: 'publication-updated', projectId: project.id, publication })
    projectWindow.set({ publishDialog: 'success' })
    return true
  } catch (error) {
    const isCancelled = error instanceof ApiError && error.code === PUBLISH_CANCELLED
    if (!isCancelled) reportBuild(projectWindow, error)
    throw error
  } finally {
    projectWindow.set({ publishing: false, publishesHere: false })
  }
}
