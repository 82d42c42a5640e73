import { createHash } from 'node:crypto'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { MediaProviderStatus } from '#shared/media/media-catalog.ts'
import type { ManifestProvider } from '#shared/plugins/manifest/connections-schema.ts'
import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import type { ManifestProviderMedia } from '#shared/plugins/manifest/media-schema.ts'
import { localizePluginString, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { pluginModelProviderId } from '../../models/plugin-model-providers.ts'
import type { PluginValues } from '../runtime/store/values.ts'

/** The plugins that are on in every project and may do all that they ask for. */
export interface MediaPlugins {
  everyProject(): Promise<PluginIndexEntry[]>
  values: Pick<PluginValues, 'secret' | 'view'>
}

/** One media provider of a plugin, as it is now. */
export interface MediaProviderItem {
  /** "plugin.publisher.name.provider" */
  id: string
  entry: PluginIndexEntry
  provider: ManifestProvider
  media: ManifestProviderMedia
}

/** Asked anew each time, so a plugin that was switched off or lost its key is gone at once. */
export async function offeredProviders(plugins: MediaPlugins): Promise<MediaProviderItem[]> {
  return (await mediaProviders(plugins)).filter((item) => !lacksKey(plugins, item))
}

export async function providersWaitingForKey(
  plugins: MediaPlugins,
  kind: PluginMediaKind,
  locale: InterfaceLocale = 'en',
): Promise<MediaProviderStatus[]> {
  return (await mediaProviders(plugins))
    .filter((item) => item.media[kind] && lacksKey(plugins, item))
    .map((item) => ({
      provider: item.id,
      providerName: providerName(item, locale),
      state: 'empty',
      setup: 'api-key',
      message: 'Add its API key in Providers.',
    }))
}

export function providerName(item: MediaProviderItem, locale: InterfaceLocale = 'en'): string {
  return localizePluginString(item.entry, item.provider.title, locale)
}

export function providerKey({ values }: MediaPlugins, { entry, provider }: MediaProviderItem) {
  return provider.apiKey === undefined ? undefined : values.secret(entry, provider.apiKey)
}

/** Tells one account's tasks from another's, without the key. */
export function accountHash(plugins: MediaPlugins, item: MediaProviderItem): string | undefined {
  const key = providerKey(plugins, item)
  return key && createHash('sha256').update(key).digest('hex')
}

/** The model that only processes. No generation model may take its id. */
export function processingId({ media }: MediaProviderItem, kind: PluginMediaKind): string | undefined {
  if (kind === 'image') return media.image?.backgroundRemoval?.id
  return kind === '3d' ? media['3d']?.processing?.id : undefined
}

/** What a model declares for its adapter alone, to add to a step's input. */
export function modelData({ data }: { data?: Record<string, unknown> } = {}) {
  return data && { modelData: data }
}

async function mediaProviders(plugins: MediaPlugins): Promise<MediaProviderItem[]> {
  return (await plugins.everyProject()).flatMap((entry) =>
    (entry.manifest.contributes?.providers ?? []).flatMap((provider) =>
      provider.media
        ? [{ id: pluginModelProviderId(entry.id, provider.id), entry, provider, media: provider.media }]
        : [],
    ),
  )
}

function lacksKey(plugins: MediaPlugins, item: MediaProviderItem) {
  return item.provider.apiKey !== undefined && !providerKey(plugins, item)
}
