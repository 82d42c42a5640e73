import type { ProjectPackageManager } from '#shared/core/contracts.ts'
import type { GameTuningValue } from '#shared/preview/game-tuning.ts'
import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import type { PreviewMode } from '#shared/preview/preview-settings.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import { apiRequest } from '../api-request.ts'
import { request } from '../request.ts'
import { json, query, route } from '../route.ts'
import type { RunSettings } from './projects.ts'

/** Where a game that started can be opened. */
export interface StartedPreview {
  url: string
  title: string
}

/** Starts the game anew, after installing its packages again if asked to. */
export function startPreview(projectId: string, reinstall = false): Promise<StartedPreview> {
  return apiRequest(route`/projects/${projectId}/preview` + query({ reinstall: reinstall && '1' }), {
    method: 'POST',
  })
}

/** Starts the game unless it runs. */
export function ensurePreview(projectId: string, { background = false } = {}): Promise<StartedPreview> {
  const options = query({ reuse: '1', background: background && '1' })
  return apiRequest(route`/projects/${projectId}/preview` + options, { method: 'POST' })
}

export function stopPreview(projectId: string): Promise<{ preview: PreviewState }> {
  return apiRequest(route`/projects/${projectId}/preview`, { method: 'DELETE' })
}

/** Keeps the game running while a panel shows it. Renew it every minute. */
export function holdPreviewLease(
  projectId: string,
  leaseId: string,
  automatic = false,
  paused = false,
): Promise<void> {
  return apiRequest(
    route`/projects/${projectId}/preview/leases/${leaseId}`,
    json('PUT', { automatic, paused }),
  )
}

export function releasePreviewLease(projectId: string, leaseId: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/preview/leases/${leaseId}`, { method: 'DELETE' })
}

/** Lets the person pick an element in one of the game's pages. */
export function setPreviewPicking(projectId: string, client: string, active: boolean): Promise<void> {
  return apiRequest(route`/projects/${projectId}/preview/picking`, json('PUT', { client, active }))
}

/** What the preview would run with some settings. */
export interface PreviewInspection {
  mode?: PreviewMode
  manager?: ProjectPackageManager
  /** Where the package manager is named. */
  source?: string
  error?: string
}

export function inspectPreview(projectId: string, settings: RunSettings): Promise<PreviewInspection> {
  return apiRequest(route`/projects/${projectId}/preview/inspect`, json('POST', settings))
}

/** Turns a gamepad into keys in the project's game, until null ends it. */
export function saveInputMap(projectId: string, map: GamepadKeyMap | null): Promise<void> {
  return apiRequest(route`/projects/${projectId}/preview/input-map`, json('PUT', { map }))
}

export function getTuning(projectId: string) {
  return request('GET /projects/:projectId/tuning', { params: { projectId } })
}

/** Tries values out in the running game. Null goes back to the saved one. */
export function saveTuningDraft(projectId: string, values: Record<string, GameTuningValue | null>) {
  return request('PUT /projects/:projectId/tuning/draft', { params: { projectId }, body: { values } })
}

/** Writes the tried values into the project. The change can be undone by its id. */
export function saveTuning(projectId: string) {
  return request('POST /projects/:projectId/tuning/save', { params: { projectId } })
}
