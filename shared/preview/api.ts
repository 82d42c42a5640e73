import Type from 'typebox'
import type { GameTuningState } from './game-tuning.ts'

/** A value of `null` goes back to the saved one. */
export const TuningDraft = Type.Object(
  { values: Type.Record(Type.String(), Type.Unknown(), { maxProperties: 100 }) },
  { additionalProperties: false },
)
export type TuningDraft = Type.Static<typeof TuningDraft>

export interface PreviewApi {
  'GET /projects/:projectId/tuning': { answer: GameTuningState }
  'PUT /projects/:projectId/tuning/draft': { body: TuningDraft; answer: GameTuningState }
  'POST /projects/:projectId/tuning/save': { answer: { state: GameTuningState; changeId?: string } }
}
