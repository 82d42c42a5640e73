/*
 * Collects what a plugin may see of one conversation's model choice. The account profiles go into
 * the model list, then the conversation's own settings supply the current model and level. The
 * busy flag is part of the result, so a caller can show the choices or test a requested model
 * against them.
 */
import { ACCOUNT_RUNTIME_IDS } from '#shared/agent/agent-runtimes.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { StoredConversation } from '../../agent/conversations/index.ts'
import type { AgentServices } from '../../agent/index.ts'
import type { ModelChoices } from '../../models/model-choices.ts'

/**
 * A list of 620 models yields the first 500 and `truncated: true`; exactly 500 yields `truncated:
 * false`.
 */
const MAX_MODELS = 500

export interface SettingsSources extends Pick<AgentServices, 'agents' | 'conversations' | 'settings'> {
  choices: Pick<ModelChoices, 'list'>
}

/** The model choices of a conversation as a plugin sees them. Waits for no catalog: `loading` says to ask again. */
export async function conversationPluginSettings(
  { agents, conversations, settings, choices }: SettingsSources,
  project: ProjectRecord,
  conversation: StoredConversation,
) {
  // An unset account is the system's, not the default for new conversations.
  const profiles = {
    ...Object.fromEntries(ACCOUNT_RUNTIME_IDS.map((runtime) => [runtime, 'system'])),
    ...(await conversations.accountProfiles(project, conversation)),
  }
  const list = await choices.list({ withAgents: true, background: true, profiles })
  const { model, reasoningLevel, nativeReasoningLevel } = await settings.read(project, conversation)
  // A native reasoning level wins over the general one, which counts only when the native one is
  // null or undefined.
  return definedOnly({
    models: list.models.slice(0, MAX_MODELS).map((each) => ({
      provider: each.provider,
      id: each.id,
      name: each.name,
      providerName: each.providerName,
      levels: 'nativeReasoningLevels' in each ? each.nativeReasoningLevels : each.reasoningLevels,
    })),
    model,
    level: nativeReasoningLevel ?? reasoningLevel,
    busy: agents.isProjectBusy(project.id),
    loading: list.loadingProviders !== undefined || list.loadingRuntimes !== undefined,
    truncated: list.models.length > MAX_MODELS,
  })
}
