/*
 * Wires the agent's tools to the services behind them. One web search service, one tool runner and
 * one panel screenshot object are built up front and shared by all conversations. For a project
 * and a conversation, `servicesFor` binds their ids into a fresh set of services, which
 * `createAgentTools` turns into tools. The catalogue takes the same route with a placeholder
 * project and fewer services.
 */
import type { FastifyBaseLogger } from 'fastify'
import type {
  ApprovalDecision,
  ApprovalRequest,
  QuestionnaireReply,
  QuestionnaireRequest,
} from '#shared/agent/requests.ts'
import { isMediaGenerationOff, type MediaModelUsage } from '#shared/core/contracts.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isRealFolder } from '../core/files/real-folder.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { KeyProtection } from '../core/settings/key-protection.ts'
import { projectToolMedia } from '../media/files/project-media.ts'
import type { MediaServices } from '../media/index.ts'
import type { LocalMediaServices } from '../media/local-media-services.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { projectPiToolNames } from './agent-tools/active-tools.ts'
import type { GameSdk, Multiplayer } from './agent-tools/game-service-tools.ts'
import { createAgentTools, type AgentToolServices } from './agent-tools/index.ts'
import { PanelScreenshots, type PanelScreenshotNeeds } from './agent-tools/panel-screenshots.ts'
import type { ForkPlugin, PluginInstaller } from './agent-tools/plugin-tools.ts'
import type { AssetSources } from './agent-tools/search-tools.ts'
import { AgentMediaModels } from './media-tools/agent-media-models.ts'
import type { GenerationCanvas } from './media-tools/canvas-run.ts'
import { animationRoute } from './runner/animation-route.ts'
import { ToolRunner, type Model3DRecovery, type MovedSelections } from './runner/index.ts'
import type { ToolRequest } from './runner/tool-request.ts'
import type { ToolDefinition } from './tool-definition.ts'
import { webSearchRoutes } from './web/web-search-routes.ts'
import { WebSearchSettingsStore } from './web/web-search-settings.ts'
import { WebSearchService } from './web/web-search.ts'

/** Stands in where only the tools' names and schemas are read. */
const CATALOGUE_PROJECT: ProjectRecord = {
  id: '',
  name: '',
  type: 'web-game',
  workspacePath: '',
  storagePath: '',
  workspaceLocation: 'managed',
  workspaceAvailable: true,
  updatedAt: '',
  preview: { status: 'stopped' },
}

interface Needs {
  dataDirectory: string
  keyProtection: KeyProtection
  /**
   * Used here only by the web search routes.
   */
  invalidateSessions: () => void
  log: FastifyBaseLogger
  projects: ProjectManager
  media: Pick<
    MediaServices,
    'images' | 'videos' | 'models3D' | 'audio' | 'requests' | 'inputs' | 'cloudModels'
  >
  /** The kinds of media that the agent may not generate, unless a project says otherwise. */
  mediaGenerationOff: () => readonly MediaModelUsage[]
  mediaMigrations: MovedSelections
  model3DRecovery: Model3DRecovery
  localMedia: Pick<LocalMediaServices, 'assetSearch' | 'hasAssetSources' | 'mediaTools'>
  /** `undefined` without a desktop shell. */
  browserUse: (project: ProjectRecord) => ToolDefinition | undefined
  /** `undefined` when nothing can play the project's game. */
  gameUse: (project: ProjectRecord, conversationId: string) => Promise<ToolDefinition | undefined>
  /** `game_use` with all that any game offers. */
  gameUseCatalogue: () => ToolDefinition
  canvasTools: (project: ProjectRecord) => ToolDefinition[]
  gameServices: (project: ProjectRecord) => { gameSdk: GameSdk; multiplayer: Multiplayer }
  plugins: {
    /**
     * Goes to the runner as its `imageHook`. It answers with a request of the same type, so it can
     * hand on a changed one.
     */
    beforeImage: (request: ToolRequest, projectId: string) => Promise<ToolRequest>
    installer: PluginInstaller
    fork(project: ProjectRecord, id: string): ReturnType<ForkPlugin>
    /** The same outside a turn, as a change that the person can undo. */
    forkAsChange(project: ProjectRecord, id: string): ReturnType<ForkPlugin>
  }
  pluginPanels: PanelScreenshotNeeds
  /**
   * A function because the agents and the canvas needn't exist yet when `createToolServices` runs.
   * Nothing there calls it right away: the canvas is fetched when a set of tools is built, the
   * agents only when a tool asks the person something. It has to work before the first tools or
   * the catalogue are requested.
   */
  later: () => { agents: Questionnaires & Approvals; canvas: GenerationCanvas }
}

interface Questionnaires {
  askQuestionnaire(
    projectId: string,
    conversationId: string,
    callId: string,
    request: QuestionnaireRequest,
    options: { signal?: AbortSignal },
  ): Promise<QuestionnaireReply>
}

interface Approvals {
  askApproval(
    projectId: string,
    conversationId: string,
    requestId: string,
    request: ApprovalRequest,
    signal?: AbortSignal,
  ): Promise<ApprovalDecision>
}

export type ToolServices = ReturnType<typeof createToolServices>

/** The agent's tools and the services behind them. */
export function createToolServices(needs: Needs) {
  const { log, projects, dataDirectory, invalidateSessions, localMedia, gameUse, canvasTools, later } = needs
  const { images, videos, models3D, audio, requests, inputs } = needs.media
  // The same store goes to the search service and to the settings routes, so both work on one set
  // of settings. A second instance could leave them with different views.
  const webSearchSettings = new WebSearchSettingsStore(dataDirectory, needs.keyProtection)
  const webSearch = new WebSearchService(webSearchSettings)
  const panelScreenshots = new PanelScreenshots(needs.pluginPanels)
  const runner = new ToolRunner({
    dataDirectory,
    images,
    videos,
    models3D,
    audio,
    inputs,
    media: projectToolMedia(projects),
    // Looks the project up at each call. The answer is false for an unknown project as well as for
    // a workspace path that isn't a real folder.
    hasFolder: async (projectId) => {
      const project = projects.get(projectId)
      return project !== undefined && (await isRealFolder(project.workspacePath))
    },
    imageHook: needs.plugins.beforeImage,
    mediaMigrations: needs.mediaMigrations,
    model3DRecovery: needs.model3DRecovery,
    cloud: needs.media.cloudModels,
    log,
  })

  // Each call gives a new object, but all of them share the runner and the media services, so it
  // is cheap to build one wherever a project id is at hand.
  const mediaModelsFor = (projectId: string) =>
    new AgentMediaModels({
      projectId,
      requests,
      audio,
      models3D,
      runner,
      migrateAudio: needs.mediaMigrations.migratedAudioSelection,
      // Both settings are looked up by id whenever they are asked for, instead of being read from
      // a record captured earlier. An id that no longer has a project gives no defaults rather
      // than an error.
      defaults: () => projects.get(projectId)?.mediaModelDefaults ?? {},
      off: (usage) => isMediaGenerationOff(usage, projects.get(projectId), needs.mediaGenerationOff()),
    })

  const assetSources = (
    { id: projectId, workspacePath }: ProjectRecord,
    conversation: string,
  ): AssetSources => ({
    search: (input, signal) => localMedia.assetSearch.search(workspacePath, conversation, input, signal),
    add(input, callId, signal) {
      // Every answer other than 'deny' counts as approval, and a failing request rejects, so it
      // isn't taken for consent. The request id is derived from the tool call: call 'c7' asks as
      // 'asset:c7', which keeps it apart from a request that uses the bare call id.
      const approve = async (request: ApprovalRequest) =>
        (await later().agents.askApproval(projectId, conversation, `asset:${callId}`, request, signal)) !==
        'deny'
      return localMedia.assetSearch.use(input, { conversation, projectId, workspacePath, approve }, signal)
    },
  })

  // Reads `later().canvas` at once, not when a tool runs, so this must not be called while the
  // services are still being put together.
  const mediaServices = (project: ProjectRecord) => ({
    runner,
    projects,
    local: localMedia.mediaTools,
    models: mediaModelsFor(project.id),
    canvas: later().canvas,
  })

  // Some services are `undefined` when the project or the settings don't offer them.
  // `webSearch.enabled` and the asset sources are checked once, here, so tools already built keep
  // that answer until they are built again. If either awaited check rejects, the whole set fails.
  const servicesFor = async (project: ProjectRecord, conversationId: string): Promise<AgentToolServices> => ({
    media: mediaServices(project),
    // Binds the project and conversation, so the tool passes only its call id, request and signal.
    // `later()` is called per question, not when the tools are built.
    askQuestionnaire: (callId, request, signal) =>
      later().agents.askQuestionnaire(project.id, conversationId, callId, request, { signal }),
    searchWeb: webSearch.enabled
      ? (input, signal) => webSearch.search(conversationId, input, signal)
      : undefined,
    assets: (await localMedia.hasAssetSources(project)) ? assetSources(project, conversationId) : undefined,
    ...needs.gameServices(project),
    plugins: needs.plugins.installer,
    forkPlugin: (id) => needs.plugins.fork(project, id),
    canvasTools: canvasTools(project),
    browserUse: needs.browserUse(project),
    panelScreenshots,
    gameUse: await gameUse(project, conversationId),
  })

  return {
    webSearchSettings,
    runner,
    mediaModelsFor,
    panelScreenshots,

    /** The application's own tools for one conversation. */
    forConversation: async (project: ProjectRecord, conversationId: string) =>
      createAgentTools(project, await servicesFor(project, conversationId)),

    /** The same for an agent outside the application. It has no turn, so copying a plugin is a change of its own. */
    forOutsideAgent: async (project: ProjectRecord, owner: string) =>
      createAgentTools(project, {
        ...(await servicesFor(project, owner)),
        // Has to follow the spread, whose own `forkPlugin` it replaces. In the other order the
        // copy would go through `fork`, which is meant for a turn. The rest of the services are
        // the same, with `owner` in the place of the conversation id.
        forkPlugin: (id) => needs.plugins.forkAsChange(project, id),
      }),

    /** For reading names and schemas alone: every tool that some project has. */
    catalogue: () =>
      createAgentTools(CATALOGUE_PROJECT, {
        media: mediaServices(CATALOGUE_PROJECT),
        assets: assetSources(CATALOGUE_PROJECT, 'catalogue'),
        // Rejects instead of copying a plugin into the placeholder, which has an empty id and no
        // workspace.
        forkPlugin: () => Promise.reject(new Error('No project')),
        canvasTools: canvasTools(CATALOGUE_PROJECT),
        browserUse: needs.browserUse(CATALOGUE_PROJECT),
        panelScreenshots,
        gameUse: needs.gameUseCatalogue(),
      }),

    /** Which of a session's registered tools a turn may use. */
    activeNames: (mode: 'normal' | 'planning', registered: string[] | undefined) =>
      projectPiToolNames(mode, { registered, webSearch: webSearch.enabled }),

    routes(server: HttpServer) {
      webSearchRoutes(server, { webSearchSettings, invalidateSessions })
      animationRoute(server, runner)
    },
  }
}
