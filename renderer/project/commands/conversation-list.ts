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
import type { ProjectWindow } from '../window/project-window.ts'

export function startConversation(window: ProjectWindow) {
  const { model } = window.conversation.settings
  // Conversations with an outside agent stay with it; others begin with the person's default model.
  const kept = model && isAgentRuntimeId(model.provider) ? model : undefined
  return openNew(window, () => createConversation(window.projectId, kept))
}

/** Goes on from an earlier answer in a conversation of its own. */
export function branchFrom(window: ProjectWindow, entryId: string) {
  const { conversation } = window.conversation
  return conversation && openNew(window, () => branchConversation(window.projectId, conversation.id, entryId))
}

async function openNew(window: ProjectWindow, create: () => Promise<ConversationSummary>) {
  if (!window.conversation.project || window.state.creatingConversation) return
  window.set({ creatingConversation: true })
  window.notice()
  try {
    const { id } = await create()
    window.host.openConversation(id)
  } catch (error) {
    window.report(error)
  } finally {
    window.set({ creatingConversation: false })
  }
}

// The menu of conversations shows the failures of what follows.

export async function renameConversation(window: ProjectWindow, id: string, title: string) {
  const renamed = await updateConversation(window.projectId, id, title)
  const conversations = window.state.conversations.map((each) => (each.id === id ? renamed : each))
  window.set({ conversations })
}

export async function archive(window: ProjectWindow, id: string) {
  await archiveConversation(window.projectId, id)
  const others = window.state.conversations.filter((each) => each.id !== id)
  window.set({ conversations: others })
  if (window.host.conversationId !== id) return
  const [next] = others
  if (next) window.host.openConversation(next.id, true)
  else await startConversation(window)
}

export async function restoreArchived(window: ProjectWindow, id: string) {
  const restored = await unarchiveConversation(window.projectId, id)
  const conversations = [restored, ...window.state.conversations].toSorted((one, other) =>
    one.updatedAt < other.updatedAt ? 1 : one.updatedAt > other.updatedAt ? -1 : 0,
  )
  window.set({ conversations })
}

export function deleteArchived({ projectId }: ProjectWindow, id: string) {
  return deleteArchivedConversation(projectId, id)
}
