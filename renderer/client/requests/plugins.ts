import type { ProjectPlugin } from '#shared/plugins/plugin-views.ts'
import { inOwnLanguage } from '../../i18n/bundled-descriptions.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { request, requestBytes } from '../request.ts'

// A project's plugins, and what plugins offer to every page.

export function pluginParams(pluginId: string) {
  const [publisher = '', name = ''] = pluginId.split('/')
  return { publisher, name }
}

export function listProjectPlugins(projectId: string) {
  return request('GET /projects/:projectId/plugins', {
    params: { projectId },
    query: { locale: currentLanguage },
  })
}

/** `seen`: the capabilities that the person saw. */
export function setProjectPluginOn(
  projectId: string,
  pluginId: string,
  on: boolean,
  seen?: string[],
): Promise<void> {
  return request('PUT /projects/:projectId/plugins/:publisher/:name', {
    params: { projectId, ...pluginParams(pluginId) },
    body: { on, seen },
  })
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
export function forkProjectPlugin(projectId: string, pluginId: string) {
  return request('POST /projects/:projectId/plugins/:publisher/:name/fork', {
    params: { projectId, ...pluginParams(pluginId) },
  })
}

export function deleteProjectPluginFork(projectId: string, pluginId: string): Promise<void> {
  return request('DELETE /projects/:projectId/plugins/:publisher/:name/fork', {
    params: { projectId, ...pluginParams(pluginId) },
  })
}

/** Begins a plugin for every project with one that the project made for itself. */
export function openProjectPluginBuilder(projectId: string, pluginId: string) {
  const { name } = pluginParams(pluginId)
  return request('POST /projects/:projectId/plugins/project/:name/builder', { params: { projectId, name } })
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
export async function getComposerCapabilities() {
  const capabilities = await request('GET /composer/capabilities', { query: { locale: currentLanguage } })
  return { ...capabilities, skills: capabilities.skills.map(inOwnLanguage) }
}

/** What Home offers to begin with. */
export function listPluginStarters() {
  return request('GET /plugin-starters', { query: { locale: currentLanguage } })
}

export function listPluginThemes() {
  return request('GET /plugin-themes', { query: { locale: currentLanguage } })
}
