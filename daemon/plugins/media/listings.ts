import { errorMessage } from '#shared/core/error-message.ts'
import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import type { PluginProviderListing } from '../../media/media-catalog.ts'
import type { GenerationModels } from './models/choices.ts'
import type { ProviderNeeds } from './needs.ts'
import { offeredProviders, providerName, type MediaProviderItem } from './provider-items.ts'

/** Lists the providers of one kind. One whose models can't be told says why, and leaves the others alone. */
export async function listProviders<Kind extends PluginMediaKind, Model>(
  { plugins, models }: Pick<ProviderNeeds, 'plugins' | 'models'>,
  kind: Kind,
  toCatalogModel: (item: MediaProviderItem, model: GenerationModels[Kind]) => Model,
): Promise<
  (PluginProviderListing<Model> & { item: MediaProviderItem; declared: GenerationModels[Kind][] })[]
> {
  const items = (await offeredProviders(plugins)).filter(({ media }) => media[kind])
  return Promise.all(
    items.map(async (item) => {
      const provider = { item, id: item.id, name: providerName(item) }
      try {
        const declared = await models.usable(item, kind)
        return { ...provider, declared, models: declared.map((model) => toCatalogModel(item, model)) }
      } catch (error) {
        return { ...provider, declared: [], models: [], problem: errorMessage(error) }
      }
    }),
  )
}
