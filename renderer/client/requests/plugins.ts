import type { PluginTheme } from '#shared/plugins/theme-tokens.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { apiRequest } from '../api-request.ts'
import { request, requestBytes } from '../request.ts'
import { json, query, route } from '../route.ts'

// A project's plugins, and what plugins offer to every page.

/** The two segments by which most routes name a plugin. */
export function pluginIdPath(pluginId: string): string {
  return pluginId.split('/').map(encodeURIComponent).join('/')
}

/** A plugin that the project uses, or could use. */
export interface ProjectPlugin {
  id: string
  /** Absent while the project doesn't use it. */
  status?:
    | 'active'
    | 'needs-consent'
    | 'not-installed'
    | 'incompatible'
    | 'not-applicable'
    | 'disabled'
    | 'invalid'
  displayName: string
  description: string
  /** Empty while it isn't installed. */
  version: string
  /** The version that the project uses; absent while it is off here. */
  used?: string
  /** What stands in the way. */
  issues?: string[]
  /** Why it is on: in every project, or because the folder looks like its kind. */
  everyProject?: boolean
  detected?: boolean
  /** The project's type comes from it. */
  providesType?: boolean
  /** The project has a copy of its own. */
  copy?: boolean
  canCopy?: boolean
  icon?: { type: string; path?: string }
  iconRevision?: string
}

export function listProjectPlugins(projectId: string): Promise<{ plugins: ProjectPlugin[] }> {
  return apiRequest(route`/projects/${projectId}/plugins` + query({ locale: currentLanguage }))
}

export function setProjectPluginOn(projectId: string, pluginId: string, on: boolean): Promise<void> {
  return apiRequest(projectPlugin(projectId, pluginId), json('PUT', { on }))
}

/**
 * Turns a plugin on unless the person has decided otherwise. Returns `undefined` when the project can use it now, else
 * the obstacle.
 */
export async function ensureProjectPluginOn(
  projectId: string,
  pluginId: string,
): Promise<'not-offered' | ProjectPlugin['status']> {
  const { plugins } = await listProjectPlugins(projectId)
  const plugin = plugins.find(({ id }) => id === pluginId)
  if (!plugin) return 'not-offered'
  if (plugin.status === 'active') return undefined
  if (plugin.status === 'invalid' || plugin.used !== undefined) return plugin.status
  await setProjectPluginOn(projectId, pluginId, true)
  return undefined
}

/** Gives the project a copy of the plugin that it can change. */
export function forkProjectPlugin(projectId: string, pluginId: string): Promise<void> {
  return apiRequest(`${projectPlugin(projectId, pluginId)}/fork`, { method: 'POST' })
}

export function deleteProjectPluginFork(projectId: string, pluginId: string): Promise<void> {
  return apiRequest(`${projectPlugin(projectId, pluginId)}/fork`, { method: 'DELETE' })
}

/** Opens the project's copy of a plugin in the Plugin Builder. */
export function openProjectPluginBuilder(projectId: string, pluginId: string): Promise<unknown> {
  const name = pluginId.slice(pluginId.indexOf('/') + 1)
  return apiRequest(route`/projects/${projectId}/plugins/project/${name}/builder`, { method: 'POST' })
}

export function listProjectTypes() {
  return request('GET /project-types', { query: { locale: currentLanguage } })
}

/** A project type is named "publisher/name:type". */
export async function getPluginProjectTypeCover(type: string, signal?: AbortSignal): Promise<Blob> {
  const colon = type.lastIndexOf(':')
  const [pluginId, typeId] = [type.slice(0, colon), type.slice(colon + 1)]
  return requestBytes('GET /plugins/:pluginId/project-types/:typeId/cover', {
    params: { pluginId, typeId },
    signal,
  })
}

export function getPluginProviderIcon(providerId: string, signal?: AbortSignal): Promise<Blob> {
  return requestBytes('GET /plugin-providers/:providerId/icon', { params: { providerId }, signal })
}

export function getPluginAgentIcon(agentId: string, signal?: AbortSignal): Promise<Blob> {
  return requestBytes('GET /plugin-agents/:agentId/icon', { params: { agentId }, signal })
}

/** The plugins and skills that a first message may name. */
export function getComposerCapabilities() {
  return request('GET /composer/capabilities', { query: { locale: currentLanguage } })
}

export interface PluginStarter {
  id: string
  plugin: string
  title: string
  slots: { slot: string; when?: unknown }[]
  run: { prompt: string; skill?: string }
}

/** What Home offers to begin with. */
export function listPluginStarters(): Promise<{ plugins: string[]; commands: PluginStarter[] }> {
  return apiRequest(`/plugin-starters${query({ locale: currentLanguage })}`)
}

export function listPluginThemes(): Promise<PluginTheme[]> {
  return apiRequest(`/plugin-themes${query({ locale: currentLanguage })}`)
}

function projectPlugin(projectId: string, pluginId: string) {
  return `${route`/projects/${projectId}/plugins/`}${pluginIdPath(pluginId)}`
}
