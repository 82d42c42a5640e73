import Type from 'typebox'
import type { ActivitySnapshot } from '#shared/projects/project-activity.ts'
import type { RuntimeEvent } from './events.ts'
import type { InterfaceLocale } from './interface-locale.ts'
import type { NetworkSettings, NetworkState, NetworkTestResult } from './network-settings.ts'
import type { Bytes, EventStream } from './route-content.ts'

/** Accepts any value: `interfaceLocale` falls back to English. */
export const LocaleQuery = Type.Object({ locale: Type.Optional(Type.Unknown()) })
export type LocaleQuery = { locale?: InterfaceLocale }

/** Seconds until a question's recommended answers are taken; 0 waits for the person. */
export const QUESTION_DELAYS = [0, 60, 180, 300] as const

export const QuestionSettingsUpdate = Type.Object(
  { delaySeconds: Type.Enum([...QUESTION_DELAYS]) },
  { additionalProperties: false },
)
export type QuestionSettingsUpdate = Type.Static<typeof QuestionSettingsUpdate>

export interface QuestionSettings {
  delaySeconds: number
  /** Why the settings file can't be used. */
  problem?: string
}

export interface CoreApi {
  'GET /health': { answer: { status: 'ok' } }
  'POST /diagnostics/export': { answer: Bytes }
  /** Replays the events after `cursor`, or answers 409 when they are gone or `epoch` is of an earlier run. */
  'GET /projects/:projectId/events': {
    query: { cursor?: number; epoch?: string }
    answer: EventStream<RuntimeEvent>
  }
  'GET /projects/activity/events': { answer: EventStream<ActivitySnapshot> }

  'GET /settings/network': { answer: NetworkState }
  'PUT /settings/network': { body: NetworkSettings; answer: NetworkState }
  'POST /settings/network/test': { body: NetworkSettings; answer: NetworkTestResult }
  'POST /settings/network/detect': { answer: NetworkState }
  'GET /settings/questions': { answer: QuestionSettings }
  'PUT /settings/questions': { body: QuestionSettingsUpdate; answer: QuestionSettings }
}
