import { dirname, join } from 'node:path'
import { isAccountRuntimeId, isBuiltInAgentRuntimeId, nativeEffort } from '#shared/agent/agent-runtimes.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { AgentSession } from '../agent/agent-manager/agent-session.ts'
import type { AgentManager } from '../agent/agent-manager/index.ts'
import { appendSystemPromptForProject } from '../agent/agent-prompts/index.ts'
import {
  loadBrivaltoSkills,
  loadPiSkills,
  type ResolveSkills,
} from '../agent/built-in-session/skill-catalog.ts'
import type { StoredConversation } from '../agent/conversations/index.ts'
import type { OutsideSessions, SessionSources } from '../agent/session-factory.ts'
import { readWorkspaceNotice } from '../history/workspace-notice.ts'
import { findAgentRuntimeDefinition } from './definitions.ts'
import type { AgentRuntimeService } from './service/index.ts'
import type { SessionRequest } from './service/sessions.ts'
import type { ProjectSkill } from './session/driver.ts'
import { loadProjectSkills, skillFolders } from './skills.ts'

export interface ConversationSessionNeeds {
  service: Pick<AgentRuntimeService, 'model' | 'createSession'>
  events: Pick<RuntimeEventBus, 'publish'>
  agents: () => Pick<AgentManager, 'askQuestionnaire' | 'askApproval'>
  /** Stores a picture as an asset of the project; returns its path in the workspace. */
  saveGeneratedImage: (
    projectId: string,
    fileName: string,
    bytes: Uint8Array,
    prompt?: string,
  ) => Promise<string>
  /** Resolves to `undefined` when the project's plugins name no MCP server. */
  pluginMcp: (project: ProjectRecord) => Promise<SessionRequest['pluginMcp']>
}

interface SessionTarget {
  project: ProjectRecord
  conversation: StoredConversation
  model: ModelRef
}

interface NativeSkills {
  catalog: ComposerSkill[]
  /** The Skills of the catalog that the agent finds by itself in the project's folder. */
  projectSkills: ProjectSkill[]
}

/** Gives a conversation on an outside agent the same file, tools, instructions and checkpoints as a built-in session. */
export function conversationSessions(needs: ConversationSessionNeeds): OutsideSessions {
  return {
    open: (sources, project, conversation, model) =>
      createNativeSession(needs, sources, { project, conversation, model }),
    async skills({ agentFolder, plugins }, project, runtime) {
      const resolvePlugins = () => plugins.skills(project, runtime)
      return (await nativeSkills(agentFolder, project, runtime, resolvePlugins)).catalog
    },
    agentName: (runtime) => findAgentRuntimeDefinition(runtime)?.name,
  }
}

async function createNativeSession(
  needs: ConversationSessionNeeds,
  sources: SessionSources,
  target: SessionTarget,
): Promise<AgentSession> {
  const { service, events, agents } = needs
  const { calls, conversations, plugins, snapshot } = sources
  const { project, conversation, model } = target
  const runtime = model.provider
  const conversationId = conversation.summary.id
  const [choices, { catalog, projectSkills, skillDirectories }, instructions, tools, pluginMcp] =
    await Promise.all([
      modelChoices(needs, sources, target),
      sessionSkills(sources, project, runtime),
      projectInstructions(sources, project),
      sources.tools(project, conversation),
      needs.pluginMcp(project),
    ])
  return service.createSession({
    runtime,
    model: model.id,
    ...choices,
    workspacePath: project.workspacePath,
    sessionManager: await conversations.open(project, conversation),
    instructions,
    tools,
    toolHooks: plugins.toolHooks(project, conversationId),
    pluginMcp,
    skillDirectories,
    skills: () => catalog,
    projectSkills,
    saveGeneratedImage: (...image) => needs.saveGeneratedImage(project.id, ...image),
    snapshotBeforeMessage: async (signal) => {
      const commit = await snapshot(project, signal)
      void calls.watch(project.id)
      return commit
    },
    beforeTool: (tool) => calls.beforeReport(project.id, tool),
    onUnreportedTool: (since) => calls.toolMayRun(project.id, since),
    onHook: (event, id, phase) => {
      // A formatter may run when the agent stops. Hooks of a tool belong to its call, and while the agent only reads, what
      // changes is the person's.
      if (!/stop$/i.test(event)) return
      if (phase === 'start') void calls.callReported(project.id, { id, tool: 'bash' })
      else void calls.callEnds(project.id, id)
    },
    turnNotice: () => readWorkspaceNotice(project),
    // The agent's own questions are no tool call of ours, so they get an entry of their own.
    requestUserInput: (request, { callId, ...options }) =>
      agents().askQuestionnaire(project.id, conversationId, callId, request, { ...options, persist: true }),
    requestApproval: (request, callId, signal) =>
      calls.whileAsked(project.id, callId, () =>
        agents().askApproval(project.id, conversationId, callId, request, signal),
      ),
    onNativeActivity: (activity) =>
      void events.publish(project.id, 'agent.nativeActivity.changed', { activity }, { conversationId }),
  })
}

/** The conversation's account, and its settings as far as that account's model offers them. */
async function modelChoices(
  { service }: ConversationSessionNeeds,
  { conversations }: SessionSources,
  { project, conversation, model }: SessionTarget,
) {
  const runtime = model.provider
  const [level, wantsFastMode, profileId] = await Promise.all([
    conversations.nativeReasoningLevel(project, conversation, model),
    conversations.nativeFastMode(project, conversation, model),
    isAccountRuntimeId(runtime) ? conversations.accountProfileId(project, conversation, runtime) : undefined,
  ])
  const offered = await service.model(runtime, model.id, profileId)
  return {
    profileId,
    reasoningLevel: nativeEffort(offered, level),
    fastMode: wantsFastMode && offered?.fastMode,
    contextWindow: offered?.contextWindow,
  }
}

async function projectInstructions({ instructions, plugins }: SessionSources, project: ProjectRecord) {
  const [userInstructions, pluginInstructions] = await Promise.all([
    instructions.get(),
    plugins.instructions(project),
  ])
  return appendSystemPromptForProject({ ...project, userInstructions, pluginInstructions }).join('\n\n')
}

async function sessionSkills(
  { agentFolder, plugins }: SessionSources,
  project: ProjectRecord,
  runtime: string,
) {
  const registrations = await plugins.skills(project, runtime)
  // A Skill that can't be read must not keep the conversation from working.
  const skills = await nativeSkills(agentFolder, project, runtime, async () => registrations).catch(
    (): NativeSkills => ({ catalog: [], projectSkills: [] }),
  )
  const own = await skillFolders(join(agentFolder.path, 'skills'))
  return { ...skills, skillDirectories: [...registrations.map(({ path }) => dirname(path)), ...own] }
}

/** The Skills that a message to this agent can name: the application's, then the project's under other names. */
async function nativeSkills(
  agentFolder: SessionSources['agentFolder'],
  { workspacePath }: ProjectRecord,
  runtime: string,
  resolvePlugins: ResolveSkills,
): Promise<NativeSkills> {
  // Which of the project's folders a plugin's agent reads isn't known.
  if (!isBuiltInAgentRuntimeId(runtime))
    return { catalog: await loadPiSkills(workspacePath, agentFolder, resolvePlugins), projectSkills: [] }

  const [own, found] = await Promise.all([
    loadBrivaltoSkills(workspacePath, agentFolder, resolvePlugins),
    loadProjectSkills(runtime, workspacePath),
  ])
  const projectSkills = found.filter(({ name }) => !own.some((skill) => skill.name === name))
  const listed = projectSkills.map(({ name, displayName, description }) => ({
    name,
    displayName,
    description,
    fromProject: true,
  }))
  return { catalog: [...own, ...listed], projectSkills }
}
