import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { ConversationManager, StoredConversation } from '../conversations/index.ts'

export interface LookupServices {
  projects: { get(id: string): ProjectRecord | undefined }
  conversations: ConversationManager
}

/** An archived conversation is not found. */
export async function findConversation(
  { projects, conversations }: LookupServices,
  params: { projectId: string; conversationId: string },
): Promise<{ project: ProjectRecord; conversation: StoredConversation }> {
  const project = findProject(projects, params)
  const conversation = await conversations.get(project, params.conversationId)
  if (!conversation) throw new RequestError(404, 'Conversation not found')
  return { project, conversation }
}
