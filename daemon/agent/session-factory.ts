import type { ExtensionFactory, ModelRuntime, ToolDefinition } from '@earendil-works/pi-coding-agent'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { AgentInstructionsStore } from './agent-instructions.ts'
import type { AgentSession } from './agent-manager/agent-session.ts'
import type { ProjectInstructions } from './agent-prompts/index.ts'
import type { AgentFolder } from './built-in-session/agent-folder.ts'
import { createPiSession, type BuiltInSessionSetup } from './built-in-session/index.ts'
import type { SkillRegistration } from './built-in-session/skill-catalog.ts'
import type { ConversationModels } from './conversation-settings/conversation-models.ts'
import type { ConversationManager, StoredConversation } from './conversations/index.ts'
import { toolHooksExtension, type ToolHooks } from './tool-hooks.ts'

export interface SessionFactoryServices {
  conversations: ConversationManager
  models: Pick<ConversationModels, 'isProviderEnabled' | 'available'>
  getModelRuntime: () => Promise<ModelRuntime>
  agentFolder: AgentFolder
  instructions: Pick<AgentInstructionsStore, 'get'>
  /** The application's tools for a conversation, then those of the project's plugins. */
  tools?: (project: ProjectRecord, conversation: StoredConversation) => Promise<ToolDefinition[]>
  /** Snapshots the project's files; returns the commit. */
  snapshot?: (project: ProjectRecord) => Promise<string>
  /** Starts an outside coding agent on a conversation. */
  openOutsideAgent?: (
    project: ProjectRecord,
    conversation: StoredConversation,
    model: ModelRef,
  ) => Promise<AgentSession>
  plugins?: {
    instructions(project: ProjectRecord): Promise<ProjectInstructions['pluginInstructions']>
    skills(project: ProjectRecord): Promise<SkillRegistration[]>
    toolHooks(project: ProjectRecord, conversationId: string): ToolHooks
  }
  attribution?: ExtensionFactory
  requestFailures?: ExtensionFactory
  requestHandling?: BuiltInSessionSetup['requestHandling']
  warn?: (message: string, error?: unknown) => void
}

/** Opens the session that a conversation's model asks for. */
export function sessionFactory(services: SessionFactoryServices) {
  return async (project: ProjectRecord, conversation: StoredConversation): Promise<AgentSession> => {
    const { conversations, models, openOutsideAgent } = services
    const model = await conversations.model(project, conversation)
    if (!model) throw new Error('Select an available model before sending a prompt.')
    if (isAgentRuntimeId(model.provider) && openOutsideAgent)
      return openOutsideAgent(project, conversation, model)
    if (!models.isProviderEnabled(model.provider))
      throw new Error(`Provider ${model.provider} is disabled. Enable it in Settings to continue.`)
    const available = await models.available(model)
    if (!available) throw new Error(`The selected model ${model.provider}/${model.id} is not available`)
    return openBuiltInAgent(services, project, conversation, available)
  }
}

async function openBuiltInAgent(
  services: SessionFactoryServices,
  project: ProjectRecord,
  conversation: StoredConversation,
  model: BuiltInSessionSetup['model'],
): Promise<AgentSession> {
  const { plugins, snapshot } = services
  const [file, modelRuntime, tools, userInstructions, pluginInstructions] = await Promise.all([
    services.conversations.open(project, conversation),
    services.getModelRuntime(),
    services.tools?.(project, conversation),
    services.instructions.get(),
    plugins?.instructions(project),
  ])
  const hooks = plugins?.toolHooks(project, conversation.summary.id)
  return createPiSession({
    project: { ...project, userInstructions, pluginInstructions },
    file,
    agentFolder: services.agentFolder,
    modelRuntime,
    model,
    tools,
    resolvePluginSkills: plugins && (() => plugins.skills(project)),
    snapshotBeforeMessage: snapshot && (() => snapshot(project)),
    attribution: services.attribution,
    requestFailures: services.requestFailures,
    toolHooks: hooks && ((signal) => toolHooksExtension(hooks, signal)),
    requestHandling: services.requestHandling,
    warn: services.warn,
  })
}
