import { knownError } from '#shared/core/known-errors.ts'
import { errorMessageWithCause } from '#shared/core/network-errors.ts'
import type { MediaCatalog, MediaCatalogEntry, MediaProviderStatus } from '#shared/media/media-catalog.ts'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'

/** What one source adds to a catalog. */
export interface CatalogSource<Model, Status = MediaProviderStatus> {
  models: Model[]
  status: Status
}

/** A plugin's provider as it is now. With a `problem` it has no models, and the other providers go on. */
export interface PluginProviderListing<Model> {
  id: string
  name: string
  models: Model[]
  problem?: string
}

type Provider = Pick<MediaProviderStatus, 'provider' | 'providerName'>

/** Lists one source. A failure becomes its status, so that it never fails the catalog. */
export async function catalogEntry<Model>(
  provider: Provider,
  emptyMessage: string,
  list: () => Model[] | Promise<Model[]>,
): Promise<CatalogSource<Model>> {
  try {
    const models = await list()
    if (models.length > 0) return readySource(provider, models)
    return { models, status: emptyStatus(provider, emptyMessage) }
  } catch (error) {
    return failedSource(provider, error)
  }
}

export function emptyStatus<Status extends Provider>(provider: Status, message: string) {
  return { ...provider, state: 'empty' as const, message, known: { code: 'models_none' } }
}

export function readySource<Model>(provider: Provider, models: Model[]): CatalogSource<Model> {
  return { models, status: { ...provider, state: 'ready' } }
}

export function failedSource(provider: Provider, error: unknown): CatalogSource<never> {
  const known = knownError(error)
  const message = errorMessageWithCause(error)
  return { models: [], status: { ...provider, state: 'error', message, ...(known && { known }) } }
}

export function pluginSource<Model>({
  id,
  name,
  models,
  problem,
}: PluginProviderListing<Model>): CatalogSource<Model> {
  const provider = { provider: id, providerName: name }
  return problem ? failedSource(provider, new Error(problem)) : readySource(provider, models)
}

/** Joins the sources in their order, with the default model in front. `undefined` is a source that doesn't apply. */
export function joinCatalog<Model extends MediaCatalogEntry, Status>(
  sources: readonly (CatalogSource<Model, Status> | undefined)[],
  defaultModel: ModelRef | undefined,
  isDefault = (model: Model) => isSameModel(model, defaultModel),
): MediaCatalog<Model, Status> {
  const listed = sources.filter((source) => source !== undefined)
  const models = listed.flatMap((source) => source.models)
  const index = models.findIndex(isDefault)
  if (index > 0) models.unshift(...models.splice(index, 1))
  return { models, providers: listed.map(({ status }) => status), ...(defaultModel && { defaultModel }) }
}
