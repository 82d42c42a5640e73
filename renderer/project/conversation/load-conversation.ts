import { getConversation } from '../../client/requests/conversations.ts'
import type { ConversationDetail } from './conversation-state.ts'

/** With `reset` for a window that lost events. */
export async function loadConversationDetail(
  projectId: string,
  conversationId: string,
  reset = false,
): Promise<ConversationDetail> {
  return (await getConversation(projectId, conversationId, reset)) as ConversationDetail
}
