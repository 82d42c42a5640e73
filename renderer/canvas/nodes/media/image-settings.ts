/*
 * Holds the rules behind an image node's settings: which sizes a model offers, what changes when a
 * setting is picked, and whether the node may generate. The functions that change a setting return
 * a partial of the node's data for the caller to merge. Resolution and aspect ratio are taken
 * together from one generation option of the model, so the two are changed as a pair.
 */
import {
  canvasNodeParamValue,
  type PluginParamValue,
  type PluginParamView,
} from '#shared/canvas/canvas-plugin-nodes.ts'
import { preferredImageOption } from '#shared/canvas/generation-nodes.ts'
import type { ImageModel } from '#shared/media/image-models.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import type { EditorData } from '../../model/editor-node.ts'
import type { ImageRuntime } from '../../model/node-views.ts'
import { imageOptionFor, validModelParams } from '../../rules/model-choices.ts'
import { promptWithLink } from '../../rules/reference-lists.ts'

type Data = EditorData<'image'>

export function imageSizeChoices(model: ImageModel | undefined, data: Data) {
  const options = model?.generationOptions ?? []
  // Ratios are narrowed to the current resolution. With options 1K 1:1, 1K 16:9 and 2K 1:1 and the
  // data at 2K, this leaves only 1:1, while both resolutions stay on offer. A model without
  // resolution support skips the filter.
  const atResolution = options.filter(
    ({ resolution }) => model?.supportsResolution === false || resolution === data.resolution,
  )
  return {
    resolutions: [...new Set(options.map(({ resolution }) => resolution))],
    aspectRatios: [...new Set(atResolution.map(({ aspectRatio }) => aspectRatio))],
  }
}

export function withImageModel(model: ImageModel, data: Data): Partial<Data> {
  return {
    model: modelRef(model),
    modelParams: validModelParams(model, data.modelParams),
    ...(imageOptionFor(model, data) ?? preferredImageOption(model, data.aspectRatio)),
  }
}

export function withResolution(model: ImageModel, { aspectRatio }: Data, resolution: string): Partial<Data> {
  // The current ratio is kept if the model has it at the new resolution; otherwise the first
  // option listed there decides. If neither exists, the spread of undefined gives an empty patch.
  const option =
    imageOptionFor(model, { resolution, aspectRatio }) ??
    model.generationOptions.find((each) => each.resolution === resolution)
  return { ...option }
}

/** Only values that differ from their defaults are stored. */
export function withModelParam(
  model: ImageModel,
  data: Data,
  param: PluginParamView,
  value: PluginParamValue,
): Partial<Data> {
  const params = { ...validModelParams(model, data.modelParams), [param.key]: value }
  // Once the last entry is gone, modelParams is returned as an explicit undefined, so a merge
  // clears the old object.
  if (value === canvasNodeParamValue(param)) delete params[param.key]
  return { modelParams: Object.keys(params).length > 0 ? params : undefined }
}

export function lacksReferences(model: ImageModel | undefined, { images }: Data): boolean {
  return images.length < (model?.minReferenceImages ?? 0)
}

export function isPromptOptional(model: ImageModel | undefined, { images }: Data): boolean {
  return model?.promptOptionalWithReference === true && images.length > 0
}

export function canGenerateImage(
  model: ImageModel | undefined,
  data: Data,
  { references, linkedPrompt }: Pick<ImageRuntime, 'references' | 'linkedPrompt'>,
): boolean {
  if (!model || lacksReferences(model, data)) return false
  // Only an explicit maximum of 0 refuses references; a model that states no maximum still takes
  // them.
  const takesReferences = model.supportsReferenceImage && model.maxReferenceImages !== 0
  if (data.images.length > 0 && !(takesReferences && references.every(({ assetId }) => assetId))) return false
  return promptWithLink(data, linkedPrompt) !== '' || isPromptOptional(model, data)
}
