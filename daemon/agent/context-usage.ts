import { isAccountRuntimeId, isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ContextUsage } from '#shared/agent/conversation-view.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { AgentManager } from './agent-manager/index.ts'
import type { ConversationModels } from './conversation-settings/conversation-models.ts'
import type { OutsideAgents } from './conversation-settings/outside-agents.ts'
import type { ConversationManager, StoredConversation } from './conversations/index.ts'
import type { LimitContinuations } from './deferred-messages/limit-continuation.ts'

interface ContextUsageServices {
  conversations: ConversationManager
  agents: Pick<AgentManager, 'contextUsage'>
  models: Pick<ConversationModels, 'available'>
  continuations: Pick<LimitContinuations, 'status'>
  outsideAgents: Pick<OutsideAgents, 'cachedLimits'>
}

/**
 * How full a conversation's context is, with its account's usage limits and the figures of its last response. A passive
 * read loads no session, and an outside agent is never started for it.
 */
export async function readContextUsage(
  services: ContextUsageServices,
  project: ProjectRecord,
  conversation: StoredConversation,
  passive: boolean,
): Promise<{ contextUsage?: ContextUsage }> {
  const { conversations, agents, continuations, outsideAgents } = services
  const model = await conversations.model(project, conversation)
  const isNative = isAgentRuntimeId(model?.provider)
  const usage = await agents.contextUsage(project, conversation, { loadSession: !isNative && !passive })
  const limits =
    model && isNative
      ? outsideAgents.cachedLimits(
          model.provider,
          isAccountRuntimeId(model.provider)
            ? await conversations.accountProfileId(project, conversation, model.provider)
            : undefined,
        )
      : undefined
  const { contextTokens, ...lastResponse } = (await conversations.lastResponse(project, conversation)) ?? {}
  const hasResponse = 'outputTokens' in lastResponse

  const estimated = !usage && model && !isNative && contextTokens !== undefined
  const contextWindow = estimated ? (await services.models.available(model))?.contextWindow : undefined
  const base =
    usage ??
    (contextWindow && contextTokens !== undefined
      ? { tokens: contextTokens, contextWindow, percent: (contextTokens / contextWindow) * 100 }
      : undefined) ??
    (limits?.length || hasResponse ? { tokens: null, contextWindow: 0, percent: null } : undefined)
  if (!base) return {}

  const limitResume = await continuations.status(project.id, conversation.summary.id)
  return {
    contextUsage: {
      ...(limits?.length && { limits }),
      ...base,
      ...(limitResume && { limitResume }),
      ...(hasResponse && { lastResponse }),
    },
  }
}
