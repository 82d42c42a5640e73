import { errorText } from '../../client/api-error.ts'
import { waitForService } from '../../client/api-request.ts'
import { getUnfinishedCheckpoint } from '../../client/requests/checkpoints.ts'
import { createConversation, listConversations } from '../../client/requests/conversations.ts'
import { getProject } from '../../client/requests/projects.ts'
import { getRuntimeState } from '../../client/runtime-state.ts'
import { getWorkspaceVersion } from '../../client/workspace-versions.ts'
import { t } from '../../i18n/translate.ts'
import type { ConversationDetail } from '../conversation/conversation-state.ts'
import { loadConversationDetail } from '../conversation/load-conversation.ts'
import { ProjectEventPump } from '../conversation/project-event-pump.ts'
import { type ProjectWindow } from './project-window.ts'

/** Loads a project and the conversation to show, and follows its events until `stopFollowing`. */
export async function openWindow(window: ProjectWindow, signal: AbortSignal): Promise<void> {
  const { projectId } = window
  const { status, recovered } = getRuntimeState()
  if (status !== 'ready') return window.dispatch({ type: 'connection', status: 'reconnecting' })

  try {
    await waitForService()
    const [project, listed] = await Promise.all([getProject(projectId), listConversations(projectId)])
    if (signal.aborted) return
    window.set({ workspaceVersion: getWorkspaceVersion(projectId) })
    void checkUnfinishedRestore(window, signal)
    if (!project.workspaceAvailable) throw new Error(t('projectShell.folderMissing'))

    const wanted = window.host.conversationId
    const conversations = listed.length > 0 ? listed : [await createConversation(projectId)]
    if (signal.aborted) return
    window.set({ conversations })
    const chosen = conversations.find(({ id }) => id === wanted) ?? conversations[0]!
    const detail = await loadConversationDetail(projectId, chosen.id)
    if (signal.aborted) return
    window.dispatch({ type: 'initialized', project, detail })
    if (chosen.id !== wanted) window.host.openConversation(chosen.id, true)
    followEvents(window, detail)
    if (recovered) window.raiseWorkspaceRevision()
  } catch (error) {
    if (!signal.aborted) window.dispatch({ type: 'fatal', message: errorText(error) })
  }
}

/** Shows another conversation of the project. */
export async function switchConversation(
  window: ProjectWindow,
  conversationId: string,
  signal: AbortSignal,
): Promise<void> {
  const { projectId } = window
  stopFollowing(window)
  window.dispatch({ type: 'connection', status: 'connecting' })
  try {
    const conversations = await listConversations(projectId)
    if (signal.aborted) return
    window.set({ conversations })
    if (!conversations.some(({ id }) => id === conversationId)) {
      const [first] = conversations
      if (first) window.host.openConversation(first.id, true)
      return
    }
    const detail = await loadConversationDetail(projectId, conversationId)
    if (signal.aborted) return
    window.dispatch({ type: 'conversation-loaded', detail })
    followEvents(window, detail)
  } catch (error) {
    if (!signal.aborted) window.dispatch({ type: 'fatal', message: errorText(error) })
  }
}

async function checkUnfinishedRestore(window: ProjectWindow, signal: AbortSignal) {
  try {
    const unfinishedRestore = await getUnfinishedCheckpoint(window.projectId)
    if (!signal.aborted) window.set({ unfinishedRestore })
  } catch (error) {
    if (!signal.aborted) window.report(error)
  }
}

/** One window follows one conversation at a time. */
const pumps = new WeakMap<ProjectWindow, ProjectEventPump>()

function followEvents(window: ProjectWindow, detail: ConversationDetail) {
  stopFollowing(window)
  pumps.set(window, new ProjectEventPump(window, detail))
}

export function isFollowing(window: ProjectWindow): boolean {
  return pumps.has(window)
}

export function stopFollowing(window: ProjectWindow) {
  pumps.get(window)?.stop()
  pumps.delete(window)
}
