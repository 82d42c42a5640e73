import { homedir } from 'node:os'
import type { FastifyBaseLogger } from 'fastify'
import { RuntimeEventBus } from '#shared/core/events.ts'
import { createLogRedactor } from '#shared/core/log-redaction.ts'
import { ActivityLog } from '../core/activity-log.ts'
import { EventStreams } from '../core/event-stream.ts'
import { OnboardingStore } from '../core/onboarding-store.ts'
import { QuestionnaireSettingsStore } from '../core/questionnaire-settings.ts'
import { SettingsWrites } from '../core/settings-writes.ts'
import { createModelServices } from '../models/index.ts'
import { ProjectManager } from '../projects/project-manager/index.ts'
import type { AppOptions } from './options.ts'

const EVENT_CAPACITY = 1000

export type Services = ReturnType<typeof createServices>

/** Every service of the process, made in the order in which they need each other. Nothing here waits or loads. */
export function createServices(options: AppOptions, log: FastifyBaseLogger) {
  const { dataDirectory, agentDirectory, networkSettings } = options
  const redact = createLogRedactor(homedir(), process.platform)
  const events = new RuntimeEventBus({ capacity: EVENT_CAPACITY })
  const activityLog = new ActivityLog(log, redact)
  events.subscribeAll((event) => activityLog.event(event))
  const streams = new EventStreams()

  const projects = new ProjectManager({ dataDirectory })
  const questionnaireSettings = new QuestionnaireSettingsStore(dataDirectory)
  const onboarding = new OnboardingStore(dataDirectory)
  const settingsWrites = new SettingsWrites()
  const models = createModelServices({
    dataDirectory,
    agentDirectory,
    settingsWrites,
    isOffline: options.isOffline ?? false,
    invalidateSessions: () => {},
  })
  return { events, streams, projects, questionnaireSettings, onboarding, networkSettings, models, redact }
}
