import { audioNodeParams } from '#shared/canvas/canvas-node-params.ts'
import { createAssetGenerationNode, preferredImageOption } from '#shared/canvas/generation-nodes.ts'
import type { CanvasNodeType, CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { AudioCatalogModel, AudioDefaults } from '#shared/media/audio-catalog.ts'
import {
  DEFAULT_ANIMATION_ACTION_IDS,
  DEFAULT_CHARACTER_HEIGHT_METERS,
  normalizeModel3DConfig,
} from '#shared/media/generation-config.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d-catalog.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { clampReasoningLevel } from '#shared/models/reasoning.ts'
import type { CatalogModel } from '../../widgets/models/catalog-model.ts'
import { asShown, toEditorNode, type EditorNode, type EditorNodeData } from './editor-node.ts'
import { defaultAudioModel, findModel, imageOptionFor, modelRef, offered } from './model-choices.ts'
import type { FittingCatalogs } from './node-conversion.ts'

/** The defaults are the project's choice, else the catalog's. */
export interface NewNodeCatalogs extends FittingCatalogs {
  defaultVideoModel?: ModelRef
  audioModels: readonly AudioCatalogModel[]
  defaultAudioModels?: AudioDefaults
  model3DModels: readonly Model3DCatalogEntry[]
  textModels: readonly CatalogModel[]
  defaultTextModel?: ModelRef
}

/** The settings of the last edited node of a type, which the next new one starts from. */
export type RememberedSettings = Partial<
  EditorNodeData<'text'> &
    EditorNodeData<'image'> &
    EditorNodeData<'video'> &
    EditorNodeData<'audio'> &
    EditorNodeData<'model-3d'>
>

/** Any type that generates no media gives a text node: documents and tables need their file first. */
export function createNewNode(
  type: CanvasNodeType,
  position: CanvasPosition,
  catalogs: FittingCatalogs & Pick<NewNodeCatalogs, 'defaultTextModel'>,
): EditorNode {
  const envelope = { id: crypto.randomUUID(), position, deletable: true }
  switch (type) {
    case 'image':
    case 'model-3d':
      return asShown(toEditorNode(createAssetGenerationNode<typeof type>(type, position), catalogs))
    case 'video': {
      const [model] = catalogs.videoModels
      const options = { videoModel: model && modelRef(model), videoReferenceMode: model?.imageReferenceMode }
      const node = toEditorNode(createAssetGenerationNode(type, position, options), catalogs) as EditorNode<'video'>
      return { ...node, data: { ...node.data, videoAspectRatio: model?.aspectRatios[0] ?? 'adaptive' } }
    }
    case 'audio':
      return { ...envelope, type, data: { prompt: '' } }
    case 'animate-3d': {
      const actionIds = [...DEFAULT_ANIMATION_ACTION_IDS]
      return { ...envelope, type, data: { images: [], heightMeters: DEFAULT_CHARACTER_HEIGHT_METERS, actionIds } }
    }
    default: {
      const textModel = catalogs.defaultTextModel && modelRef(catalogs.defaultTextModel)
      return { ...envelope, type: 'text', data: definedOnly({ text: '', instruction: '', textModel }) }
    }
  }
}

export function rememberedNodeSettings({ type, data }: EditorNode): RememberedSettings | undefined {
  switch (type) {
    case 'text': {
      const { textModel, reasoningLevel, nativeReasoningLevel } = data
      return definedOnly({ textModel, reasoningLevel, nativeReasoningLevel })
    }
    case 'image': {
      const { model, resolution, aspectRatio } = data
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
  catalogs: NewNodeCatalogs,
): EditorNode {
  const changes = startingSettings(node, remembered, catalogs)
  return changes ? ({ ...node, data: definedOnly({ ...node.data, ...changes }) } as EditorNode) : node
}

function startingSettings(node: EditorNode, remembered: RememberedSettings | undefined, catalogs: NewNodeCatalogs) {
  switch (node.type) {
    case 'image':
      return imageSettings(remembered ?? { ...node.data, model: undefined }, catalogs)
    case 'video':
      return videoSettings({ ...node.data, ...definedOnly(remembered ?? {}) }, catalogs)
    case 'model-3d':
      return model3DSettings(remembered ?? {}, catalogs)
    case 'audio': {
      const audioKind = remembered ? remembered.audioKind : 'speech'
      const audioModel =
        remembered?.audioModel ?? defaultAudioModel(catalogs.audioModels, catalogs.defaultAudioModels, audioKind)
      return { ...remembered, audioKind, audioModel }
    }
    case 'text': {
      const model = findModel(catalogs.textModels, remembered?.textModel)
      const level = remembered?.reasoningLevel
      return model && { ...remembered, reasoningLevel: level && clampReasoningLevel(level, model.reasoningLevels) }
    }
    default:
      return undefined
  }
}

function imageSettings(wanted: RememberedSettings, { imageModels, defaultImageModel }: NewNodeCatalogs) {
  const model = findModel(imageModels, defaultImageModel ?? wanted.model)
  if (!model) return defaultImageModel && { model: defaultImageModel }
  const option = imageOptionFor(model, wanted) ?? preferredImageOption(model, wanted.aspectRatio)
  return { model: modelRef(model), ...option }
}

function videoSettings(wanted: EditorNodeData<'video'>, { videoModels, defaultVideoModel }: NewNodeCatalogs) {
  const model = findModel(videoModels, defaultVideoModel ?? wanted.videoModel)
  if (!model) return defaultVideoModel && { videoModel: defaultVideoModel }
  const mode = wanted.referenceMode ?? model.imageReferenceMode
  return {
    videoModel: modelRef(model),
    videoResolution: offered(model.resolutions, wanted.videoResolution),
    videoAspectRatio: offered(model.aspectRatios, wanted.videoAspectRatio),
    duration: offered(model.durations, wanted.duration),
    referenceMode: model.referenceModes?.includes(mode ?? 'reference') ? mode : model.referenceModes?.[0],
  }
}

function model3DSettings({ model3DConfig }: RememberedSettings, { model3DModels, defaultModel3D }: NewNodeCatalogs) {
  const wanted = defaultModel3D ?? model3DConfig?.model
  const entry = wanted ? findModel(model3DModels, wanted) : model3DModels[0]
  const model = entry ? modelRef(entry) : wanted
  if (!model && !model3DConfig) return undefined
  return { model3DConfig: normalizeModel3DConfig({ ...model3DConfig, model }, entry) }
}
