import type { ExtensionFactory, ModelRuntime, ToolDefinition } from '@earendil-works/pi-coding-agent'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { withCode } from '#shared/core/known-errors.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { ReportedCall } from '../history/agent-work/index.ts'
import type { AgentInstructionsStore } from './agent-instructions.ts'
import type { AgentSession } from './agent-manager/agent-session.ts'
import type { ProjectInstructions } from './agent-prompts/index.ts'
import type { AgentFolder } from './built-in-session/agent-folder.ts'
import { createPiSession, type BuiltInSessionSetup } from './built-in-session/index.ts'
import { loadPiSkills, type SkillRegistration } from './built-in-session/skill-catalog.ts'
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
  tools: (project: ProjectRecord, conversation: StoredConversation) => Promise<ToolDefinition[]>
  /** Snapshots the project's files; returns the commit. */
  snapshot: (project: ProjectRecord, signal: AbortSignal) => Promise<string>
  /** The built-in agent waits for the first two before and after each tool that it runs. */
  calls: {
    callStarts(projectId: string, callId: string, tool: string): Promise<void>
    callEnds(projectId: string, callId: string): Promise<void>
    whileAsked<T>(projectId: string, callId: string, answer: () => Promise<T>): Promise<T>
    beforeReport(projectId: string, tool: string): Promise<void>
    callReported(projectId: string, call: ReportedCall): Promise<void>
    toolMayRun(projectId: string, since: number): void
    watch(projectId: string): Promise<void>
  }
  outsideSessions: OutsideSessions
  plugins: {
    instructions(project: ProjectRecord): Promise<ProjectInstructions['pluginInstructions']>
    /** `runtime` names the outside agent that they are for. */
    skills(project: ProjectRecord, runtime?: string): Promise<SkillRegistration[]>
    toolHooks(project: ProjectRecord, conversationId: string): ToolHooks
  }
  /** Resolves to `undefined` when the project has no MCP server. `toolNames` is filled with the MCP tools' names. */
  mcp: (
    project: ProjectRecord,
    gates: { toolHooks: ToolHooks; toolNames: Set<string> },
  ) => Promise<BuiltInSessionSetup['mcp']>
  attribution: ExtensionFactory
  requestFailures: ExtensionFactory
  requestHandling: BuiltInSessionSetup['requestHandling']
  fileProblem: BuiltInSessionSetup['fileProblem']
  warn: (message: string, error?: unknown) => void
}

/** What every kind of session is built from. */
export type SessionSources = Pick<
  SessionFactoryServices,
  'conversations' | 'agentFolder' | 'instructions' | 'tools' | 'snapshot' | 'calls' | 'plugins'
>

/** The sessions of conversations whose model belongs to an outside coding agent. */
export interface OutsideSessions {
  open(
    sources: SessionSources,
    project: ProjectRecord,
    conversation: StoredConversation,
    model: ModelRef,
  ): Promise<AgentSession>
  skills(sources: SessionSources, project: ProjectRecord, runtime: string): Promise<ComposerSkill[]>
  agentName: (runtime: string) => string | undefined
}

/** Opens the session that a conversation's model asks for. */
export function sessionFactory(services: SessionFactoryServices) {
  return async (project: ProjectRecord, conversation: StoredConversation): Promise<AgentSession> => {
    const { conversations, models, outsideSessions } = services
    const model = await conversations.model(project, conversation)
    if (!model)
      throw withCode('model_required', new Error('Select an available model before sending a prompt.'))
    const { provider, id } = model
    if (isAgentRuntimeId(model.provider)) return outsideSessions.open(services, project, conversation, model)
    if (!models.isProviderEnabled(provider))
      throw withCode(
        'provider_disabled',
        new Error(`Provider ${provider} is disabled. Enable it in Settings to continue.`),
      )
    const available = await models.available(model)
    if (!available)
      throw withCode('model_unavailable', new Error(`The selected model ${provider}/${id} is not available`))
    return openBuiltInAgent(services, project, conversation, available)
  }
}

/** The Skills that a conversation's session would have, without opening it. */
export async function conversationSkills(
  services: SessionFactoryServices,
  project: ProjectRecord,
  conversation: StoredConversation,
): Promise<ComposerSkill[]> {
  const { conversations, agentFolder, plugins, outsideSessions } = services
  const provider = (await conversations.model(project, conversation))?.provider
  if (isAgentRuntimeId(provider)) return outsideSessions.skills(services, project, provider)
  return loadPiSkills(project.workspacePath, agentFolder, () => plugins.skills(project))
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
    services.tools(project, conversation),
    services.instructions.get(),
    plugins.instructions(project),
  ])
  const hooks = plugins.toolHooks(project, conversation.summary.id)
  const mcpTools = new Set<string>()
  return createPiSession({
    project: { ...project, userInstructions, pluginInstructions },
    file,
    agentFolder: services.agentFolder,
    modelRuntime,
    model,
    tools,
    resolvePluginSkills: () => plugins.skills(project),
    snapshotBeforeMessage: (signal) => snapshot(project, signal),
    beforeCall: (...call) => services.calls.callStarts(project.id, ...call),
    afterCall: (callId) => services.calls.callEnds(project.id, callId),
    attribution: services.attribution,
    requestFailures: services.requestFailures,
    toolHooks: (signal) => toolHooksExtension(hooks, signal, mcpTools),
    mcp: await services.mcp(project, { toolHooks: hooks, toolNames: mcpTools }),
    requestHandling: services.requestHandling,
    fileProblem: services.fileProblem,
    outsideAgentName: services.outsideSessions.agentName,
    warn: services.warn,
  })
}
