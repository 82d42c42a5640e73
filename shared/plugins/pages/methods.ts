import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'

export const PLUGIN_UI_TOAST_TONES = ['default', 'success', 'danger'] as const
export const PLUGIN_UI_FETCH_METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'] as const

/** A request as UTF-8 JSON, in which a Blob counts as an empty object. */
export const PLUGIN_UI_MESSAGE_MAX_BYTES = 256 * 1024
/** The same for `models.complete`, `assistant.run` and `media.generate`. */
export const PLUGIN_UI_MODEL_MESSAGE_MAX_BYTES = 2 * 1024 * 1024
/** Short, because it travels in a query string. */
export const PLUGIN_UI_LIBRARY_PROMPT_MAX = 1000
export const PLUGIN_UI_CONTEXT_LABEL_MAX = 120
export const PLUGIN_UI_CONTEXT_TEXT_MAX = 8000
export const PLUGIN_UI_COMPOSER_ATTACHMENTS_MAX = 10
export const PLUGIN_UI_HISTORY_MAX = 100

export const STORAGE_KEY = /^[\w.-]{1,100}$/

/** Text is base64. */
export interface PluginUiImage {
  data: Blob | string
  type?: unknown
}

/** Members that the window forwards unread; the service checks them. */
type Forwarded = Record<string, unknown>
type NoParams = Record<never, never>

interface AddedAsset {
  data: Blob
  name: string
  prompt?: string
}

/** What a page can ask for, with each method's parameters as `readPluginUiRequest` guarantees them. */
export interface PluginUiParams {
  'theme.get': NoParams
  'project.info': NoParams
  'storage.get': { key: string }
  'storage.set': { key: string; value: unknown }
  'selection.get': NoParams
  'composer.fill': { text?: string; attachments?: { name: string; data: Blob | string; type?: string }[] }
  'command.run': { command: string; input?: unknown }
  'ui.toast': { message: string; tone?: (typeof PLUGIN_UI_TOAST_TONES)[number] }
  'ui.confirm': { title: string; message?: string; confirmLabel?: string }
  'files.list': { path?: string; recursive?: boolean }
  'files.read': { path: string }
  'files.write': { path: string; data: Blob | string }
  'files.createFolder': { path: string }
  'files.move': { from: string; to: string }
  'files.delete': { path: string }
  'history.list': { limit?: number }
  'usage.get': NoParams
  'net.fetch': {
    url: string
    method?: (typeof PLUGIN_UI_FETCH_METHODS)[number]
    headers?: Record<string, string>
    body?: string
  }
  'browser.open': { url: string }
  'context.set': { label: string; text: string } | { label?: undefined; text?: undefined }
  'models.list': NoParams
  /** A message that is no object is the service's to refuse. */
  'models.complete': Forwarded & { messages: ({ images?: PluginUiImage[] } | null)[]; call?: string }
  'models.cancel': { call: string }
  'panel.open': { panel: string; state?: unknown }
  'assets.add': AddedAsset
  /** The name of `assets.add` before plugin API 2.38.0; it may go at 3.0.0. */
  'library.add': AddedAsset
  'assistant.run': Forwarded & { text: string; images?: PluginUiImage[]; call: string }
  'assistant.history': NoParams
  'assistant.clear': NoParams
  'media.models': { media: 'image' | 'audio'; kind?: AudioKind }
  'media.generate': Forwarded & { images?: Blob[]; call: string }
  'media.cancel': { call: string }
}

export type PluginUiMethod = keyof PluginUiParams

export type PluginUiRequest = {
  [Method in PluginUiMethod]: { id: number; method: Method; params: PluginUiParams[Method] }
}[PluginUiMethod]
