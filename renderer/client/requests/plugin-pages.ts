/*
 * Carries what plugin pages and panels need from the server within one project: commands, storage,
 * models, media, the assistant's history, captures and files. Routes for a single plugin take
 * their path parameters from `pageParams`, and the file requests go through `fromPanel`, which
 * adds a header naming the panel. Several functions unwrap the one field of the answer that
 * callers need. Nothing is cached here, so each call is a new request.
 */
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import type { PageToolAnswer, PanelCaptureAnswer, PluginFetchRequest } from '#shared/plugins/pages/api.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { ifNotFound, request, requestBytes } from '../request.ts'
import { MAX_PLUGIN_LOG_TEXT } from './plugin-store.ts'
import { pluginParams } from './plugins.ts'

// What the interface asks for the plugin pages and panels that it shows in a project.

export function listPluginPanels(projectId: string, locale: InterfaceLocale) {
  // The caller passes the locale here, whereas the other localized lists in this module read
  // `currentLanguage` themselves.
  return request('GET /projects/:projectId/plugin-panels', { params: { projectId }, query: { locale } })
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

export function listRunningCommands(projectId: string) {
  return request('GET /projects/:projectId/plugin-commands/running', { params: { projectId } })
}

export function stopPluginCommand(projectId: string, id: string) {
  return request('DELETE /projects/:projectId/plugin-commands/running/:id', { params: { projectId, id } })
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

export function openPluginPanelRequest(projectId: string, plugin: string, panel: string) {
  return request('POST /projects/:projectId/plugin-panel-open', {
    params: { projectId },
    body: { plugin, panel },
  })
}

export function openPluginBrowserRequest(projectId: string, plugin: string) {
  return request('POST /projects/:projectId/plugin-browser-open', { params: { projectId }, body: { plugin } })
}

/** What plugins changed in the project's files outside a turn. */
export function listPluginChanges(projectId: string) {
  return request('GET /projects/:projectId/plugin-changes', { params: { projectId } })
}

export function undoPluginChange(projectId: string, changeId: string) {
  return request('POST /projects/:projectId/plugin-changes/:changeId/undo', {
    params: { projectId, changeId },
  })
}

export function reportPluginPageError(projectId: string, pluginId: string, text: string) {
  // Keeps the beginning of a long text and cuts the rest at MAX_PLUGIN_LOG_TEXT, so a page can't
  // send an error of unlimited length.
  return request('POST /projects/:projectId/plugin-errors/:publisher/:name', {
    params: pageParams(projectId, pluginId),
    body: { text: text.slice(0, MAX_PLUGIN_LOG_TEXT) },
  })
}

export function pluginNetFetch(projectId: string, pluginId: string, body: PluginFetchRequest) {
  return request('POST /projects/:projectId/plugin-net/:publisher/:name', {
    params: pageParams(projectId, pluginId),
    body,
  })
}

/**
 * Reads back what `setPluginStorage` wrapped. The value is unknown to the type system, so the
 * caller has to check its shape.
 */
export async function getPluginStorage(projectId: string, pluginId: string, key: string): Promise<unknown> {
  const params = { ...pageParams(projectId, pluginId), key }
  return (await request('GET /projects/:projectId/plugin-storage/:publisher/:name/:key', { params })).value
}

export function setPluginStorage(projectId: string, pluginId: string, key: string, value: unknown) {
  // The value is wrapped in an object, so that null, false or a bare string can be stored like any
  // other value.
  return request('PUT /projects/:projectId/plugin-storage/:publisher/:name/:key', {
    params: { ...pageParams(projectId, pluginId), key },
    body: { value },
  })
}

export function getPluginHistory(projectId: string, pluginId: string, limit?: number) {
  return request('GET /projects/:projectId/plugin-data/:publisher/:name/history', {
    params: pageParams(projectId, pluginId),
    query: { limit },
  })
}

export function getPluginUsage(projectId: string, pluginId: string) {
  return request('GET /projects/:projectId/plugin-data/:publisher/:name/usage', {
    params: pageParams(projectId, pluginId),
  })
}

export async function listPluginPageModels(projectId: string, pluginId: string) {
  const params = pageParams(projectId, pluginId)
  return (await request('GET /projects/:projectId/plugin-models/:publisher/:name', { params })).models
}

/**
 * The optional signal lets the caller give up a completion that is still running;
 * `generatePluginMedia` takes one for the same reason.
 */
export function completePluginModel(projectId: string, pluginId: string, body: object, signal?: AbortSignal) {
  return request('POST /projects/:projectId/plugin-models/:publisher/:name/complete', {
    params: pageParams(projectId, pluginId),
    body,
    signal,
  })
}

/**
 * `kind` is a kind of audio, so it has a meaning only with media 'audio'. The types don't enforce
 * that.
 */
export function listPluginPageMedia(
  projectId: string,
  pluginId: string,
  media: 'image' | 'audio',
  kind?: AudioKind,
) {
  return request('GET /projects/:projectId/plugin-media/:publisher/:name', {
    params: pageParams(projectId, pluginId),
    query: { media, kind },
  })
}

export function generatePluginMedia(projectId: string, pluginId: string, body: object, signal?: AbortSignal) {
  return request('POST /projects/:projectId/plugin-media/:publisher/:name/generate', {
    params: pageParams(projectId, pluginId),
    body,
    signal,
  })
}

/**
 * The history is kept apart by panel, so the panel has to be named. It goes in the query here,
 * while `runPluginAssistant` posts it in the body to the same route.
 */
export async function getPluginAssistantHistory(projectId: string, pluginId: string, panel: string) {
  const { entries } = await request('GET /projects/:projectId/plugin-assistant/:publisher/:name', {
    params: pageParams(projectId, pluginId),
    query: { panel },
  })
  return entries
}

export function clearPluginAssistantHistory(projectId: string, pluginId: string, panel: string) {
  return request('DELETE /projects/:projectId/plugin-assistant/:publisher/:name', {
    params: pageParams(projectId, pluginId),
    query: { panel },
  })
}

/**
 * `id` and `path` hold the same string, as `addPluginLibraryFile` fills both from the path in the
 * answer.
 */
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
  // The body is the file's bytes, which leaves the query for the name and the prompt. The new Blob
  // gives both accepted kinds of input one form and has no media type of its own; the type
  // returned below comes from the server.
  const added = await request('POST /projects/:projectId/plugin-library/:publisher/:name', {
    params: pageParams(projectId, pluginId),
    query: { name, prompt },
    body: new Blob([bytes]),
  })
  return { id: added.path, path: added.path, name: added.name, mediaType: added.mediaType }
}

/** Gives the agent the picture of a panel that it asked for. False when nobody waits for it any more. */
export function sendPanelCapture(projectId: string, id: string, body: PanelCaptureAnswer) {
  // The route calls its parameter `request`, so the id of the capture is passed under that name.
  // `answerPageTool` does the same.
  const params = { projectId, request: id }
  return wasAwaited(request('POST /projects/:projectId/plugin-panel-captures/:request', { params, body }))
}

/** Answers a call of a tool that a plugin's page provides. False when nobody waits for it any more. */
export function answerPageTool(projectId: string, id: string, body: PageToolAnswer) {
  const params = { projectId, request: id }
  return wasAwaited(request('POST /projects/:projectId/plugin-page-tools/:request', { params, body }))
}

/**
 * Turns an answer without content into a boolean. Success gives true. A failure goes to
 * `ifNotFound`: if that returns null or undefined the result is false, and if it throws, the
 * caller gets the error.
 */
async function wasAwaited(answering: Promise<void>) {
  return (await answering.then(() => true, ifNotFound)) ?? false
}

/**
 * Fills :projectId, :publisher and :name of the plugin routes, the last two from the plugin's id.
 * `runPluginAssistant` uses it too, so a change here reaches beyond this module.
 */
export function pageParams(projectId: string, pluginId: string) {
  return { projectId, ...pluginParams(pluginId) }
}

export function listPluginPageFiles(
  projectId: string,
  pluginId: string,
  { path, recursive = false }: { path?: string; recursive?: boolean } = {},
  panel?: string,
) {
  // `recursive` is sent as 'true' or left undefined, never as 'false'. Without a path, the choice
  // of folder is left to the server.
  return request('GET /projects/:projectId/plugin-files/:publisher/:name', {
    ...fromPanel(projectId, pluginId, panel),
    query: { path, recursive: recursive ? 'true' : undefined },
  })
}

export function getPluginPageFile(projectId: string, pluginId: string, path: string, panel?: string) {
  return requestBytes('GET /projects/:projectId/plugin-files/:publisher/:name/content', {
    ...fromPanel(projectId, pluginId, panel),
    query: { path },
  })
}

export async function writePluginPageFile(
  projectId: string,
  pluginId: string,
  path: string,
  bytes: Blob | BufferSource,
  panel?: string,
) {
  // The bytes take up the body, so the path goes in the query. Creating a folder and moving a file
  // have no bytes to send and put their paths in the body.
  const { value } = await request('PUT /projects/:projectId/plugin-files/:publisher/:name/content', {
    ...fromPanel(projectId, pluginId, panel),
    query: { path },
    body: new Blob([bytes]),
  })
  return value
}

export async function createPluginPageFolder(
  projectId: string,
  pluginId: string,
  path: string,
  panel?: string,
) {
  const { value } = await request('POST /projects/:projectId/plugin-files/:publisher/:name/folder', {
    ...fromPanel(projectId, pluginId, panel),
    body: { path },
  })
  return value
}

/**
 * Both paths belong to the same project and plugin, since a single set of path parameters covers
 * the request.
 */
export async function movePluginPageFile(
  projectId: string,
  pluginId: string,
  from: string,
  to: string,
  panel?: string,
) {
  const { value } = await request('POST /projects/:projectId/plugin-files/:publisher/:name/move', {
    ...fromPanel(projectId, pluginId, panel),
    body: { from, to },
  })
  return value
}

export async function deletePluginPageFile(
  projectId: string,
  pluginId: string,
  path: string,
  panel?: string,
) {
  // Awaited without returning anything, so callers learn only that the deletion succeeded, or get
  // the error.
  await request('DELETE /projects/:projectId/plugin-files/:publisher/:name', {
    ...fromPanel(projectId, pluginId, panel),
    query: { path },
  })
}

/** File requests name their panel, so that those of a running page tool join the workspace lock of its caller. */
function fromPanel(projectId: string, pluginId: string, panel: string | undefined) {
  // The result is spread into the request's options, next to the query or body of the caller. An
  // undefined or empty panel leaves the headers undefined, so no panel is named.
  return { params: pageParams(projectId, pluginId), headers: panel ? { 'x-plugin-panel': panel } : undefined }
}
