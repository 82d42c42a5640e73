import type { WebSearchProvider } from './turns.ts'

/** "auto" divides the conversations between the two hosted services. */
export type WebSearchChoice = 'auto' | WebSearchProvider

/** The web search settings as they are shown: of keys only whether there is one. */
export interface WebSearchSettings {
  enabled: boolean
  provider: WebSearchChoice
  /** With "auto": a failed search is tried once on the other service. */
  fallback: boolean
  exaApiKeyConfigured: boolean
  parallelApiKeyConfigured: boolean
  custom?: { name: string; endpoint: string; toolName: string; apiKeyConfigured: boolean }
  /** Why the settings file can't be used; until it is mended there is no search. */
  problem?: string
}
