import type { GameTuningValue } from '#shared/preview/game-tuning.ts'
import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import type { RunSettings } from '#shared/projects/api.ts'
import { request } from '../request.ts'

/** Starts the game anew, after installing its packages again if asked to. */
export function startPreview(projectId: string, reinstall = false) {
  return request('POST /projects/:projectId/preview', {
    params: { projectId },
    query: { reinstall: reinstall ? '1' : undefined },
  })
}

/** Starts the game unless it runs. */
export function ensurePreview(projectId: string, { background = false } = {}) {
  return request('POST /projects/:projectId/preview', {
    params: { projectId },
    query: { reuse: '1', background: background ? '1' : undefined },
  })
}

export function stopPreview(projectId: string) {
  return request('DELETE /projects/:projectId/preview', { params: { projectId } })
}

/** Keeps the game running while a panel shows it. Renew it every minute. */
export function holdPreviewLease(projectId: string, leaseId: string, automatic = false, paused = false) {
  return request('PUT /projects/:projectId/preview/leases/:leaseId', {
    params: { projectId, leaseId },
    body: { automatic, paused },
  })
}

export function releasePreviewLease(projectId: string, leaseId: string) {
  return request('DELETE /projects/:projectId/preview/leases/:leaseId', { params: { projectId, leaseId } })
}

/** Lets the person pick an element in one of the game's pages. */
export function setPreviewPicking(projectId: string, client: string, active: boolean) {
  return request('PUT /projects/:projectId/preview/picking', {
    params: { projectId },
    body: { client, active },
  })
}

export function inspectPreview(projectId: string, settings: RunSettings) {
  return request('POST /projects/:projectId/preview/inspect', { params: { projectId }, body: settings })
}

/** Turns a gamepad into keys in the project's game, until null ends it. */
export function saveInputMap(projectId: string, map: GamepadKeyMap | null) {
  return request('PUT /projects/:projectId/preview/input-map', { params: { projectId }, body: { map } })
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
