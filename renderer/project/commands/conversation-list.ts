import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import {
  archiveConversation,
  branchConversation,
  createConversation,
  deleteArchivedConversation,
  unarchiveConversation,
  updateConversation,
} from '../../client/requests/conversations.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import type { ProjectWindow } from '../window/project-window.ts'

export function startConversation(projectWindow: ProjectWindow) {
  const { model } = projectWindow.conversation.settings
  // Conversations with an outside agent stay with it; others begin with the person's default model.
  const kept = model && isAgentRuntimeId(model.provider) ? model : undefined
  return openNew(projectWindow, () => createConversation(projectWindow.projectId, kept))
}

/** Goes on from an earlier answer in a conversation of its own. */
export function branchFrom(projectWindow: ProjectWindow, entryId: string) {
  const { conversation } = projectWindow.conversation
  return (
    conversation &&
    openNew(projectWindow, () => branchConversation(projectWindow.projectId, conversation.id, entryId))
  )
}

async function openNew(projectWindow: ProjectWindow, create: () => Promise<ConversationSummary>) {
  if (!projectWindow.conversation.project || projectWindow.state.creatingConversation) return
  projectWindow.set({ creatingConversation: true })
  projectWindow.notice()
  try {
    const { id } = await create()
    const draft = composerDrafts.get({ projectId: projectWindow.projectId, conversationId: id })
    draft.update({ focusRequestId: crypto.randomUUID() }) // the next thing is to write
    projectWindow.host.openConversation(id)
  } catch (error) {
    projectWindow.report(error)
  } finally {
    projectWindow.set({ creatingConversation: false })
  }
}

// The functions below throw; the conversation menu shows their errors.

export async function renameConversation(projectWindow: ProjectWindow, id: string, title: string) {
  const renamed = await updateConversation(projectWindow.projectId, id, title)
  const conversations = projectWindow.state.conversations.map((each) => (each.id === id ? renamed : each))
  projectWindow.set({ conversations })
}

export async function archive(projectWindow: ProjectWindow, id: string) {
  const { projectId } = projectWindow
  const archived = projectWindow.state.conversations.find((each) => each.id === id)
  await archiveConversation(projectId, id)
  // Without a message there is nothing to restore, and the draft would come back in a new conversation.
  if (archived?.messageCount === 0) composerDrafts.discard({ projectId, conversationId: id })
  const others = projectWindow.state.conversations.filter((each) => each.id !== id)
  projectWindow.set({ conversations: others })
  if (projectWindow.host.conversationId !== id) return
  const [next] = others
  if (next) projectWindow.host.openConversation(next.id, true)
  else await startConversation(projectWindow)
}

export async function restoreArchived(projectWindow: ProjectWindow, id: string) {
  const restored = await unarchiveConversation(projectWindow.projectId, id)
  const conversations = [restored, ...projectWindow.state.conversations].toSorted((one, other) =>
    one.updatedAt < other.updatedAt ? 1 : one.updatedAt > other.updatedAt ? -1 : 0,
  )
  projectWindow.set({ conversations })
}

export async function deleteArchived({ projectId }: ProjectWindow, id: string) {
  await deleteArchivedConversation(projectId, id)
  composerDrafts.discard({ projectId, conversationId: id })
}
