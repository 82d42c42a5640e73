import { apiRequest } from '../api-request.ts'
import { notifyPluginsChanged } from '../plugin-changes.ts'
import { json, route } from '../route.ts'

// Sessions of the Plugin Builder, in which an agent makes or changes a plugin.

const ROOT = '/plugins/setup-sessions'

/** A workspace in which a plugin is made or changed. */
export interface PluginSetupSession {
  id: string
  projectId: string
  /** Absent for a new plugin. */
  pluginId?: string
  title: string
  status: 'idle' | 'working' | 'ready' | 'installed'
}

/** For an installed plugin, or for a new one. */
export function createPluginSetupSession(pluginId?: string): Promise<PluginSetupSession> {
  return apiRequest(ROOT, json('POST', { pluginId, mode: pluginId ? 'edit' : 'create' }))
}

export function listPluginSetupSessions(): Promise<PluginSetupSession[]> {
  return apiRequest(ROOT)
}

export function getPluginSetupSession(id: string): Promise<unknown> {
  return apiRequest(session(id))
}

export function deletePluginSetupSession(id: string): Promise<void> {
  return apiRequest(session(id), { method: 'DELETE' })
}

export function getPluginDraft(id: string): Promise<unknown> {
  return apiRequest(`${session(id)}/draft`)
}

export function setPluginDraftIcon(id: string, icon: object): Promise<unknown> {
  return apiRequest(`${session(id)}/icon`, json('PUT', icon))
}

/** The revision is the one that the person looked at. */
export async function installPluginDraft(id: string, revision: unknown): Promise<unknown> {
  const answer = await apiRequest<unknown>(`${session(id)}/install`, json('POST', { revision }))
  notifyPluginsChanged()
  return answer
}

export function testPluginDraftMcpServer(id: string, server: string, revision: unknown): Promise<unknown> {
  return apiRequest(session(id) + route`/test/${server}`, json('POST', { revision }))
}

export function runDraftPageCommand(id: string, command: string, input?: unknown): Promise<unknown> {
  return apiRequest(`${session(id)}/page-commands`, json('POST', { command, input }))
}

/** Returns the builder's agent the picture of the page that it asked for. */
export function sendDraftCapture(id: string, request: string, capture: object): Promise<void> {
  return apiRequest(session(id) + route`/captures/${request}`, json('POST', capture))
}

export function allowDraftRun(id: string, key: string): Promise<unknown> {
  return apiRequest(`${session(id)}/allow-run`, json('POST', { key }))
}

export function runPluginDraft(id: string, run: object, input?: unknown): Promise<unknown> {
  return apiRequest(`${session(id)}/run`, json('POST', input === undefined ? run : { ...run, input }))
}

function session(id: string) {
  return ROOT + route`/${id}`
}
