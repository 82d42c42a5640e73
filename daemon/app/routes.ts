import { registerAgentRoutes } from '../agent/index.ts'
import { diagnosticsRoutes } from '../core/diagnostics.ts'
import type { HttpServer } from '../core/http-server.ts'
import { diagnosticsSummary } from '../models/diagnostics-summary.ts'
import { registerModelRoutes } from '../models/index.ts'
import { previewRoutes } from '../preview/preview-routes.ts'
import { previewSessionRoutes } from '../preview/session-routes.ts'
import { registerProjectRoutes } from '../projects/routes/index.ts'
import { webSearchRoutes } from '../tools/web/web-search-routes.ts'
import { eventRoutes } from './event-routes.ts'
import type { AppOptions } from './options.ts'
import type { Services } from './services.ts'
import { settingsRoutes } from './settings-routes.ts'

export function registerRoutes(server: HttpServer, services: Services, options: AppOptions) {
  const { models, projects, redact } = services
  server.get('/health', async () => ({ status: 'ok' }))
  eventRoutes(server, services)
  settingsRoutes(server, services)
  webSearchRoutes(server, services)
  registerProjectRoutes(server, { ...services, agents: services.agent.agents })
  registerModelRoutes(server, models, { ...services, textModels: services.text.ideas })
  registerAgentRoutes(server, services.agent, services)
  previewRoutes(server, services)
  previewSessionRoutes(server, services)
  diagnosticsRoutes(server, {
    version: options.version,
    logDirectory: options.logDirectory,
    redact,
    summary: () => diagnosticsSummary({ providerSummaries: models.providerSummaries, projects }),
  })
}
