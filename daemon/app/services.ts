import { RuntimeEventBus } from '#shared/core/events.ts'
import { EventStreams } from '../core/event-stream.ts'
import { OnboardingStore } from '../core/onboarding-store.ts'
import { QuestionnaireSettingsStore } from '../core/questionnaire-settings.ts'
import type { AppOptions } from './options.ts'

const EVENT_CAPACITY = 1000

export type Services = ReturnType<typeof createServices>

/** Every service of the process, made in the order in which they need each other. Nothing here waits or loads. */
export function createServices(options: AppOptions) {
  const { dataDirectory, networkSettings } = options
  const events = new RuntimeEventBus({ capacity: EVENT_CAPACITY })
  const streams = new EventStreams()
  const questionnaireSettings = new QuestionnaireSettingsStore(dataDirectory)
  const onboarding = new OnboardingStore(dataDirectory)
  return { events, streams, questionnaireSettings, onboarding, networkSettings }
}
