import type { FileHistoryUpdate, UndoRequest } from '#shared/history/api.ts'
import { request } from '../request.ts'

/** What a turn changed. The checkpoint's id stands at the turn's message. */
export async function getCheckpointChanges(projectId: string, conversationId: string, checkpointId: string) {
  const { changes } = await request(
    'GET /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/changes',
    { params: { projectId, conversationId, checkpointId } },
  )
  return changes
}

export function getCheckpointFile(
  projectId: string,
  conversationId: string,
  checkpointId: string,
  path: string,
) {
  return request('GET /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/file', {
    params: { projectId, conversationId, checkpointId },
    query: { path },
  })
}

/** Refused with the `conflicts` in the error until the person has chosen what happens to them. */
export function undoCheckpoint(
  projectId: string,
  conversationId: string,
  checkpointId: string,
  conflicts?: UndoRequest['conflicts'],
  expected?: readonly string[],
) {
  return request('POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/undo', {
    params: { projectId, conversationId, checkpointId },
    body: { conflicts, expected: expected?.slice() },
  })
}

export function reapplyCheckpoint(
  projectId: string,
  conversationId: string,
  checkpointId: string,
  conflicts?: UndoRequest['conflicts'],
  expected?: readonly string[],
) {
  return request(
    'POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/reapply',
    { params: { projectId, conversationId, checkpointId }, body: { conflicts, expected: expected?.slice() } },
  )
}

/** Whether a restore or an undo was cut off, as by a crash. */
export async function getUnfinishedCheckpoint(projectId: string) {
  const { unfinished } = await request('GET /projects/:projectId/checkpoints/unfinished', {
    params: { projectId },
  })
  return unfinished
}

export async function getUnfinishedChanges(projectId: string) {
  const { changes } = await request('GET /projects/:projectId/checkpoints/unfinished/changes', {
    params: { projectId },
  })
  return changes
}

export function restoreUnfinished(projectId: string) {
  return request('POST /projects/:projectId/checkpoints/unfinished/restore', { params: { projectId } })
}

export function getFileHistory(projectId: string, before?: number) {
  return request('GET /projects/:projectId/checkpoints/history', { params: { projectId }, query: { before } })
}

export function clearFileHistory(projectId: string, before: number) {
  return request('POST /projects/:projectId/checkpoints/history/clear', {
    params: { projectId },
    body: { before },
  })
}

export function getFileHistorySettings() {
  return request('GET /settings/file-history')
}

export function setFileHistoryAutoClear(autoClearDays: FileHistoryUpdate['autoClearDays']) {
  return request('PUT /settings/file-history', { body: { autoClearDays } })
}
