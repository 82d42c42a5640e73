import { homedir } from 'node:os'
import type { FastifyBaseLogger } from 'fastify'
import type { OutsideAgents } from '../agent/conversation-settings/outside-agents.ts'
import type { EventStreams } from '../core/http/event-stream.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { CodingAgents as ModelSource } from '../models/model-choices.ts'
import type { CodingAgents as TextSource } from '../text/text-models/coding-agents.ts'
import { CodexImageProvider } from './codex/image-provider.ts'
import { conversationSessions, type ConversationSessionNeeds } from './conversation-sessions.ts'
import { setPluginAgentDefinitions, type AgentRuntimeDefinition } from './definitions.ts'
import { DRIVERS } from './drivers.ts'
import { registerAgentRuntimeRoutes, type OpenSessions } from './routes.ts'
import { AgentRuntimeService } from './service/index.ts'

interface Needs extends Pick<ConversationSessionNeeds, 'events' | 'saveGeneratedImage' | 'pluginMcp'> {
  dataDirectory: string
  environment: Record<string, string | undefined>
  projects: { list(): readonly { workspacePath: string }[] }
  streams: EventStreams
  log: FastifyBaseLogger
  /** Built later, so never called during construction. */
  sessions: () => OpenSessions & ReturnType<ConversationSessionNeeds['agents']>
  onLimitsReported: () => void
  /** The agents that the installed plugins add. */
  pluginAgents: () => Promise<AgentRuntimeDefinition[]>
}

/** The outside coding agents: one service, in the shapes in which its three users ask for it. */
export function createAgentRuntimeServices(needs: Needs) {
  const { dataDirectory, environment, projects, streams, log, sessions, onLimitsReported } = needs
  let pluginAgentsQueue = Promise.resolve()
  let httpServer: HttpServer | undefined
  const service = new AgentRuntimeService({
    dataDirectory,
    host: { environment, home: homedir(), platform: process.platform },
    drivers: DRIVERS,
    bridgeUrl() {
      const address = httpServer?.server.address()
      return address && typeof address === 'object' ? `http://127.0.0.1:${address.port}` : undefined
    },
    onLimitsReported,
    warn: (message, details) => log.warn(details, message),
  })
  const { settings } = service
  const isEnabled = (runtime: string) => service.isEnabled(runtime)
  const defaultModel = () => settings.defaultModel()
  const resolveProfileId = (runtime: string, profileId: string) =>
    settings.resolveProfileId(runtime, profileId)

  return {
    service,
    codexImages: new CodexImageProvider(service.root, (recheck) => service.codexImageConnection(recheck)),

    /** Updates run one at a time, and whoever asks about a plugin's agent waits for the last. */
    syncPluginAgents() {
      pluginAgentsQueue = pluginAgentsQueue
        .then(async () => {
          for (const id of setPluginAgentDefinitions(await needs.pluginAgents())) service.forget(id)
        })
        .catch((err: unknown) => log.warn({ err }, "Could not update the plugins' coding agents"))
      service.pluginAgentsChanging(pluginAgentsQueue)
    },

    async clearPluginAgents() {
      await pluginAgentsQueue
      setPluginAgentDefinitions([])
    },

    forConversations: {
      known: (runtime) => service.known(runtime),
      isEnabled,
      model: ({ provider, id }, profileId) => service.model(provider, id, profileId),
      models: async () => (await service.models()).models,
      cachedModel: ({ provider, id }, profileId) => service.cachedModel(provider, id, profileId),
      offeredModels: (runtime, profileId) => service.offeredModels(runtime, profileId),
      cachedLimits: (runtime, profileId) => service.cachedLimits(runtime, profileId),
      continuesAfterLimit: (runtime) => settings.get(runtime).autoContinue,
      defaultModel,
      resolveProfileId,
      defaultProfileId: (runtime) => settings.get(runtime).defaultProfileId,
      hasProfile: (runtime, profileId) => settings.profile(runtime, profileId) !== undefined,
    } satisfies OutsideAgents,

    conversationSessions: conversationSessions({
      service,
      events: needs.events,
      agents: sessions,
      saveGeneratedImage: needs.saveGeneratedImage,
      pluginMcp: needs.pluginMcp,
    }),

    forModelLists: {
      models: (profiles, options) => service.models(profiles, options),
      model: (runtime, id) => service.model(runtime, id),
      defaultModel,
      setDefaultModel: (value) => settings.setDefaultModel(value),
      resolveProfileId,
    } satisfies ModelSource,

    forText: {
      isEnabled,
      models: () => service.models(),
      model: ({ provider, id, profileId }) => service.model(provider, id, profileId),
      run: (request) => service.run(request),
      defaultModel,
    } satisfies TextSource,

    routes(server: HttpServer) {
      httpServer = server
      registerAgentRuntimeRoutes(server, { service, projects, streams, sessions })
    },
  }
}
