import Type from 'typebox'
import type { KnownErrorCode } from './known-errors.ts'

export const NetworkSettings = Type.Object(
  {
    mode: Type.Enum(['auto', 'manual', 'direct']),
    /** Kept as a draft in the other modes. */
    proxyUrl: Type.String({ maxLength: 2000 }),
    noProxy: Type.String({ maxLength: 4000 }),
  },
  { additionalProperties: false },
)
export type NetworkSettings = Type.Static<typeof NetworkSettings>

export interface NetworkProxy {
  source: 'direct' | 'manual' | 'environment' | 'system'
  /** For plain and for TLS requests; both or neither. */
  httpProxy?: string
  httpsProxy?: string
  noProxy: string
  warning?: string
  warningCode?: KnownErrorCode
}

export interface NetworkState {
  settings: NetworkSettings
  active: NetworkProxy
  detected: NetworkProxy
  requiresRestart: boolean
  systemProxyAvailable: boolean
  /** Why the settings file can't be used; changes are refused until it is mended. */
  problem?: string
}

export interface NetworkTestResult {
  reachable: boolean
  target: string
  route: NetworkProxy
  statusCode?: number
  elapsedMs: number
  error?: string
}
