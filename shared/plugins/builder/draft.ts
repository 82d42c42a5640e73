import type { PluginHook } from '../host/plugin-hooks.ts'
import type { PluginIcon } from '../plugin-icon.ts'
import type { PluginAdds } from '../plugin-package.ts'
import type { PluginLogEntry, PluginMcpTestResult } from '../plugin-views.ts'

/** One workspace of the Plugin Builder. */
export interface PluginSetupSummary {
  id: string
  projectId: string
  mode: 'create' | 'edit'
  /** The installed plugin that the workspace edits or last installed. */
  pluginId?: string
  title: string
  icon?: PluginIcon
  /** Milliseconds since 1970. */
  createdAt: number
  updatedAt: number
  /** "installed" also when the draft has changed since. "working" while its agent or the Builder works on it. */
  status: 'working' | 'installed' | 'ready' | 'idle'
}

/** The draft as it is on disk now. Without one, `files` and `errors` are empty and the rest is absent. */
export interface PluginDraftView {
  files: PluginDraftFile[]
  /** What the agent must fix first, a sentence each. */
  errors: string[]
  /** A fingerprint of the files. Actions name the one that the person looked at. */
  revision?: string
  /** The revision that was installed from this workspace. */
  installedRevision?: string
  /** Only of a draft without errors. */
  plugin?: DraftPluginSummary
  /** The draft's folder within the workspace; "." for the workspace itself. */
  path?: string
  /** By MCP server. A result for another revision is out of date. */
  checks?: Record<string, DraftServerCheck>
  /** Only of a draft with native code: the person allowed it to run, asking for what it asks for now. */
  runAllowed?: boolean
  /** Absent while installing would change nothing. */
  update?: DraftUpdate
}

export interface PluginDraftFile {
  /** From the draft's folder, with "/" between names. */
  path: string
  size: number
}

export interface DraftServerCheck {
  revision: string
  result: PluginMcpTestResult
}

/** Texts are in English. */
export interface DraftPluginSummary {
  id: string
  version: string
  displayName: string
  description: string
  icon?: PluginIcon
  examples: string[]
  /** The plugin applies by itself to every project that it suits. */
  appWide: boolean
  /** Sorted grant strings. */
  asks: string[]
  /** `id` is the path of the Skill's file in the draft. */
  skills: { id: string; name: string; description: string }[]
  mcpServers: { id: string; title: string }[]
  /** Whether the plugin has settings of its own. */
  settings: boolean
  adds: PluginAdds
  native?: DraftNative
}

/** The native code of a draft that can be tried. An `input` is a JSON schema. */
export interface DraftNative {
  /** Stands for what the draft asks for. The person allows its code to run by this key. */
  key: string
  tools: { name: string; description: string; input?: Record<string, unknown> }[]
  commands: { id: string; title: string; input?: Record<string, unknown> }[]
  hooks: PluginHook[]
}

/** What installing the draft changes in the installed version. */
export interface DraftUpdate {
  version: { from: string; to: string }
  asks: { added: string[]; removed: string[] }
  /** Absent when the installed files can't be read. */
  files?: { added: string[]; removed: string[]; changed: string[] }
}

/** `log` is what the draft reported during the run. */
export type DraftRunOutcome =
  | { ok: true; result: unknown; log: PluginLogEntry[] }
  | { ok: false; error: string; log: PluginLogEntry[] }
