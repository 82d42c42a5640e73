import type { NetworkSettingsService } from '../core/network/network-settings.ts'

export interface AppOptions {
  version: string
  /** The application's own folder, with what comes packaged. */
  root: string
  dataDirectory: string
  agentDirectory: string
  /** Already loaded and in force. */
  networkSettings: NetworkSettingsService
  accessToken?: string
  allowedOrigins?: string[]
  pluginFrameAncestors?: string[]
  examplesDirectory?: string
  preparedExamplesDirectory?: string
  logDirectory?: string
  pluginSafeMode?: boolean
  /** Development on one computer without the account backend. */
  localDebug?: boolean
  logger?: boolean
  /** Asks no catalog for new models. */
  isOffline?: boolean
}
