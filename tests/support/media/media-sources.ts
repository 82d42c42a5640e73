/*
 * Turns the address and settings of the local media server into the dependencies of a media
 * catalog, with stubs for the model runtime and for vendors that these tests don't connect.
 */
import type { CustomProviderSettings } from '#shared/models/custom-provider.ts'
import type { MediaRuntime } from '../../../daemon/media/runtime-connection.ts'
import { NO_PLUGIN_MEDIA } from '../../plugins/no-plugins.ts'
import { MEDIA_KEY, type MediaProviders } from './media-providers.ts'

/** What a catalog needs, without the agent framework: OpenRouter and the custom provider "studio", both at this server. */
export function mediaSources({ baseUrl, customProvider }: MediaProviders) {
  const studio: CustomProviderSettings = {
    ...customProvider,
    id: 'studio',
    models: [...customProvider.models],
    hiddenModelIds: [],
  }
  // Gives the same address and key whichever provider is asked for.
  const runtime = {
    getProvider: () => ({ baseUrl }),
    hasConfiguredAuth: () => true,
    getAuth: async () => ({ auth: { apiKey: MEDIA_KEY } }),
  } as unknown as MediaRuntime
  const needs = {
    request: fetch,
    getModelRuntime: async () => runtime,
    // A test turns a provider off through its id: "studio-off" is disabled, "studio" is enabled.
    isEnabled: (provider: string) => !provider.endsWith('off'),
    defaultModel: () => undefined,
    // This is the same object that is returned as `studio`, so a later change to it shows in the
    // next call.
    customProviders: async () => [studio],
    seedream: { models: () => [], source: async () => undefined, generate: noVendor },
    vendors: [],
    customSeedance: noVendor,
    pluginImages: NO_PLUGIN_MEDIA.images,
    pluginVideos: NO_PLUGIN_MEDIA.videos,
  }
  return { studio, needs }
}

/**
 * Throws at once instead of returning a rejected promise; the return type `never` lets it stand in
 * for functions of different types.
 */
function noVendor(): never {
  throw new Error('No built-in vendor is connected in this test')
}
