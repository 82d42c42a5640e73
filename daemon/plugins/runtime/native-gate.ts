/*
 * Declares the calls through which the runtime reaches plugins' native code, and builds a gate
 * with no hosts behind it. There, calls that need plugin code to answer reject, while upkeep calls
 * succeed and do nothing.
 */
import { ExtensionHostError } from '#shared/plugins/extension-host-error.ts'
import type { PluginSettingsStatus } from '#shared/plugins/plugin-settings.ts'
import type { TypePlugins } from '../../projects/project-types/plugins.ts'

interface Call {
  folder: string
  input?: unknown
  signal?: AbortSignal
  onProgress?: (message: string, url?: string) => void
  turn?: string
  build?: string
  version?: string
  timeoutMs?: number
}

/** What the runtime uses of the gate to plugins' native code. */
export type NativeGate = TypePlugins['native'] & {
  callTool(tool: string, options: Call): Promise<unknown>
  runCommand(command: string, options: Call): Promise<unknown>
  runSettingsCommand(id: string, command: string, locale: string): Promise<PluginSettingsStatus>
  authorizeBrowserOpen(folder: string, plugin: string, signal?: AbortSignal): Promise<void>
  /**
   * The plugin services await this before telling their listeners, so a rejection keeps them from
   * hearing of the change.
   */
  refresh(): Promise<void>
  refreshProject(folder: string): Promise<void>
  reload(id: string): Promise<void>
  closeProject(folder: string): Promise<void>
  quarantined(id: string): boolean
  release(id: string): void
  dispose(): Promise<void>
}

/** Until the extension hosts exist, no native code runs. */
export function withoutHosts(): NativeGate {
  // Returns a rejected promise instead of throwing, so callers handle it like any failed
  // asynchronous call.
  const refuse = () => Promise.reject(new ExtensionHostError('unavailable', "Plugin code can't run here"))
  // Resolves to undefined, so refreshing, closing or disposing repeatedly has no effect.
  const nothing = async () => undefined
  return {
    callTool: refuse,
    runCommand: refuse,
    runSettingsCommand: refuse,
    projectTypeHook: refuse,
    authorizeBrowserOpen: refuse,
    hostGeneration: nothing,
    holdHost: nothing,
    refresh: nothing,
    refreshProject: nothing,
    reload: nothing,
    closeProject: nothing,
    dispose: nothing,
    quarantined: () => false,
    release: () => {},
  }
}
