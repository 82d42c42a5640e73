import { sessionDirectory } from '../agent/conversations/index.ts'
import { registerAgentRoutes } from '../agent/index.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { diagnosticsRoutes } from '../core/logs/diagnostics.ts'
import { registerCheckpointRoutes } from '../history/checkpoint-routes/index.ts'
import { diagnosticsSummary } from '../models/diagnostics-summary.ts'
import { registerModelRoutes } from '../models/index.ts'
import { mediaDefaultRoutes } from '../models/media-default-routes.ts'
import { registerUsageRoutes, UsageIndex } from '../models/usage/index.ts'
import { tuningRoutes } from '../preview/game-tuning/tuning-routes.ts'
import { previewRoutes } from '../preview/preview-routes.ts'
import { registerProjectRoutes } from '../projects/routes/index.ts'
import { webSearchRoutes } from '../tools/web/web-search-routes.ts'
import { eventRoutes } from './event-routes.ts'
import type { AppOptions } from './options.ts'
import type { Services } from './services.ts'
import { settingsRoutes } from './settings-routes.ts'

export function registerRoutes(server: HttpServer, services: Services, options: AppOptions) {
  const { models, projects, redact } = services
  server.get('/health', async () => ({ status: 'ok' }))
  checkpointRoutes(server, services)
  eventRoutes(server, services)
  settingsRoutes(server, services)
  webSearchRoutes(server, services)
  registerProjectRoutes(server, { ...services, agents: services.agent.agents })
  registerModelRoutes(server, models, { ...services, textModels: services.text.ideas })
  // Nothing generates media yet, so there are no catalogs to choose a default from.
  mediaDefaultRoutes(server, { settings: models.settings, catalogs: {} })
  registerUsageRoutes(
    server,
    new UsageIndex(() => projects.list(), sessionDirectory),
    models.providerSummaries,
  )
  registerAgentRoutes(server, services.agent, services)
  previewRoutes(server, services)
  tuningRoutes(server, services)
  diagnosticsRoutes(server, {
    version: options.version,
    logDirectory: options.logDirectory,
    redact,
    summary: () => diagnosticsSummary({ providerSummaries: models.providerSummaries, projects }),
  })
}

/** File history, and the gate in front of all that changes a project's files. Plugins change none by themselves yet. */
function checkpointRoutes(server: HttpServer, services: Services) {
  const { agent, checkpoints, history } = services
  registerCheckpointRoutes(server, {
    ...services,
    store: checkpoints,
    conversations: agent.conversations,
    agents: agent.agents,
    rewind: agent.agents.rewind,
    snapshot: (project) => history.snapshot(project),
    history: (project, before) => history.named(project, before),
    settle: async () => {},
    busy: () => false,
    pageToolRunning: () => false,
  })
}
