import Type from 'typebox'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { ConversationManager, StoredConversation } from '../conversations/index.ts'

export const ProjectParams = Type.Object({ projectId: Type.String() })
export const ConversationParams = Type.Object({ projectId: Type.String(), conversationId: Type.String() })

export interface LookupServices {
  projects: { get(id: string): ProjectRecord | undefined }
  conversations: ConversationManager
}

export function findProject(
  { projects }: Pick<LookupServices, 'projects'>,
  projectId: string,
): ProjectRecord {
  const project = projects.get(projectId)
  if (!project) throw new RequestError(404, 'Project not found')
  return project
}

/** An archived conversation is not found. */
export async function findConversation(
  services: LookupServices,
  { projectId, conversationId }: { projectId: string; conversationId: string },
): Promise<{ project: ProjectRecord; conversation: StoredConversation }> {
  const project = findProject(services, projectId)
  const conversation = await services.conversations.get(project, conversationId)
  if (!conversation) throw new RequestError(404, 'Conversation not found')
  return { project, conversation }
}
