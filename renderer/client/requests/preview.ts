import type { GameTuningState, GameTuningValue } from '#shared/preview/game-tuning.ts'
import type { InputMap } from '#shared/preview/preview-input.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import { apiRequest } from '../api-request.ts'
import { json, query, route } from '../route.ts'

/** Starts the game anew, after installing its packages again if asked to. */
export function startPreview(projectId: string, reinstall = false): Promise<{ preview: PreviewState }> {
  return apiRequest(route`/projects/${projectId}/preview` + query({ reinstall: reinstall && '1' }), {
    method: 'POST',
  })
}

/** Starts the game unless it runs. */
export function ensurePreview(
  projectId: string,
  { background = false } = {},
): Promise<{ preview: PreviewState }> {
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

export function inspectPreview(projectId: string, request: object): Promise<unknown> {
  return apiRequest(route`/projects/${projectId}/preview/inspect`, json('POST', request))
}

export function saveInputMap(projectId: string, map: InputMap): Promise<void> {
  return apiRequest(route`/projects/${projectId}/preview/input-map`, json('PUT', { map }))
}

export function getTuning(projectId: string): Promise<GameTuningState> {
  return apiRequest(route`/projects/${projectId}/tuning`)
}

/** Tries values out in the running game. Null goes back to the saved one. */
export function saveTuningDraft(
  projectId: string,
  values: Record<string, GameTuningValue | null>,
): Promise<GameTuningState> {
  return apiRequest(route`/projects/${projectId}/tuning/draft`, json('PUT', { values }))
}

/** Writes the tried values into the project. */
export function saveTuning(projectId: string): Promise<GameTuningState> {
  return apiRequest(route`/projects/${projectId}/tuning/save`, { method: 'POST' })
}
