import type { Server } from 'node:http'
import type { GameUseDriver } from '#shared/game/playtest.ts'
import type { LauncherCommand } from '#shared/mcp/external-mcp.ts'
import type { NetworkSettingsService } from '../core/network/network-settings.ts'
import type { KeyProtection } from '../core/settings/key-protection.ts'
import type { ProcessBrowserDriver } from '../game/browser-driver.ts'
import type { MovedVendors } from '../media/migration/moved-selections.ts'
import type { GitHubOptions } from '../plugins/authoring/github/github-api.ts'
import type { ReviewedRelease } from '../plugins/vendors/reviewed-releases.ts'

export interface AppOptions {
  version: string
  /** The application's own folder, with what comes packaged. */
  root: string
  /** The process's variables, for finding programs such as FFmpeg. */
  environment: Record<string, string | undefined>
  dataDirectory: string
  agentDirectory: string
  /** Already loaded and in force. */
  networkSettings: NetworkSettingsService
  keyProtection: KeyProtection
  /** Built-in vendors whose settings their plugins have now. */
  movedVendors: MovedVendors
  /** The releases of vendors' plugins that built-in settings may move to. */
  reviewedReleases: readonly ReviewedRelease[]
  accessToken?: string
  allowedOrigins?: string[]
  /** Who may frame plugins' pages; by default `allowedOrigins`. */
  pluginFrameAncestors?: string[]
  /** Listens already, and serves plugins' pages once there are any; by default a new one on a free port. */
  pluginUiServer?: Server
  /** The page SDK's folder; by default the checkout's own. */
  pluginUiDirectory?: string
  examplesDirectory?: string
  preparedExamplesDirectory?: string
  logDirectory?: string
  /** Plugins that ship with the application; they are indexed where they lie. */
  bundledPluginsDirectory?: string
  /** Archives of plugins that are installed at the start, with their lock file. */
  preinstalledPluginsDirectory?: string
  /** In place of the build's default indexes of the markets; empty for none. */
  pluginIndexUrl?: string
  skillIndexUrl?: string
  pluginSafeMode?: boolean
  /** For publishing plugins. Without a client id nobody can sign in. */
  gitHub?: Partial<Pick<GitHubOptions, 'clientId' | 'webAddress' | 'apiAddress'>>
  /** Development on one computer without the account backend. */
  localDebug?: boolean
  /** How agents outside the application start its MCP launcher, which the desktop shell installs. */
  externalMcpLauncher?: LauncherCommand
  /** The Skill that teaches them to use the application's tools. */
  externalSkillDirectory?: string
  /** The desktop shell's side of `game_use` and `browser_use`. */
  playtestDriver?: GameUseDriver
  browserDriver?: ProcessBrowserDriver
  logger?: boolean
  /** Skips refreshing model catalogs. */
  isOffline?: boolean
}
