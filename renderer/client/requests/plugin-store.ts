import { currentLanguage } from '../../i18n/language.ts'
import { apiRequest } from '../api-request.ts'
import { notifyPluginsChanged } from '../plugin-changes.ts'
import { requestBytes } from '../request.ts'
import { getBytes, json, query, requestDirect, route } from '../route.ts'
import { changingModels } from './models.ts'
import { pluginIdPath } from './plugins.ts'

// The installed plugins, and where others come from.

export function listInstalledPlugins(): Promise<unknown> {
  return apiRequest(`/plugin-store/plugins${query({ locale: currentLanguage })}`)
}

/** In safe mode no plugin runs. */
export function getPluginStoreStatus(): Promise<{ safeMode: boolean }> {
  return apiRequest('/plugin-store/status')
}

export function listPluginUpdates(): Promise<unknown> {
  return apiRequest('/plugin-store/updates')
}

export async function setPluginEveryProject(pluginId: string, on: boolean): Promise<void> {
  await changingModels(apiRequest<unknown>(`${stored(pluginId)}/every-project`, json('PUT', { on })))
  notifyPluginsChanged(on ? undefined : pluginId)
}

export function restartPlugin(pluginId: string): Promise<void> {
  return apiRequest(`${stored(pluginId)}/restart`, { method: 'POST' })
}

export function exportPluginPackage(pluginId: string, publisher: string, folder: string): Promise<unknown> {
  return apiRequest(`${stored(pluginId)}/export`, json('POST', { publisher, folder }))
}

export function publishPluginToGitHub(pluginId: string): Promise<unknown> {
  return apiRequest(`${stored(pluginId)}/publish-github`, { method: 'POST' })
}

/** What a plugin did wrong, and what its code printed, since the application started. */
export interface PluginLog {
  /** The oldest first. */
  entries: { at: string; level: string; source: string; text: string }[]
  /** It failed too often and is off until the person lets it run again. */
  quarantined: boolean
}

export function getPluginLog(pluginId: string): Promise<PluginLog> {
  return apiRequest(`${stored(pluginId)}/log`)
}

/** The longest text that the service takes into a plugin's log. */
export const MAX_PLUGIN_LOG_TEXT = 4000

export function appendPluginLog(pluginId: string, text: string): Promise<void> {
  return apiRequest(`${stored(pluginId)}/log`, json('POST', { text: text.slice(0, MAX_PLUGIN_LOG_TEXT) }))
}

/** What will be removed along with a plugin. */
export function getPluginUninstallPlan(pluginId: string, version: string): Promise<unknown> {
  return apiRequest(stored(pluginId) + route`/${version}/uninstall`)
}

export async function uninstallPlugin(
  pluginId: string,
  version: string,
  { keepData = false } = {},
): Promise<void> {
  const path = stored(pluginId) + route`/${version}` + query({ keepData: keepData && 'true' })
  await apiRequest(path, { method: 'DELETE' })
  notifyPluginsChanged(pluginId)
}

export function getPluginConfiguration(pluginId: string): Promise<unknown> {
  return apiRequest(`${stored(pluginId)}/configuration`)
}

export function savePluginConfiguration(pluginId: string, values: object): Promise<unknown> {
  return apiRequest(`${stored(pluginId)}/configuration`, json('PUT', values))
}

/** What a plugin says of its settings, such as whether a key works. */
export function getPluginSettingsStatus(pluginId: string, signal?: AbortSignal): Promise<unknown> {
  return apiRequest(`${stored(pluginId)}/settings-status${query({ locale: currentLanguage })}`, { signal })
}

export function runPluginSettingsAction(pluginId: string, command: string): Promise<unknown> {
  const path = stored(pluginId) + route`/settings-actions/${command}` + query({ locale: currentLanguage })
  return apiRequest(path, { method: 'POST' })
}

export function testPluginMcpServer(pluginId: string, server: string): Promise<unknown> {
  const path = stored(pluginId) + route`/mcp-servers/${server}/test` + query({ locale: currentLanguage })
  return apiRequest(path, { method: 'POST' })
}

/** The tools that the person allowed a plugin to use for good. */
export function getPluginToolAccess(pluginId: string, signal?: AbortSignal): Promise<unknown> {
  return apiRequest(`${stored(pluginId)}/tool-access`, { signal })
}

export function revokePluginToolAccess(pluginId: string, key: string): Promise<unknown> {
  return apiRequest(`${stored(pluginId)}/tool-access`, json('DELETE', { key }))
}

export function getPluginSkillContent(
  pluginId: string,
  id: string,
): Promise<{ id: string; content: string }> {
  return apiRequest(route`/plugins/${pluginId}/skill-content` + query({ id }))
}

export function getPluginMarket(): Promise<unknown> {
  return apiRequest(`/plugin-market${query({ locale: currentLanguage })}`)
}

export function getPluginMarketSettings(): Promise<unknown> {
  return apiRequest('/settings/plugin-market')
}

export function savePluginMarketSettings(settings: object): Promise<unknown> {
  return apiRequest('/settings/plugin-market', json('PUT', settings))
}

/** Looks at a plugin before it is installed. The digest names exactly what the person agreed to. */
export function inspectPluginSource(source: unknown): Promise<unknown> {
  return apiRequest(`/plugin-sources/inspect${query({ locale: currentLanguage })}`, json('POST', { source }))
}

export async function installPluginSource(source: unknown, digest: string): Promise<unknown> {
  const path = `/plugin-sources/install${query({ locale: currentLanguage })}`
  const answer = await apiRequest<unknown>(path, json('POST', { source, digest }))
  notifyPluginsChanged()
  return answer
}

export function inspectPluginFile(file: Blob): Promise<unknown> {
  return uploadPluginPackage(`/plugin-sources/file/inspect${query({ locale: currentLanguage })}`, file)
}

export async function installPluginFile(file: Blob, digest: string): Promise<unknown> {
  const answer = await uploadPluginPackage(`/plugin-sources/file/install${query({ digest })}`, file)
  notifyPluginsChanged()
  return answer
}

export function getPluginMarketImage(
  path: string,
  role: string,
  source?: string,
  signal?: AbortSignal,
): Promise<Blob> {
  return getBytes(`/plugin-market/images${query({ path, role, source })}`, signal)
}

export function getPluginMarketAvatar(id: string, signal?: AbortSignal): Promise<Blob> {
  return getBytes(route`/plugin-market/avatars/${id}`, signal)
}

/** The account under which the person publishes plugins. */
export function getGitHubAccount(): Promise<unknown> {
  return apiRequest('/github/account')
}

export function startGitHubSignIn(): Promise<unknown> {
  return apiRequest('/github/account/sign-in', { method: 'POST' })
}

export function signOutGitHub(): Promise<unknown> {
  return apiRequest('/github/account', { method: 'DELETE' })
}

/** An installed plugin's icon, or that of a Plugin Builder session's draft, which may have several to choose from. */
export function getPluginIcon(
  pluginId: string,
  sessionId?: string,
  signal?: AbortSignal,
  path?: string,
): Promise<Blob> {
  if (sessionId) return getBytes(route`/plugins/setup-sessions/${sessionId}/icon` + query({ path }), signal)
  return requestBytes('GET /plugins/:pluginId/icon', { params: { pluginId }, signal })
}

export function getPluginScreenshot(pluginId: string, index: number, signal?: AbortSignal): Promise<Blob> {
  return requestBytes('GET /plugins/:pluginId/screenshots/:index', {
    params: { pluginId, index: String(index) },
    signal,
  })
}

function stored(pluginId: string) {
  return `/plugin-store/${pluginIdPath(pluginId)}`
}

async function uploadPluginPackage(path: string, file: Blob): Promise<unknown> {
  const headers = { 'content-type': 'application/gzip' }
  return (await requestDirect(path, { method: 'POST', body: file, headers })).json()
}
