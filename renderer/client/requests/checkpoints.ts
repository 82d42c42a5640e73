import type { TurnChange } from '#shared/agent/turns.ts'
import { apiRequest } from '../api-request.ts'
import { json, query, route } from '../route.ts'

export interface CheckpointChange extends TurnChange {
  /** How the file is now; absent while an agent works in the project. */
  state?: 'applied' | 'undone' | 'changed'
}

/** What a turn changed. The checkpoint's id stands at the turn's message. */
export async function getCheckpointChanges(
  projectId: string,
  conversationId: string,
  checkpointId: string,
): Promise<CheckpointChange[]> {
  const path = `${checkpoint(projectId, conversationId, checkpointId)}/changes`
  return (await apiRequest<{ changes: CheckpointChange[] }>(path)).changes
}

/** Nothing where the file doesn't exist on that side. */
export type FileSide =
  | { binary: true; truncated?: true }
  | { binary: false; content: string; truncated?: true }
  | null

export function getCheckpointFile(
  projectId: string,
  conversationId: string,
  checkpointId: string,
  path: string,
): Promise<{ path: string; before: FileSide; after: FileSide }> {
  return apiRequest(`${checkpoint(projectId, conversationId, checkpointId)}/file${query({ path })}`)
}

export interface UndoResult {
  changed: string[]
  /** Files that were left because they had changed since. */
  conflicts: string[]
  undone: boolean
  /** How many of the turn's files are not back. */
  kept: number
}

/** Refused with the `conflicts` in the error until the person has chosen what happens to them. */
export function undoCheckpoint(
  projectId: string,
  conversationId: string,
  checkpointId: string,
  conflicts?: 'keep' | 'overwrite',
  expected?: readonly string[],
): Promise<UndoResult> {
  const path = `${checkpoint(projectId, conversationId, checkpointId)}/undo`
  return apiRequest(path, json('POST', { conflicts, expected }))
}

export function reapplyCheckpoint(
  projectId: string,
  conversationId: string,
  checkpointId: string,
  conflicts?: 'keep' | 'overwrite',
  expected?: readonly string[],
): Promise<UndoResult> {
  const path = `${checkpoint(projectId, conversationId, checkpointId)}/reapply`
  return apiRequest(path, json('POST', { conflicts, expected }))
}

/** Whether a restore or an undo was cut off, as by a crash. */
export async function getUnfinishedCheckpoint(projectId: string): Promise<boolean> {
  const path = route`/projects/${projectId}/checkpoints/unfinished`
  return (await apiRequest<{ unfinished: boolean }>(path)).unfinished
}

export async function getUnfinishedChanges(projectId: string): Promise<Pick<TurnChange, 'path' | 'kind'>[]> {
  const path = route`/projects/${projectId}/checkpoints/unfinished/changes`
  return (await apiRequest<{ changes: Pick<TurnChange, 'path' | 'kind'>[] }>(path)).changes
}

export function restoreUnfinished(projectId: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/checkpoints/unfinished/restore`, { method: 'POST' })
}

export interface FileHistorySize {
  bytes: number
  /** What clearing everything before the asked time would free, and the turns that could no longer be undone. */
  removableBytes?: number
  turns?: number
}

export function getFileHistory(projectId: string, before?: number): Promise<FileHistorySize> {
  return apiRequest(route`/projects/${projectId}/checkpoints/history` + query({ before }))
}

export function clearFileHistory(projectId: string, before: number): Promise<void> {
  return apiRequest(route`/projects/${projectId}/checkpoints/history/clear`, json('POST', { before }))
}

export interface FileHistorySettings {
  /** 0 keeps it. */
  autoClearDays: number
  problem?: string
}

export function getFileHistorySettings(): Promise<FileHistorySettings> {
  return apiRequest('/settings/file-history')
}

export function setFileHistoryAutoClear(days: number): Promise<FileHistorySettings> {
  return apiRequest('/settings/file-history', json('PUT', { autoClearDays: days }))
}

function checkpoint(projectId: string, conversationId: string, checkpointId: string) {
  return route`/projects/${projectId}/conversations/${conversationId}/checkpoints/${checkpointId}`
}
