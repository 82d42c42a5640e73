import type { ConversationView } from '#shared/agent/conversation-view.ts'
import { errorText } from '../../client/api-error.ts'
import { waitForService } from '../../client/api-request.ts'
import { getUnfinishedCheckpoint } from '../../client/requests/checkpoints.ts'
import {
  getConversation,
  createConversation,
  listConversations,
} from '../../client/requests/conversations.ts'
import { getProject } from '../../client/requests/projects.ts'
import { getRuntimeState } from '../../client/runtime-state.ts'
import { getWorkspaceVersion } from '../../client/workspace-versions.ts'
import { t } from '../../i18n/translate.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import { ProjectEventPump } from '../conversation/project-event-pump.ts'
import { type ProjectWindow } from './project-window.ts'
import '../texts.ts'

/** Loads a project and the conversation to show, and follows its events until `stopFollowing`. */
export async function openWindow(projectWindow: ProjectWindow, signal: AbortSignal): Promise<void> {
  const { projectId } = projectWindow
  const { status, recovered } = getRuntimeState()
  if (status !== 'ready') return projectWindow.dispatch({ type: 'connection', status: 'reconnecting' })

  try {
    await waitForService()
    const [project, listed] = await Promise.all([getProject(projectId), listConversations(projectId)])
    if (signal.aborted) return
    projectWindow.set({ workspaceVersion: getWorkspaceVersion(projectId) })
    void checkUnfinishedRestore(projectWindow, signal)
    if (!project.workspaceAvailable)
      throw new Error(t('projectShell.folderMissing', { path: project.workspacePath }))

    const wanted = projectWindow.host.conversationId
    const conversations = listed.length > 0 ? listed : [await createConversation(projectId)]
    if (signal.aborted) return
    projectWindow.set({ conversations })
    const chosen = conversations.find(({ id }) => id === wanted) ?? conversations[0]!
    const detail = await getConversation(projectId, chosen.id)
    if (signal.aborted) return
    if (wanted && chosen.id !== wanted)
      composerDrafts.move({ projectId, conversationId: wanted }, { projectId, conversationId: chosen.id })
    projectWindow.dispatch({ type: 'initialized', project, detail })
    if (chosen.id !== wanted) projectWindow.host.openConversation(chosen.id, true)
    followEvents(projectWindow, detail)
    if (recovered) projectWindow.raiseWorkspaceRevision()
  } catch (error) {
    if (!signal.aborted) projectWindow.dispatch({ type: 'fatal', message: errorText(error) })
  }
}

/** Shows another conversation of the project. */
export async function switchConversation(
  projectWindow: ProjectWindow,
  conversationId: string,
  signal: AbortSignal,
): Promise<void> {
  const { projectId } = projectWindow
  stopFollowing(projectWindow)
  projectWindow.dispatch({ type: 'connection', status: 'connecting' })
  try {
    const conversations = await listConversations(projectId)
    if (signal.aborted) return
    projectWindow.set({ conversations })
    if (!conversations.some(({ id }) => id === conversationId)) {
      const [first] = conversations
      if (first) projectWindow.host.openConversation(first.id, true)
      return
    }
    const detail = await getConversation(projectId, conversationId)
    if (signal.aborted) return
    projectWindow.dispatch({ type: 'conversation-loaded', detail })
    followEvents(projectWindow, detail)
  } catch (error) {
    if (!signal.aborted) projectWindow.dispatch({ type: 'fatal', message: errorText(error) })
  }
}

async function checkUnfinishedRestore(projectWindow: ProjectWindow, signal: AbortSignal) {
  try {
    const unfinishedRestore = await getUnfinishedCheckpoint(projectWindow.projectId)
    if (!signal.aborted) projectWindow.set({ unfinishedRestore })
  } catch (error) {
    if (!signal.aborted) projectWindow.report(error)
  }
}

/** How to stop following. One window follows one conversation at a time. */
const followed = new WeakMap<ProjectWindow, () => void>()

function followEvents(projectWindow: ProjectWindow, detail: ConversationView) {
  stopFollowing(projectWindow)
  const reopening = new AbortController()
  // A conversation without a message is gone once the service restarts.
  const reopen = () => void openWindow(projectWindow, reopening.signal)
  const pump = new ProjectEventPump(projectWindow, detail, reopen)
  followed.set(projectWindow, () => {
    reopening.abort()
    pump.stop()
  })
}

export function isFollowing(projectWindow: ProjectWindow): boolean {
  return followed.has(projectWindow)
}

export function stopFollowing(projectWindow: ProjectWindow) {
  followed.get(projectWindow)?.()
  followed.delete(projectWindow)
}
