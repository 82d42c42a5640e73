/*
 * Merges image models found at an older provider's endpoint into that provider's model list and
 * spells out what each model is used for. The store calls it once per provider, before it saves
 * the provider as version 2.
 */
import { IMAGE_MAX_REFERENCE_IMAGES } from '#shared/core/contracts.ts'
import type { ImageProtocol } from '#shared/media/image-models.ts'
import { modelUsages } from '#shared/models/custom-models/index.ts'
import type { CustomProviderModel } from '#shared/models/custom-provider.ts'
import { DEFAULT_CONTEXT_WINDOW, DEFAULT_MAX_TOKENS } from '../custom-providers/custom-provider-validation.ts'

/** An image model as the image catalog found it at an older provider's endpoint. */
export interface LegacyImageModel {
  id: string
  name: string
  protocol: ImageProtocol | 'codex-cli' | 'plugin'
  generationOptions: readonly { resolution: string; aspectRatio: string }[]
  supportsReferenceImage: boolean
  maxReferenceImages?: number
  maxOutputs: number
}

/** The provider's models with their formerly implicit usages made explicit. */
export function legacyImageUsages(
  provider: { api: string; models: CustomProviderModel[] },
  images: readonly LegacyImageModel[],
): CustomProviderModel[] {
  // Copies the models, so the caller's list stays unchanged. The map keeps their order and appends
  // new ones.
  const models = new Map(provider.models.map((model) => [model.id, { ...model, usages: modelUsages(model) }]))
  for (const image of images) {
    if (image.protocol === 'codex-cli' || image.protocol === 'plugin') continue
    // An image model that the provider didn't list starts without usages, so it isn't taken for a
    // language model.
    const model = models.get(image.id) ?? {
      id: image.id,
      name: image.name,
      api: provider.api,
      contextWindow: DEFAULT_CONTEXT_WINDOW,
      maxTokens: DEFAULT_MAX_TOKENS,
      reasoning: false,
      supportsImages: false,
      usages: {},
    }
    // Reference images are capped at the shared limit: 20 becomes 16, an unstated number becomes
    // 1, and no support gives 0.
    const settings = {
      protocol: image.protocol,
      resolutions: [...new Set(image.generationOptions.map(({ resolution }) => resolution))],
      aspectRatios: [...new Set(image.generationOptions.map(({ aspectRatio }) => aspectRatio))],
      maxReferenceImages: image.supportsReferenceImage
        ? Math.min(IMAGE_MAX_REFERENCE_IMAGES, image.maxReferenceImages ?? 1)
        : 0,
      maxOutputs: image.maxOutputs,
    }
    models.set(image.id, { ...model, usages: { ...model.usages, image: settings } })
  }
  return [...models.values()]
}
