/*
 * Builds the nodes that a person adds to the board and carries settings over from one node to the
 * next. `createNewNode` gives a node with its type's plain defaults. `rememberedNodeSettings`
 * takes the reusable settings from an edited node, and `applyRememberedSettings` later lays them
 * over a new one, after checking them against the models that the catalogs offer now. Prompts,
 * texts and references aren't among the settings carried over.
 */
import { audioNodeParams } from '#shared/canvas/canvas-node-params.ts'
import { createAssetGenerationNode, preferredImageOption } from '#shared/canvas/generation-nodes.ts'
import type { CanvasNodeType, CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly } from '#shared/core/record.ts'
import {
  DEFAULT_ANIMATION_ACTION_IDS,
  DEFAULT_CHARACTER_HEIGHT_METERS,
  normalizeModel3DConfig,
} from '#shared/media/generation-config.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import { clampReasoningLevel } from '#shared/models/reasoning.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import type { EditorData, EditorNode } from '../model/editor-node.ts'
import { asShown, toEditorNode } from './board-form.ts'
import { defaultAudioModel, findModel, imageOptionFor, offered } from './model-choices.ts'

/** The settings of the last edited node of a type, which the next new one starts from. */
export type RememberedSettings = Partial<
  EditorData<'text'> &
    EditorData<'image'> &
    EditorData<'video'> &
    EditorData<'audio'> &
    EditorData<'model-3d'>
>

/** Any type that generates no media gives a text node: documents and tables need their file first. */
export function createNewNode(
  type: CanvasNodeType,
  position: CanvasPosition,
  catalogs: CanvasCatalogs,
): EditorNode {
  // Used by the branches that build the editor's form directly; image, 3D and video nodes come
  // from `createAssetGenerationNode` instead.
  const envelope = { id: crypto.randomUUID(), position, deletable: true }
  switch (type) {
    case 'image':
    case 'model-3d':
      // The node is made in the board's form and then converted, so it goes through the same
      // conversion as a loaded one.
      return asShown(toEditorNode(createAssetGenerationNode<typeof type>(type, position), catalogs))
    case 'video': {
      // The catalog can be empty. The node then has no model, and its aspect ratio is `adaptive`.
      const [model] = catalogs.video.models
      const options = { videoModel: model && modelRef(model), videoReferenceMode: model?.imageReferenceMode }
      const node = toEditorNode(
        createAssetGenerationNode(type, position, options),
        catalogs,
      ) as EditorNode<'video'>
      return { ...node, data: { ...node.data, videoAspectRatio: model?.aspectRatios[0] ?? 'adaptive' } }
    }
    case 'audio':
      return { ...envelope, type, data: { prompt: '' } }
    case 'animate-3d': {
      // A copy, so that the node doesn't share its list with the constant.
      const actionIds = [...DEFAULT_ANIMATION_ACTION_IDS]
      return {
        ...envelope,
        type,
        data: { images: [], heightMeters: DEFAULT_CHARACTER_HEIGHT_METERS, actionIds },
      }
    }
    default: {
      const textModel = catalogs.text.defaultModel && modelRef(catalogs.text.defaultModel)
      return { ...envelope, type: 'text', data: definedOnly({ text: '', instruction: '', textModel }) }
    }
  }
}

export function rememberedNodeSettings({ type, data }: EditorNode): RememberedSettings | undefined {
  switch (type) {
    case 'text': {
      // The text and the instruction belong to this node alone and are left out.
      const { textModel, reasoningLevel, nativeReasoningLevel } = data
      return definedOnly({ textModel, reasoningLevel, nativeReasoningLevel })
    }
    case 'image': {
      const { model, resolution, aspectRatio } = data
      // Removing a background is a one-off task whose model and size say nothing about the next
      // image.
      return data.backgroundRemoval ? undefined : { model, resolution, aspectRatio }
    }
    case 'video': {
      const { videoModel, videoResolution, videoAspectRatio, duration } = data
      return { videoModel, videoResolution, videoAspectRatio, duration }
    }
    case 'audio':
      return definedOnly({ ...audioNodeParams(data), audioKind: data.audioKind, audioModel: data.audioModel })
    case 'model-3d':
      return { model3DConfig: data.model3DConfig }
    default:
      return undefined
  }
}

/** A default model wins over a remembered image, video or 3D model; a remembered audio model wins over the default. */
export function applyRememberedSettings(
  node: EditorNode,
  remembered: RememberedSettings | undefined,
  catalogs: CanvasCatalogs,
): EditorNode {
  // No changes means that the node itself is returned, not a copy.
  const changes = startingSettings(node, remembered, catalogs)
  return changes ? ({ ...node, data: definedOnly({ ...node.data, ...changes }) } as EditorNode) : node
}

function startingSettings(
  node: EditorNode,
  remembered: RememberedSettings | undefined,
  catalogs: CanvasCatalogs,
) {
  switch (node.type) {
    case 'image':
      // With nothing remembered, the node's own size is still asked for, but its model is withheld
      // so that it can't pass for a remembered choice.
      return imageSettings(remembered ?? { ...node.data, model: undefined }, catalogs)
    case 'video':
      // An `undefined` in the remembered settings would overwrite the node's own value when
      // spread, so those are dropped first.
      return videoSettings({ ...node.data, ...definedOnly(remembered ?? {}) }, catalogs)
    case 'model-3d':
      return model3DSettings(remembered ?? {}, catalogs)
    case 'audio': {
      // Speech is the start only when nothing is remembered. Remembered settings without a kind
      // keep it unset, and the default is then looked up without one.
      const audioKind = remembered ? remembered.audioKind : 'speech'
      const audioModel =
        remembered?.audioModel ??
        defaultAudioModel(catalogs.audio.models, catalogs.audio.defaultModels, audioKind)
      return { ...remembered, audioKind, audioModel }
    }
    case 'text': {
      // If the remembered model is no longer in the catalog, nothing is applied and the node keeps
      // the default from its creation. The reasoning level is clamped because the model's levels
      // may have changed since.
      const model = findModel(catalogs.text.models, remembered?.textModel)
      const level = remembered?.reasoningLevel
      return (
        model && { ...remembered, reasoningLevel: level && clampReasoningLevel(level, model.reasoningLevels) }
      )
    }
    default:
      return undefined
  }
}

function imageSettings(wanted: RememberedSettings, { image }: CanvasCatalogs) {
  const model = findModel(image.models, image.defaultModel ?? wanted.model)
  // A default that the catalog doesn't list is still set, but without a size, because its options
  // aren't known.
  if (!model) return image.defaultModel && { model: image.defaultModel }
  // The exact size is tried first, then the model's preferred option for the same aspect ratio.
  const option = imageOptionFor(model, wanted) ?? preferredImageOption(model, wanted.aspectRatio)
  return { model: modelRef(model), ...option }
}

function videoSettings(wanted: EditorData<'video'>, { video }: CanvasCatalogs) {
  const model = findModel(video.models, video.defaultModel ?? wanted.videoModel)
  if (!model) return video.defaultModel && { videoModel: video.defaultModel }
  // An unset mode is tested as `reference`: if the model lists that, the mode stays unset,
  // otherwise the model's first mode is taken. Resolution, ratio and duration fall back likewise:
  // a wanted 8 seconds with `[5, 10]` on offer becomes 5.
  const mode = wanted.referenceMode ?? model.imageReferenceMode
  return {
    videoModel: modelRef(model),
    videoResolution: offered(model.resolutions, wanted.videoResolution),
    videoAspectRatio: offered(model.aspectRatios, wanted.videoAspectRatio),
    duration: offered(model.durations, wanted.duration),
    referenceMode: model.referenceModes?.includes(mode ?? 'reference') ? mode : model.referenceModes?.[0],
  }
}

function model3DSettings({ model3DConfig }: RememberedSettings, { model3D }: CanvasCatalogs) {
  const wanted = model3D.defaultModel ?? model3DConfig?.model
  // The first model steps in only when neither a default nor a remembered one exists. A wanted
  // model that isn't listed is kept as it is, without an entry to normalize against.
  const entry = wanted ? findModel(model3D.models, wanted) : model3D.models[0]
  const model = entry ? modelRef(entry) : wanted
  // Nothing is remembered and no model is on offer, so the node's own configuration stays.
  if (!model && !model3DConfig) return undefined
  return { model3DConfig: normalizeModel3DConfig({ ...model3DConfig, model }, entry) }
}
