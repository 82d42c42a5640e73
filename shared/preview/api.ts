/*
 * Describes the routes of a project's preview and live tuning as types, keyed by method and path,
 * with the query, body and answer that each one has. Three of the bodies are also TypeBox schemas,
 * which exist at run time and can check a request, and their static types are derived from them so
 * that the two can't drift apart. PreviewApi itself leaves nothing behind at run time.
 */
import Type from 'typebox'
import type { ProjectPackageManager } from '#shared/core/contracts.ts'
import type { RunSettings } from '#shared/projects/api.ts'
import type { GameTuningState } from './game-tuning.ts'
import type { GamepadKeyMap } from './preview-input.ts'
import { PREVIEW_CLIENT_PATTERN } from './preview-page.ts'
import type { PreviewMode } from './preview-settings.ts'
import type { PreviewState } from './preview-state.ts'

/**
 * Makes an object schema refuse properties that it doesn't name, so a misspelt field is an error
 * and isn't silently ignored.
 */
const closed = { additionalProperties: false }

/** Where a game that started can be opened. */
export interface StartedPreview {
  url: string
  title: string
}

export interface PreviewConfiguration {
  mode?: PreviewMode
  manager?: ProjectPackageManager
  /** Why this package manager. */
  source?: string
  /** Why the preview couldn't run. */
  error?: string
}

export const PreviewLease = Type.Object(
  { automatic: Type.Optional(Type.Boolean()), paused: Type.Optional(Type.Boolean()) },
  closed,
)
export type PreviewLease = Type.Static<typeof PreviewLease>

/**
 * Both fields are required, and the client has to match the same pattern that isPreviewClient
 * uses.
 */
export const PreviewPicking = Type.Object(
  { client: Type.String({ pattern: PREVIEW_CLIENT_PATTERN }), active: Type.Boolean() },
  closed,
)
export type PreviewPicking = Type.Static<typeof PreviewPicking>

/** A value of `null` goes back to the saved one. */
export const TuningDraft = Type.Object(
  { values: Type.Record(Type.String(), Type.Unknown(), { maxProperties: 100 }) },
  closed,
)
export type TuningDraft = Type.Static<typeof TuningDraft>

export interface PreviewApi {
  'POST /projects/:projectId/preview': {
    /**
     * Flags are either '1' or absent. There is no form for "no": a '0' doesn't fit these types.
     */
    query: {
      /** Asked by the interface itself, as for a thumbnail. */
      background?: '1'
      /** A game that is already running will do. */
      reuse?: '1'
      reinstall?: '1'
    }
    answer: StartedPreview
  }
  'DELETE /projects/:projectId/preview': { answer: { preview: PreviewState } }
  'PUT /projects/:projectId/preview/leases/:leaseId': {
    body: PreviewLease
    answer: { preview: PreviewState }
  }
  'DELETE /projects/:projectId/preview/leases/:leaseId': {}
  'POST /projects/:projectId/preview/inspect': { body: RunSettings; answer: PreviewConfiguration }
  'PUT /projects/:projectId/preview/picking': { body: PreviewPicking }
  'PUT /projects/:projectId/preview/input-map': { body: { map: GamepadKeyMap | null } }

  'GET /projects/:projectId/tuning': { answer: GameTuningState }
  'PUT /projects/:projectId/tuning/draft': { body: TuningDraft; answer: GameTuningState }
  'POST /projects/:projectId/tuning/save': { answer: { state: GameTuningState; changeId?: string } }
}
