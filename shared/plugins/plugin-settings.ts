import { asRecord } from '#shared/core/record.ts'
import type { PluginManifest } from './manifest/schema.ts'

export const SETTINGS_STATUS_COMMAND = 'settings-status'

export interface PluginSettingsView {
  /** Names of configuration fields, in row order. */
  fields: string[]
  /** The plugin shows a status row and can answer a status read. */
  status: boolean
  /** The plugin has the `sessions` capability. */
  connection: boolean
  /** Each `id` is a command's. */
  actions: { id: string; title: string; description?: string }[]
}

/** `undefined` until the plugin can answer a status read: its fields and commands are ordinary ones then. */
export function pluginSettingsView(
  manifest: PluginManifest,
  localize = (text: string) => text,
): PluginSettingsView | undefined {
  const rows = manifest.contributes?.settings?.groups.flatMap((group) => group.rows)
  if (!rows) return undefined
  const status =
    rows.some((row) => 'widget' in row && row.widget === 'status') && hasSettingsStatusCommand(manifest)
  const connection = manifest.capabilities?.sessions === true
  if (!status && !connection) return undefined
  return {
    fields: rows.filter((row) => 'field' in row).map((row) => row.field),
    status,
    connection,
    actions: rows
      .filter((row) => 'action' in row)
      .map(({ action, title, description }) => ({
        id: action.command,
        title: localize(title),
        ...(description && { description: localize(description) }),
      })),
  }
}

export function hasSettingsStatusCommand({ entrypoints, contributes }: PluginManifest): boolean {
  if (!entrypoints?.native) return false
  return (contributes?.commands ?? []).some(
    ({ id, run }) =>
      id === SETTINGS_STATUS_COMMAND && 'native' in run && run.changesFiles === false && !run.build,
  )
}

/** Settings commands run only from the plugin's settings, and are left out of its ordinary commands. */
export function isPluginSettingsCommand(manifest: PluginManifest, commandId: string): boolean {
  const view = pluginSettingsView(manifest)
  if (!view) return false
  return (
    (view.status && commandId === SETTINGS_STATUS_COMMAND) || view.actions.some(({ id }) => id === commandId)
  )
}

/** What a native settings command returns. `expiresAt` is in milliseconds since 1970. */
export interface PluginSettingsStatus {
  message: string
  link?: { title: string; url: string; expiresAt: number }
  detail?: string
  code?: { text: string; expiresAt: number }
  /** The view's actions that apply now. */
  actions: string[]
}

const MAX_STATUS_ACTIONS = 10
const LATEST_DATE = 8_640_000_000_000_000

/** The value comes from plugin code, so only known fields of bounded size pass. Throws on any other. */
export function readPluginSettingsStatus(value: unknown, view: PluginSettingsView): PluginSettingsStatus {
  const { message, link, detail, code, actions } = asRecord(value)
  return {
    message: readText(message, 500),
    ...(link !== undefined && { link: readLink(asRecord(link)) }),
    ...(detail !== undefined && { detail: readText(detail, 2000) }),
    ...(code !== undefined && { code: readCode(asRecord(code)) }),
    actions: readActions(actions, view),
  }
}

function readLink({ title, url, expiresAt }: Record<string, unknown>) {
  const link = { title: readText(title, 100), url: readText(url, 8192), expiresAt: readTime(expiresAt) }
  const address = URL.parse(link.url)
  check(address?.protocol === 'https:' && !address.username && !address.password)
  return link
}

function readCode({ text, expiresAt }: Record<string, unknown>) {
  return { text: readText(text, 200), expiresAt: readTime(expiresAt) }
}

function readActions(value: unknown, view: PluginSettingsView): string[] {
  check(Array.isArray(value) && value.length <= MAX_STATUS_ACTIONS)
  const actions = [...new Set(value)]
  check(actions.every((action) => view.actions.some(({ id }) => id === action)))
  return actions
}

function readText(value: unknown, maxLength: number) {
  check(typeof value === 'string' && value.length > 0 && value.length <= maxLength)
  return value
}

function readTime(value: unknown) {
  check(typeof value === 'number' && Number.isInteger(value) && value > 0 && value <= LATEST_DATE)
  return value
}

function check(holds: boolean): asserts holds {
  if (!holds) throw new Error('The plugin returned invalid settings status')
}
