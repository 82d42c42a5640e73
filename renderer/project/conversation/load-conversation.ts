import { getConversation, listConversations } from '../../client/requests/conversations.ts'
import { getProject } from '../../client/requests/projects.ts'

/**
 * A conversation, and what else its events keep up to date. That is read after the conversation, whose cursor says from
 * where on the events are replayed: what changed before it would never be heard of.
 */
export async function loadConversation(projectId: string, conversationId: string, reset = false) {
  const detail = await getConversation(projectId, conversationId, reset)
  const [project, conversations] = await Promise.all([getProject(projectId), listConversations(projectId)])
  return { detail, project, conversations }
}
