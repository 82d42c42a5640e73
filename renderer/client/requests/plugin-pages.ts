import { currentLanguage } from '../../i18n/language.ts'
import { ApiError } from '../api-error.ts'
import { apiRequest } from '../api-request.ts'
import { request } from '../request.ts'
import { json, query, requestDirect, route, upload } from '../route.ts'
import { MAX_PLUGIN_LOG_TEXT } from './plugin-store.ts'
import { pluginIdPath } from './plugins.ts'

// What the interface asks for the plugin pages and panels that it shows in a project.

export function listPluginPanels(projectId: string, locale: string): Promise<unknown> {
  return apiRequest(route`/projects/${projectId}/plugin-panels` + query({ locale }))
}

export function listPluginCommands(projectId: string) {
  return request('GET /projects/:projectId/plugin-commands', {
    params: { projectId },
    query: { locale: currentLanguage },
  })
}

export function postPluginCommand(projectId: string, command: string, input?: unknown) {
  return request('POST /projects/:projectId/plugin-commands', {
    params: { projectId },
    body: { command, input },
  })
}

export function getPluginPreviewContributions(projectId: string) {
  return request('GET /projects/:projectId/plugin-preview', {
    params: { projectId },
    query: { locale: currentLanguage },
  })
}

export function listPluginCanvasNodes(projectId: string) {
  return request('GET /projects/:projectId/plugin-canvas', {
    params: { projectId },
    query: { locale: currentLanguage },
  })
}

export function listPluginBrowserShortcuts(projectId: string) {
  return request('GET /projects/:projectId/plugin-browser-shortcuts', {
    params: { projectId },
    query: { locale: currentLanguage },
  })
}

export function openPluginPanelRequest(projectId: string, plugin: string, panel: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/plugin-panel-open`, json('POST', { plugin, panel }))
}

export function openPluginBrowserRequest(projectId: string, plugin: string) {
  return request('POST /projects/:projectId/plugin-browser-open', { params: { projectId }, body: { plugin } })
}

/** What plugins changed in the project's files outside a turn. */
export function listPluginChanges(projectId: string): Promise<unknown> {
  return apiRequest(route`/projects/${projectId}/plugin-changes`)
}

export function undoPluginChange(projectId: string, changeId: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/plugin-changes/${changeId}/undo`, { method: 'POST' })
}

export function reportPluginPageError(projectId: string, pluginId: string, text: string): Promise<void> {
  const body = { text: text.slice(0, MAX_PLUGIN_LOG_TEXT) }
  return apiRequest(page(projectId, 'plugin-errors', pluginId), json('POST', body))
}

export function pluginNetFetch(projectId: string, pluginId: string, request: object): Promise<unknown> {
  return apiRequest(page(projectId, 'plugin-net', pluginId), json('POST', request))
}

export async function getPluginStorage(projectId: string, pluginId: string, key: string): Promise<unknown> {
  const path = page(projectId, 'plugin-storage', pluginId) + route`/${key}`
  return (await apiRequest<{ value: unknown }>(path)).value
}

export function setPluginStorage(
  projectId: string,
  pluginId: string,
  key: string,
  value: unknown,
): Promise<void> {
  return apiRequest(page(projectId, 'plugin-storage', pluginId) + route`/${key}`, json('PUT', { value }))
}

export function getPluginHistory(projectId: string, pluginId: string, limit?: number): Promise<unknown> {
  return apiRequest(`${page(projectId, 'plugin-data', pluginId)}/history${query({ limit })}`)
}

export function getPluginUsage(projectId: string, pluginId: string): Promise<unknown> {
  return apiRequest(`${page(projectId, 'plugin-data', pluginId)}/usage`)
}

export async function listPluginPageModels(projectId: string, pluginId: string): Promise<unknown> {
  return (await apiRequest<{ models: unknown }>(page(projectId, 'plugin-models', pluginId))).models
}

export function completePluginModel(
  projectId: string,
  pluginId: string,
  request: object,
  signal?: AbortSignal,
): Promise<unknown> {
  const path = `${page(projectId, 'plugin-models', pluginId)}/complete`
  return apiRequest(path, { ...json('POST', request), signal })
}

export function listPluginPageMedia(
  projectId: string,
  pluginId: string,
  media: 'image' | 'audio',
  kind?: string,
): Promise<unknown> {
  return apiRequest(page(projectId, 'plugin-media', pluginId) + query({ media, kind }))
}

export function generatePluginMedia(
  projectId: string,
  pluginId: string,
  request: object,
  signal?: AbortSignal,
): Promise<unknown> {
  const path = `${page(projectId, 'plugin-media', pluginId)}/generate`
  return apiRequest(path, { ...json('POST', request), signal })
}

export async function getPluginAssistantHistory(
  projectId: string,
  pluginId: string,
  panel: string,
): Promise<unknown> {
  const path = page(projectId, 'plugin-assistant', pluginId) + query({ panel })
  return (await apiRequest<{ entries: unknown }>(path)).entries
}

export function clearPluginAssistantHistory(
  projectId: string,
  pluginId: string,
  panel: string,
): Promise<void> {
  return apiRequest(page(projectId, 'plugin-assistant', pluginId) + query({ panel }), { method: 'DELETE' })
}

export interface PluginLibraryFile {
  id: string
  path: string
  name: string
  mediaType: string
}

/** Adds a file that a plugin's page made to the project's media. */
export async function addPluginLibraryFile(
  projectId: string,
  pluginId: string,
  name: string,
  bytes: Blob | BufferSource,
  prompt?: string,
): Promise<PluginLibraryFile> {
  const added = await apiRequest<Omit<PluginLibraryFile, 'id'>>(
    page(projectId, 'plugin-library', pluginId) + query({ name, prompt }),
    upload('POST', bytes),
  )
  return { id: added.path, path: added.path, name: added.name, mediaType: added.mediaType }
}

/** Gives the agent the picture of a panel that it asked for. False when nobody waits for it any more. */
export function sendPanelCapture(projectId: string, request: string, capture: object): Promise<boolean> {
  return answerWaiting(route`/projects/${projectId}/plugin-panel-captures/${request}`, capture)
}

/** Answers a call of a tool that a plugin's page provides. False when nobody waits for it any more. */
export function answerPageTool(projectId: string, request: string, answer: object): Promise<boolean> {
  return answerWaiting(route`/projects/${projectId}/plugin-page-tools/${request}`, answer)
}

async function answerWaiting(path: string, answer: object) {
  try {
    await apiRequest(path, json('POST', answer))
    return true
  } catch (error) {
    if (error instanceof ApiError && error.status === 404) return false
    throw error
  }
}

// The path of a page's files. Changes name their panel, so that it isn't notified of its own.

export function pluginFilesPath(projectId: string, pluginId: string): string {
  return page(projectId, 'plugin-files', pluginId)
}

export function pluginPanelHeader(panel?: string): Record<string, string> {
  return panel ? { 'x-plugin-panel': panel } : {}
}

export function listPluginPageFiles(
  projectId: string,
  pluginId: string,
  { path, recursive = false }: { path?: string; recursive?: boolean } = {},
  panel?: string,
): Promise<unknown> {
  const folder = query({ path, recursive: recursive && 'true' })
  return apiRequest(pluginFilesPath(projectId, pluginId) + folder, { headers: pluginPanelHeader(panel) })
}

export async function getPluginPageFile(
  projectId: string,
  pluginId: string,
  path: string,
  panel?: string,
): Promise<Blob> {
  const address = `${pluginFilesPath(projectId, pluginId)}/content${query({ path })}`
  return (await requestDirect(address, { headers: pluginPanelHeader(panel) })).blob()
}

export function writePluginPageFile(
  projectId: string,
  pluginId: string,
  path: string,
  bytes: Blob | BufferSource,
  panel?: string,
): Promise<unknown> {
  const { headers, ...options } = upload('PUT', bytes)
  return changeFiles(`${pluginFilesPath(projectId, pluginId)}/content${query({ path })}`, {
    ...options,
    headers: { ...headers, ...pluginPanelHeader(panel) },
  })
}

export function createPluginPageFolder(
  projectId: string,
  pluginId: string,
  path: string,
  panel?: string,
): Promise<unknown> {
  return changeFiles(`${pluginFilesPath(projectId, pluginId)}/folder`, {
    ...json('POST', { path }),
    headers: pluginPanelHeader(panel),
  })
}

export function movePluginPageFile(
  projectId: string,
  pluginId: string,
  from: string,
  to: string,
  panel?: string,
): Promise<unknown> {
  return changeFiles(`${pluginFilesPath(projectId, pluginId)}/move`, {
    ...json('POST', { from, to }),
    headers: pluginPanelHeader(panel),
  })
}

export function deletePluginPageFile(
  projectId: string,
  pluginId: string,
  path: string,
  panel?: string,
): Promise<void> {
  return apiRequest(pluginFilesPath(projectId, pluginId) + query({ path }), {
    method: 'DELETE',
    headers: pluginPanelHeader(panel),
  })
}

async function changeFiles(path: string, options: RequestInit) {
  return (await apiRequest<{ value: unknown }>(path, options)).value
}

function page(projectId: string, service: string, pluginId: string) {
  return `${route`/projects/${projectId}/${service}`}/${pluginIdPath(pluginId)}`
}
