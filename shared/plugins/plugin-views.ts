import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { PreviewColorFilter } from '#shared/preview/preview-filter.ts'
import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import type { ManifestCommand, ManifestPanel } from './manifest/contributions-schema.ts'
import type { PluginCapabilities, PluginConfigurationField, PluginManifest } from './manifest/schema.ts'
import type { PluginProvenance } from './market/sources.ts'
import type { PluginIcon } from './plugin-icon.ts'
import type { PluginAdds } from './plugin-package.ts'
import type { PluginSettingsView } from './plugin-settings.ts'

// Plugins as the interface sees them. Texts are in the language asked for. What a plugin adds has the id
// "publisher/name:item", unless a field says otherwise.

/** The person's decisions about one plugin. */
export interface PluginGrantRecord {
  /** False turns it off everywhere. */
  enabled: boolean
  /** Sorted grant strings. */
  allowed: string[]
  /** Absent until the person decides. */
  everyProject?: boolean
}

/** One installed version. */
export interface InstalledPluginView extends PluginProvenance {
  id: string
  version: string
  displayName: string
  description: string
  /** The grant strings that it asks for. */
  capabilities: string[]
  /** The package's digest. */
  revision: string
  grants: PluginGrantRecord | null
  /** What it asks for and the person hasn't allowed. Projects leave it out until they do. */
  missing: string[]
  /** Whether the plugin ships with the application. */
  bundled: boolean
  everyProject: boolean
  quarantined?: true
  categories?: PluginManifest['categories']
  appliesTo?: string[]
  keywords?: string[]
  beta?: true
  icon?: PluginIcon
  iconRevision?: string
  longDescription?: string
  examples: string[]
  screenshots: { caption?: string }[]
  homepage?: string
  /** `id` is the path of the Skill's file in the package. */
  skills: { id: string; name: string; description: string }[]
  settings: PluginSettingField[]
  settingsView?: PluginSettingsView
  /** Whether the plugin's settings status and actions may run. */
  runnable?: true
  mcpServers?: PluginMcpServerView[]
  adds: PluginAdds
  /** The plugin only adds model providers and coding agents. */
  appOnly?: true
}

export interface PluginSettingField extends Omit<PluginConfigurationField, 'default'> {
  name: string
}

/** By field name. A secret only says whether it is set. */
export type PluginConfigurationView = Record<
  string,
  | { type: 'secret'; configured: boolean }
  | { type: Exclude<PluginConfigurationField['type'], 'secret'>; value: string | boolean | null }
>

export interface PluginMcpServerView {
  /** Within the plugin. */
  id: string
  title: string
  /** An HTTP server's address, once the settings that it names have values. */
  url?: string
  setup?: string
  docs?: string
}

export interface PluginMcpTestResult {
  status: 'connected' | 'needs-auth' | 'failed'
  toolCount: number
  message?: string
  authorizationUrl?: string
  /** Titles of the settings to fill in first. */
  missingSettings?: string[]
}

export interface UninstallPreview {
  /** No version remains, so the settings and data go too. */
  last: boolean
  settings: number
  dataBytes: number
  /** What the plugin leaves in projects; uninstalling keeps these. */
  projectFiles: string[]
}

export interface PluginLogEntry {
  at: string
  level: 'info' | 'warn' | 'error'
  source: 'host' | 'native' | 'call' | 'panel' | 'mcp'
  text: string
}

export interface PluginLog {
  /** The oldest first. */
  entries: PluginLogEntry[]
  /** The plugin crashed too often and is off until the person restarts it. */
  quarantined: boolean
}

/** What a plugin's gate offers to remember when it asks the person. */
export interface PluginApprovalScope {
  key: string
  label: string
}

export interface ToolApprovalGrant extends PluginApprovalScope {
  plugin: string
  /** The digest of the package that the person approved; another version asks again. */
  digest: string
}

/** "off" is for a project's own copy; an installed plugin that is off isn't listed. */
export type ProjectPluginStatus =
  | 'active'
  | 'off'
  | 'disabled'
  | 'incompatible'
  | 'not-applicable'
  | 'invalid'
  | 'not-installed'
  | 'needs-consent'

/** A row of a project's Plugins sheet: a plugin that the project uses, or could use. */
export interface ProjectPlugin {
  id: string
  displayName: string
  description: string
  /** Empty while it isn't installed, and for an invalid copy. */
  version: string
  /** Absent while the project doesn't use it. */
  status?: Exclude<ProjectPluginStatus, 'off'>
  /** The version that the project uses; absent while it is off here. */
  used?: string
  /** What is wrong with an invalid copy. */
  issues?: string[]
  everyProject: boolean
  /** The plugin is on because the folder has its activation files. */
  detected?: true
  providesType: boolean
  startsGame?: true
  /** The project has a copy of its own. */
  copy?: true
  canCopy: boolean
  /** The grant strings that it asks for, and whether all are allowed. */
  capabilities: string[]
  consented: boolean
  icon?: PluginIcon
  iconRevision?: string
  /** Names, while it is active. */
  skills?: string[]
}

interface Contribution {
  id: string
  plugin: string
  title: string
}

export interface PluginCommandView extends Contribution {
  slash?: string
  slots: NonNullable<ManifestCommand['slots']>
  run: ManifestCommand['run']
}

/** What a plugin does in a project, such as a command, with its title in each language. */
export interface PluginWork {
  plugin: string
  titles: Record<InterfaceLocale, string>
}

export interface RunningPluginCommand extends PluginWork {
  /** Of this run. */
  id: string
  /** The latest progress. */
  message?: string
  /** A page that the person needs to go on, such as a sign-in. */
  url?: string
  stopping?: boolean
}

/** A command that Home offers to begin with. */
export interface PluginStarter extends Pick<PluginCommandView, keyof Contribution | 'slots'> {
  run: Extract<ManifestCommand['run'], { prompt: string }>
}

/** What a panel's page may ask the application for. */
export interface PluginPageCapabilities extends Pick<
  PluginCapabilities,
  | 'project.selection'
  | 'composer'
  | 'project.files'
  | 'project.history'
  | 'project.usage'
  | 'models'
  | 'media'
  | 'library'
> {
  net?: string[]
}

/** `id` is the panel's own, within the plugin; so are those in `commands`. */
export interface PluginPanelView extends Contribution, Pick<ManifestPanel, 'area' | 'when' | 'opens'> {
  version: string
  revision: string
  capabilities: PluginPageCapabilities
  commands: string[]
  accent?: NonNullable<PluginManifest['ui']>['accent']
}

export interface PluginPreview {
  devices: (Contribution & { width: number; height: number })[]
  filters: (Contribution & PreviewColorFilter & { source: string })[]
  inputMaps: (Contribution & { map: GamepadKeyMap })[]
}

export interface PluginBrowserShortcut {
  plugin: string
  pluginTitle: string
  title: string
  url: string
}
