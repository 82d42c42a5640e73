import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { isRecord } from '#shared/core/record.ts'
import type { PageTheme } from './page-theme.ts'

export const PLUGIN_UI_PROTOCOL_VERSION = 1
export const PLUGIN_UI_HANDSHAKE = 'brivalto-plugin-ui'

/** A plugin's storage in one project: all its keys together, as UTF-8 JSON. */
export const PLUGIN_UI_STORAGE_MAX_BYTES = 1024 * 1024
export const PLUGIN_UI_FETCH_RESPONSE_MAX_BYTES = 5 * 1024 * 1024
export const PLUGIN_UI_FETCH_TIMEOUT_MS = 30_000
/** The time that a window has for a panel's screenshot, from its claim. */
export const PANEL_SCREENSHOT_CAPTURE_MS = 20_000

/** Posted to the frame once per load, with the page's end of a new channel. */
export interface PluginUiHandshake {
  type: typeof PLUGIN_UI_HANDSHAKE
  protocol: typeof PLUGIN_UI_PROTOCOL_VERSION
  plugin: { id: string; version: string; panel: string }
  locale: InterfaceLocale
  theme: PageTheme & { event: 'theme' }
  /** The state that the panel was opened with. It isn't sent again as an "open" event. */
  opened?: { state: unknown }
}

/** `result` is null when the method returns nothing. */
export type PluginUiReply = { id: number; result: unknown } | { id: number; error: string }

/** From the window to the page. Commands are named without their plugin. */
export type PluginUiEvent =
  | (PageTheme & { event: 'theme' })
  | { event: 'visibility'; visible: boolean }
  | { event: 'ping' }
  | { event: 'open'; state: unknown }
  /** Without `paths`, any file may have changed. */
  | { event: 'files'; paths?: string[]; truncated?: true }
  | { event: 'progress'; command: string; message: string }
  | { event: 'command'; command: string; result?: unknown; error?: string }
  | (PluginAssistantEvent & { event: 'assistant'; call: string })

export type PluginAssistantEvent =
  | { type: 'text'; text: string }
  | { type: 'tool'; id: string; name: string; input: unknown }
  | { type: 'tool.result'; id: string; name: string; result: string; error?: true }

/** From the window to the page. Calls are numbered from 0 on each channel. */
export type PluginUiToolCall =
  | { toolCall: number; name: string; input: unknown }
  | { toolCall: number; cancel: true }

export type PluginUiToolMessage = { toolCall: number } & (
  | { accepted: true }
  | { progress: string }
  | { error: string }
  | { result: unknown }
)

const TOOL_PROGRESS_MAX = 2000
const TOOL_ERROR_MAX = 4000

/** A page's answer to a tool call; `undefined` for any other message. */
export function readPluginUiToolMessage(value: unknown): PluginUiToolMessage | undefined {
  if (!isRecord(value)) return undefined
  const { toolCall, accepted, progress, error, result } = value
  if (typeof toolCall !== 'number' || !Number.isSafeInteger(toolCall)) return undefined
  if (accepted === true) return { toolCall, accepted }
  if (typeof progress === 'string') return { toolCall, progress: progress.slice(0, TOOL_PROGRESS_MAX) }
  if (typeof error === 'string')
    return { toolCall, error: error.slice(0, TOOL_ERROR_MAX) || "The page's tool failed" }
  return 'result' in value ? { toolCall, result } : undefined
}
