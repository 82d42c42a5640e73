import { homedir } from 'node:os'
import type { FastifyBaseLogger } from 'fastify'
import { RuntimeEventBus, type RuntimeEvent } from '#shared/core/events.ts'
import { createLogRedactor } from '#shared/core/redaction/log-redaction.ts'
import type { ActivitySnapshot } from '#shared/projects/project-activity.ts'
import { eventRoutes } from './http/event-routes.ts'
import { EventStreams } from './http/event-stream.ts'
import type { HttpServer } from './http/http-server.ts'
import { OpenProjects } from './http/open-projects.ts'
import { ProjectActivity } from './http/project-activity.ts'
import { route } from './http/route.ts'
import { ActivityLog } from './logs/activity-log.ts'
import { diagnosticsRoutes } from './logs/diagnostics.ts'
import { networkRoutes } from './network/network-routes.ts'
import type { NetworkSettingsService } from './network/network-settings.ts'
import { publicNetworkProxy } from './network/proxy.ts'
import type { KeyProtection } from './settings/key-protection.ts'
import { OnboardingStore } from './settings/onboarding-store.ts'
import { questionnaireRoutes } from './settings/questionnaire-routes.ts'
import { QuestionnaireSettingsStore } from './settings/questionnaire-settings.ts'
import { SettingsWrites } from './settings/settings-writes.ts'

const EVENT_CAPACITY = 1000

interface Needs {
  version: string
  dataDirectory: string
  logDirectory: string | undefined
  networkSettings: NetworkSettingsService
  keyProtection: KeyProtection
  log: FastifyBaseLogger
  /** Rewrites every published event before it is kept and sent. */
  compactEvent: (event: RuntimeEvent) => RuntimeEvent
  /** Identifies this run of the service: event ids start again with each run. */
  epoch: () => string
  hasProject: (projectId: string) => boolean
  /** A window of the project was opened or closed. */
  onWindowsChange: (projectId: string) => void
  activitySnapshot: () => ActivitySnapshot
  diagnosticsSummary: () => Promise<Record<string, unknown>>
  /** Stops the countdown of every open questionnaire. */
  holdQuestionnaires: () => void
}

/** The event bus and its streams, the logs, and the settings that belong to no other subsystem. */
export function createCoreServices(needs: Needs) {
  const { version, dataDirectory, logDirectory, networkSettings, log, epoch, hasProject } = needs
  const redact = createLogRedactor(homedir(), process.platform)
  const events = new RuntimeEventBus({ capacity: EVENT_CAPACITY, project: needs.compactEvent })
  const activityLog = new ActivityLog(log, redact)
  events.subscribeAll((event) => activityLog.event(event))
  const streams = new EventStreams()
  const openProjects = new OpenProjects(needs.onWindowsChange)
  const activity = new ProjectActivity(needs.activitySnapshot)
  const questionnaireSettings = new QuestionnaireSettingsStore(dataDirectory)

  return {
    redact,
    events,
    streams,
    openProjects,
    activity,
    networkSettings,
    questionnaireSettings,
    onboarding: new OnboardingStore(dataDirectory),
    keyProtection: needs.keyProtection,
    settingsWrites: new SettingsWrites(),

    /** The active network route, which an agent's error report names. */
    networkDiagnostics() {
      const { source, httpsProxy } = publicNetworkProxy(networkSettings.runtime())
      const ignoresProxy = networkSettings.ignoresProxy()
      return { network: { source, ...(httpsProxy && { proxyUrl: httpsProxy }), ignoresProxy } }
    },

    routes(server: HttpServer) {
      route(server, 'GET /health', () => ({ status: 'ok' as const }))
      eventRoutes(server, { events, streams, activity, openProjects, epoch, hasProject })
      networkRoutes(server, networkSettings)
      questionnaireRoutes(server, questionnaireSettings, needs.holdQuestionnaires)
      diagnosticsRoutes(server, { version, logDirectory, redact, summary: needs.diagnosticsSummary })
    },
  }
}
