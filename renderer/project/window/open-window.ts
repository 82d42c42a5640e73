import type { ConversationView } from '#shared/agent/conversation-view.ts'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import { errorText } from '../../client/api-error.ts'
import { waitForService } from '../../client/api-request.ts'
import { getUnfinishedCheckpoint } from '../../client/requests/checkpoints.ts'
import {
  createConversation,
  listArchivedConversations,
  listConversations,
} from '../../client/requests/conversations.ts'
import { getProject } from '../../client/requests/projects.ts'
import { getRuntimeState } from '../../client/runtime-state.ts'
import { getWorkspaceVersion } from '../../client/workspace-versions.ts'
import { t } from '../../i18n/translate.ts'
import { DEFAULT_CONVERSATION_TITLE } from '../../shell/sidebar/conversation-title.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import { loadConversation } from '../conversation/load-conversation.ts'
import { ProjectEventPump } from '../conversation/project-event-pump.ts'
import { type ProjectWindow } from './project-window.ts'
import '../texts.ts'

/** Loads a project and the conversation to show, and follows its events until `stopFollowing`. */
export async function openWindow(projectWindow: ProjectWindow, signal: AbortSignal): Promise<void> {
  const { projectId } = projectWindow
  const { status, recovered: isServiceRecovered } = getRuntimeState()
  if (status !== 'ready') return projectWindow.dispatch({ type: 'connection', status: 'reconnecting' })

  try {
    await waitForService()
    const drafts = composerDrafts.writtenIn(projectId) // before the list, which then has their conversations
    const [{ workspaceAvailable, workspacePath }, listed] = await Promise.all([
      getProject(projectId),
      listConversations(projectId),
    ])
    if (signal.aborted) return
    projectWindow.set({ workspaceVersion: getWorkspaceVersion(projectId) })
    void checkUnfinishedRestore(projectWindow, signal)
    if (!workspaceAvailable) throw new Error(t('projectShell.folderMissing', { path: workspacePath }))

    const wanted = projectWindow.host.conversationId
    // A failure doesn't keep the project closed: the drafts stay where they are until the next time.
    const recovered = await recoverDrafts(projectId, drafts, listed).catch(() => new Map<string, string>())
    const chosen =
      listed.find(({ id }) => id === wanted)?.id ??
      (wanted && recovered.get(wanted)) ??
      [...recovered.values()][0] ??
      latestConversation(projectId, listed)?.id ??
      (await createConversation(projectId)).id
    if (signal.aborted) return
    const { detail, project, conversations } = await loadConversation(projectId, chosen)
    if (signal.aborted) return
    projectWindow.set({ conversations })
    projectWindow.dispatch({ type: 'initialized', project, detail })
    if (chosen !== wanted) projectWindow.host.openConversation(chosen, true)
    followEvents(projectWindow, detail)
    if (isServiceRecovered) projectWindow.raiseWorkspaceRevision()
  } catch (error) {
    if (!signal.aborted) projectWindow.dispatch({ type: 'fatal', message: errorText(error) })
  }
}

/** An empty one, begun by mistake, would hide the talk before it. */
export function latestConversation(projectId: string, listed: readonly ConversationSummary[]) {
  const written = composerDrafts.writtenIn(projectId)
  const hasBegun = ({ id, title, messageCount }: ConversationSummary) =>
    messageCount > 0 || title !== DEFAULT_CONVERSATION_TITLE || written.includes(id)
  return listed.find(hasBegun) ?? listed[0]
}

/**
 * The service forgets a conversation without a message when it ends. What was being written there goes on in a new one;
 * returns the new conversations by the ids of the former ones.
 */
async function recoverDrafts(
  projectId: string,
  drafts: readonly string[],
  listed: readonly ConversationSummary[],
): Promise<Map<string, string>> {
  const recovered = new Map<string, string>()
  const unlisted = drafts.filter((draft) => listed.every(({ id }) => id !== draft))
  if (unlisted.length === 0) return recovered
  const archived = await listArchivedConversations(projectId)
  for (const former of unlisted.filter((draft) => archived.every(({ id }) => id !== draft)))
    recovered.set(former, await successorOf(projectId, former))
  return recovered
}

/** Kept, since a project that is opened twice at once must not get two. */
const successors = new Map<string, Promise<string>>()

function successorOf(projectId: string, former: string): Promise<string> {
  const known = successors.get(former)
  if (known) return known
  const successor = createConversation(projectId).then(({ id }) => {
    composerDrafts.move({ projectId, conversationId: former }, { projectId, conversationId: id })
    return id
  })
  successors.set(former, successor)
  successor.catch(() => successors.delete(former))
  return successor
}

/**
 * Shows the composer of another conversation before its messages have loaded, so that the next letter goes there.
 * Returns false for a conversation that the window doesn't know.
 */
export function showComposerOf(projectWindow: ProjectWindow, conversationId: string): boolean {
  const chosen = projectWindow.state.conversations.find(({ id }) => id === conversationId)
  if (!chosen) return false
  if (document.activeElement?.closest('.chat-input')) {
    const { projectId } = projectWindow
    composerDrafts.get({ projectId, conversationId }).update({ focusRequestId: crypto.randomUUID() })
  }
  stopFollowing(projectWindow)
  projectWindow.dispatch({ type: 'chosen', conversation: chosen })
  return true
}

/** Loads another conversation of the project, and follows its events. */
export async function switchConversation(
  projectWindow: ProjectWindow,
  conversationId: string,
  signal: AbortSignal,
): Promise<void> {
  const { projectId } = projectWindow
  stopFollowing(projectWindow)
  projectWindow.dispatch({ type: 'connection', status: 'connecting' })
  try {
    await projectWindow.state.creatingConversation?.catch(() => {}) // it may be this one
    const listed = await listConversations(projectId)
    if (signal.aborted) return
    if (!listed.some(({ id }) => id === conversationId)) {
      projectWindow.set({ conversations: listed })
      const latest = latestConversation(projectId, listed)
      if (latest) projectWindow.host.openConversation(latest.id, true)
      return
    }
    const { detail, project, conversations } = await loadConversation(projectId, conversationId)
    if (signal.aborted) return
    projectWindow.set({ conversations })
    projectWindow.dispatch({ type: 'initialized', project, detail })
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
