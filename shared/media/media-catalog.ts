import type { ModelRef } from '#shared/models/model-ref.ts'
import type { KnownError } from '../core/known-errors.ts'

/** What the entries of all four catalogs have. */
export interface MediaCatalogEntry extends ModelRef {
  providerName: string
  name: string
}

/** "error" is a source whose model list failed. Only audio lists providers that are "disabled" or "not_configured". */
export type MediaProviderState = 'ready' | 'empty' | 'error' | 'disabled' | 'not_configured'

export interface MediaProviderStatus {
  provider: string
  providerName: string
  state: MediaProviderState
  /** Why the provider offers nothing, and what to do. */
  message?: string
  /** A failure that the interface words itself. */
  known?: KnownError
  /** A plugin's provider waits for its key. */
  setup?: 'api-key'
}

/** The image, video or 3D models that can be used now. */
export interface MediaCatalog<Model extends MediaCatalogEntry, Status = MediaProviderStatus> {
  models: Model[]
  providers: Status[]
  /** The global default as the settings hold it, listed or not. */
  defaultModel?: ModelRef
}

/** For `sort`: the preferred ids first, in their order; 0 for two others. */
export function byPreference(preferredIds: readonly string[], one: { id: string }, other: { id: string }) {
  const rank = (id: string) => (preferredIds.includes(id) ? preferredIds.indexOf(id) : preferredIds.length)
  return rank(one.id) - rank(other.id)
}
