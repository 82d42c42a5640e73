/*
 * Sends the requests about installed plugins, the plugin market, packages from a source or a file,
 * and the GitHub account for publishing. Routes with a publisher and a name get both from
 * `pluginParams`, which splits the id at its slash, while routes under "/plugins" take the whole
 * id as one encoded segment. Installing, uninstalling and switching a plugin for every project
 * first wait for the request and then call `notifyPluginsChanged`, so a rejected request announces
 * nothing. An install needs a digest besides the source or file, and the inspect functions are the
 * step before it.
 */
import type { MarketImageQuery, MarketSettingsInput } from '#shared/plugins/market/api.ts'
import type { PluginSource } from '#shared/plugins/market/sources.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { notifyPluginsChanged } from '../plugin-changes.ts'
import { request, requestBytes } from '../request.ts'
import { changingModels } from './models.ts'
import { pluginParams } from './plugins.ts'

// The installed plugins, and where others come from.

export function listInstalledPlugins() {
  // The language is read when the function is called, so a list fetched earlier keeps the language
  // that it was asked for in.
  return request('GET /plugin-store/plugins', { query: { locale: currentLanguage } })
}

/** In safe mode no plugin runs. */
export function getPluginStoreStatus() {
  return request('GET /plugin-store/status')
}

export function listPluginUpdates() {
  return request('GET /plugin-store/updates')
}

/** `seen`: the capabilities that the person saw. */
export async function setPluginEveryProject(pluginId: string, on: boolean, seen?: string[]): Promise<void> {
  // The request has already begun when `changingModels` receives its promise. Awaiting the result
  // keeps the notification behind it, and a rejection that comes out of here skips the
  // notification.
  await changingModels(
    request('PUT /plugin-store/:publisher/:name/every-project', {
      params: pluginParams(pluginId),
      body: { on, seen },
    }),
  )
  // The id is passed on only when the plugin was turned off, just as after an uninstall. Turning
  // on passes none, like the installs below.
  notifyPluginsChanged(on ? undefined : pluginId)
}

export function restartPlugin(pluginId: string) {
  return request('POST /plugin-store/:publisher/:name/restart', { params: pluginParams(pluginId) })
}

/**
 * Two publishers are at work here. The one in the path comes from `pluginId`, and the `publisher`
 * argument travels in the body: for "a/b" and "c" the path has "a" and the body has "c".
 */
export function exportPluginPackage(pluginId: string, publisher: string, folder: string) {
  return request('POST /plugin-store/:publisher/:name/export', {
    params: pluginParams(pluginId),
    body: { publisher, folder },
  })
}

export function publishPluginToGitHub(pluginId: string) {
  return request('POST /plugin-store/:publisher/:name/publish-github', { params: pluginParams(pluginId) })
}

/** What a plugin did wrong, and what its code printed, since the application started. */
export function getPluginLog(pluginId: string) {
  return request('GET /plugin-store/:publisher/:name/log', { params: pluginParams(pluginId) })
}

/** The longest text that the service takes into a plugin's log. */
export const MAX_PLUGIN_LOG_TEXT = 4000

/**
 * Keeps the beginning of a text that is too long: of 5000 characters the first 4000 are sent. A
 * shorter text goes out unchanged.
 */
export function appendPluginLog(pluginId: string, text: string) {
  return request('POST /plugin-store/:publisher/:name/log', {
    params: pluginParams(pluginId),
    body: { text: text.slice(0, MAX_PLUGIN_LOG_TEXT) },
  })
}

/** What will be removed along with a plugin. */
export function getPluginUninstallPlan(pluginId: string, version: string) {
  return request('GET /plugin-store/:publisher/:name/:version/uninstall', {
    params: { ...pluginParams(pluginId), version },
  })
}

/**
 * `keepData` is sent only when it is true. Otherwise the query leaves it out instead of saying
 * "false", so removing "a/b" at "1.0.0" requests just "/plugin-store/a/b/1.0.0".
 */
export async function uninstallPlugin(pluginId: string, version: string, { keepData = false } = {}) {
  await request('DELETE /plugin-store/:publisher/:name/:version', {
    params: { ...pluginParams(pluginId), version },
    query: { keepData: keepData ? 'true' : undefined },
  })
  // Comes after the awaited request, so that whoever reacts to it by loading the plugins again
  // doesn't do so before the removal was answered.
  notifyPluginsChanged(pluginId)
}

export function getPluginConfiguration(pluginId: string) {
  return request('GET /plugin-store/:publisher/:name/configuration', { params: pluginParams(pluginId) })
}

/**
 * The values are the body itself, with no object around them, so each setting's name is a key at
 * the top level. A null reaches the service, since JSON keeps it, whereas an undefined value would
 * vanish.
 */
export function savePluginConfiguration(pluginId: string, values: Record<string, string | boolean | null>) {
  return request('PUT /plugin-store/:publisher/:name/configuration', {
    params: pluginParams(pluginId),
    body: values,
  })
}

/** What a plugin says of its settings, such as whether a key works. */
export function getPluginSettingsStatus(pluginId: string, signal?: AbortSignal) {
  return request('GET /plugin-store/:publisher/:name/settings-status', {
    params: pluginParams(pluginId),
    query: { locale: currentLanguage },
    signal,
  })
}

export function runPluginSettingsAction(pluginId: string, command: string) {
  return request('POST /plugin-store/:publisher/:name/settings-actions/:command', {
    params: { ...pluginParams(pluginId), command },
    query: { locale: currentLanguage },
  })
}

export function testPluginMcpServer(pluginId: string, server: string) {
  return request('POST /plugin-store/:publisher/:name/mcp-servers/:server/test', {
    params: { ...pluginParams(pluginId), server },
    query: { locale: currentLanguage },
  })
}

/** The tools that the person allowed a plugin to use for good. */
export function getPluginToolAccess(pluginId: string, signal?: AbortSignal) {
  return request('GET /plugin-store/:publisher/:name/tool-access', { params: pluginParams(pluginId), signal })
}

/**
 * The key goes into the body of the DELETE, not into the path. The path names only the plugin.
 */
export function revokePluginToolAccess(pluginId: string, key: string) {
  return request('DELETE /plugin-store/:publisher/:name/tool-access', {
    params: pluginParams(pluginId),
    body: { key },
  })
}

/**
 * The skill's id is a query value, and the plugin's id stays whole: "a/b" becomes the segment
 * "a%2Fb".
 */
export function getPluginSkillContent(pluginId: string, id: string) {
  return request('GET /plugins/:pluginId/skill-content', { params: { pluginId }, query: { id } })
}

export function getPluginMarket() {
  return request('GET /plugin-market', { query: { locale: currentLanguage } })
}

export function getPluginMarketSettings() {
  return request('GET /settings/plugin-market')
}

export function savePluginMarketSettings(settings: MarketSettingsInput) {
  return request('PUT /settings/plugin-market', { body: settings })
}

/** Looks at a plugin before it is installed. The digest names exactly what the person agreed to. */
export function inspectPluginSource(source: PluginSource) {
  return request('POST /plugin-sources/inspect', { query: { locale: currentLanguage }, body: { source } })
}

export async function installPluginSource(source: PluginSource, digest: string) {
  // The answer is kept until the notification is out, because the caller still needs it. Returning
  // the request directly would leave no place to notify after success.
  const added = await request('POST /plugin-sources/install', {
    query: { locale: currentLanguage },
    body: { source, digest },
  })
  notifyPluginsChanged()
  return added
}

export function inspectPluginFile(file: Blob) {
  return request('POST /plugin-sources/file/inspect', {
    query: { locale: currentLanguage },
    ...tarball(file),
  })
}

/**
 * The file fills the whole body, so the digest has to travel in the query, unlike in
 * `installPluginSource`, where both share a JSON body.
 */
export async function installPluginFile(file: Blob, digest: string) {
  const added = await request('POST /plugin-sources/file/install', { query: { digest }, ...tarball(file) })
  notifyPluginsChanged()
  return added
}

/**
 * Goes through `requestBytes` because the answer is a picture and not JSON. The `signal` lets a
 * caller drop an image that is no longer wanted.
 */
export function getPluginMarketImage(
  path: string,
  role: MarketImageQuery['role'],
  source?: string,
  signal?: AbortSignal,
): Promise<Blob> {
  return requestBytes('GET /plugin-market/images', { query: { path, role, source }, signal })
}

export function getPluginMarketAvatar(id: string, signal?: AbortSignal): Promise<Blob> {
  return requestBytes('GET /plugin-market/avatars/:id', { params: { id }, signal })
}

/** The account under which the person publishes plugins. */
export function getGitHubAccount() {
  return request('GET /github/account')
}

export function startGitHubSignIn() {
  return request('POST /github/account/sign-in')
}

export function signOutGitHub() {
  return request('DELETE /github/account')
}

/** An installed plugin's icon, or that of a Plugin Builder session's draft, which may have several to choose from. */
export function getPluginIcon(
  pluginId: string,
  sessionId?: string,
  signal?: AbortSignal,
  path?: string,
): Promise<Blob> {
  // A session id wins over the plugin's id, which is then not sent at all. Without a session
  // `path` is ignored: "a/b" with "icon.png" requests only "/plugins/a%2Fb/icon", and session "s"
  // with the same path requests "/plugins/setup-sessions/s/icon?path=icon.png".
  if (sessionId)
    return requestBytes('GET /plugins/setup-sessions/:id/icon', {
      params: { id: sessionId },
      query: { path },
      signal,
    })
  return requestBytes('GET /plugins/:pluginId/icon', { params: { pluginId }, signal })
}

export function getPluginScreenshot(pluginId: string, index: number, signal?: AbortSignal): Promise<Blob> {
  // The index is turned into text because it becomes a segment of the path, so 0 is sent as "0"
  // and isn't mistaken for a missing value.
  return requestBytes('GET /plugins/:pluginId/screenshots/:index', {
    params: { pluginId, index: String(index) },
    signal,
  })
}

/**
 * Body and content type for a plugin's package, to be spread into a request's options. Inspecting
 * and installing share it, so both send the file in the same way. A caller that adds `headers` of
 * its own after the spread would replace this content type.
 */
function tarball(file: Blob) {
  return { body: file, headers: { 'content-type': 'application/gzip' } }
}
