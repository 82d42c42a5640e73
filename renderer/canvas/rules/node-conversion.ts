/*
 * Translates nodes between the form stored on a board and the flatter form that the editor works
 * with. On the way in, `boardNodeToEditorData` spreads nested `params` into the data, renames
 * fields such as `model` to `videoModel`, and fills gaps with what the catalogs offer. On the way
 * out, `editorNodeToBoardData` nests and renames them back. The two directions mirror each other,
 * so a new stored field of a converted type usually needs a place in both; a field missing from
 * `storedFields` is lost on saving.
 */
import { audioNodeParams, imageModelParams, model3DOptions } from '#shared/canvas/canvas-node-params.ts'
import { preferredImageOption } from '#shared/canvas/generation-nodes.ts'
import { allActionsPrompt, continuousActionsPrompt } from '#shared/canvas/legacy/canvas-character-tools.ts'
import { canvasImagePresetPrompt } from '#shared/canvas/legacy/canvas-image-presets.ts'
import type {
  AssetCanvasNode,
  CanvasNodeData,
  CanvasNodeReference,
  CanvasReference,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly } from '#shared/core/record.ts'
import {
  DEFAULT_CHARACTER_HEIGHT_METERS,
  MODEL_3D_MAX_REFERENCE_IMAGES,
  normalizeModel3DConfig,
} from '#shared/media/generation-config.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import { videoReferenceAspectRatios, videoReferenceMode } from '#shared/media/video-references.ts'
import { modelRef } from '#shared/models/model-ref.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import type { EditorNode, EditorData } from '../model/editor-node.ts'
import { findModel, imageOptionFor, model3DSettingsOf, offered } from './model-choices.ts'

export function boardNodeToEditorData(node: AssetCanvasNode, catalogs: CanvasCatalogs): EditorData {
  // Types without a branch have the same form on both sides, and their `data` is passed on as the
  // same object, not a copy.
  switch (node.type) {
    case 'text': {
      // The reasoning settings move from `params` to the top level, where `storedFields` collects
      // them again.
      const { model, params, ...rest } = node.data
      return definedOnly({ ...rest, textModel: model, ...params })
    }
    case 'image':
      return shownImage(node.data, catalogs)
    case 'video':
      return shownVideo(node.data, catalogs)
    case 'audio': {
      const { params, model, kind, ...rest } = node.data
      // The params are spread first, so a field of the node itself wins over a param of the same
      // name.
      return definedOnly({ ...params, ...rest, audioModel: model, audioKind: kind })
    }
    case 'model-3d':
      return shownModel3D(node.data, catalogs)
    case 'animate-3d': {
      // The editor keeps the single source as a list of at most one entry in `images`;
      // `storedFields` reads it back from index 0.
      const { source, model, params, ...rest } = node.data
      return definedOnly({
        ...rest,
        images: source ? [source] : [],
        animationModel: model,
        model3DOptions: model3DOptions(params),
        heightMeters: params.heightMeters,
      })
    }
    default:
      return node.data
  }
}

function shownImage({ params, ...data }: CanvasNodeData<'image'>, { image }: CanvasCatalogs) {
  // Settings of the model other than the size are kept apart as `modelParams`, and the field is
  // left out when there are none.
  const own = imageModelParams(params)
  const { resolution, aspectRatio } = params
  const shown = { ...data, resolution, aspectRatio, ...(Object.keys(own).length > 0 && { modelParams: own }) }
  const model = findModel(image.models, image.defaultModel) ?? image.models[0]
  // Only a node that has no model and isn't removing a background gets one filled in. A model that
  // was chosen stays, even if the catalog no longer lists it.
  if (data.model || data.backgroundRemoval || !model) return shown
  // The stored size is kept if the filled-in model has exactly that option. Otherwise its
  // preferred option for the aspect ratio replaces the size, so that model and size fit together.
  const option = imageOptionFor(model, shown) ?? preferredImageOption(model, aspectRatio)
  return { ...shown, model: modelRef(model), ...option }
}

function shownVideo({ model, params, ...data }: CanvasNodeData<'video'>, { video }: CanvasCatalogs) {
  // For a model that isn't in the catalog there are no offers, and `offered` then leaves the
  // stored resolution and duration as they are.
  const entry = findModel(video.models, model)
  // The ratios on offer depend on how many references the video has and on their mode, so they
  // can't be read from the entry alone.
  const ratios = videoReferenceAspectRatios(entry, data.references.length, data.referenceMode)
  const hasChoice = (entry?.referenceModes ?? []).length > 1
  // Stored values that the model doesn't offer give way to its first offer: `480p` becomes `720p`
  // when the model has `['720p', '1080p']`.
  return definedOnly({
    ...data,
    // Left out, it would be the provider's choice, not what the node shows. Where there is none, naming the only mode
    // would make an agent's film count as asked for anew.
    referenceMode: hasChoice ? videoReferenceMode(entry, data.referenceMode) : data.referenceMode,
    videoModel: model,
    videoResolution: offered<string>(entry?.resolutions, params.resolution),
    videoAspectRatio: offered<string>(ratios, params.aspectRatio),
    duration: offered(entry?.durations, params.duration),
  })
}

function shownModel3D(data: CanvasNodeData<'model-3d'>, { model3D }: CanvasCatalogs) {
  const { operation, params } = data
  // A missing operation counts as generating.
  const generates = operation !== 'retexture' && operation !== 'remesh'
  // The default model is one for generating, so a retexture or remesh node without a model stays
  // without one.
  const model = data.model ?? (generates ? model3D.defaultModel : undefined)
  // The configuration is normalized without a catalog entry here; on saving, `model3DSettingsOf`
  // does it again with the entry, if the models are passed. Images beyond the limit are cut off in
  // both directions.
  return definedOnly({
    prompt: data.prompt ?? '',
    promptSource: data.promptSource,
    model3DOperation: operation,
    model3DSource: data.source,
    model3DOptions: model3DOptions(params),
    model3DConfig: normalizeModel3DConfig({ ...params, model }, undefined, operation),
    images: data.images.slice(0, MODEL_3D_MAX_REFERENCE_IMAGES),
    assetId: data.assetId,
  })
}

/** Picks the stored fields one by one: the editor's `data` also carries what only views need. */
export function editorNodeToBoardData(
  node: EditorNode,
  model3DModels?: readonly Model3DCatalogEntry[],
): object {
  // Unset fields are left out of the stored data. Nested `params` need their own `definedOnly` or
  // `unlessEmpty` where the same is wanted for them.
  return definedOnly(storedFields(node, model3DModels))
}

function storedFields({ type, data }: EditorNode, model3DModels?: readonly Model3DCatalogEntry[]): object {
  switch (type) {
    case 'group':
      // A group without a name is stored as `Group`.
      return { name: data.name || 'Group' }
    case 'table':
      return { tableId: data.tableId }
    case 'file':
      return { path: data.path, directory: data.directory }
    case 'document':
      // A node that never had references stores no list, not an empty one.
      return { documentId: data.documentId, references: data.references && nodeReferencesOf({ data }) }
    case 'asset':
      return { assetId: data.assetId, mediaType: data.mediaType }
    case 'plugin': {
      const { node, params, inputs, assetId, text } = data
      // The text is stored only while the node has no asset; with both, the asset wins.
      return { node, params, inputs, assetId, text: assetId ? undefined : text }
    }
    case 'text':
      // `params` disappears altogether when neither reasoning setting is present.
      return {
        text: data.text,
        instruction: data.instruction,
        references: data.references && nodeReferencesOf({ data }),
        model: data.textModel && modelRef(data.textModel),
        params: unlessEmpty({
          reasoningLevel: data.reasoningLevel,
          nativeReasoningLevel: data.nativeReasoningLevel,
        }),
      }
    case 'image':
      // The prompt is stored with its older mode already written out, and the mode itself isn't
      // stored. Keeping both would expand the prompt again on the next save. The model's own
      // settings go along only with a model, since they mean nothing without one.
      return {
        backgroundRemoval: data.backgroundRemoval,
        transparentBackground: data.transparentBackground,
        prompt: fullImagePrompt(data),
        promptSource: data.promptSource,
        model: data.model && modelRef(data.model),
        params: {
          resolution: data.resolution,
          aspectRatio: data.aspectRatio,
          ...(data.model && data.modelParams),
        },
        images: data.images,
        assetId: data.assetId,
      }
    case 'video':
      return {
        prompt: data.prompt,
        promptSource: data.promptSource,
        model: data.videoModel && modelRef(data.videoModel),
        params: {
          resolution: data.videoResolution,
          aspectRatio: data.videoAspectRatio,
          duration: data.duration,
        },
        references: data.references,
        referenceMode: data.referenceMode,
        referenceMentions: data.referenceMentions,
        assetId: data.assetId,
      }
    case 'audio':
      // The counterpart of the audio branch in `boardNodeToEditorData`: the flat settings are
      // gathered into `params` again.
      return {
        prompt: data.prompt,
        promptSource: data.promptSource,
        model: data.audioModel && modelRef(data.audioModel),
        kind: data.audioKind,
        params: unlessEmpty(audioNodeParams(data)),
        assetId: data.assetId,
      }
    case 'model-3d': {
      // The model is split off because the board stores it beside `params`, not within.
      // `model3DOptions` is spread last below, so its values win over normalized settings of the
      // same name.
      const { model, ...settings } = model3DSettingsOf({ type, data }, model3DModels)
      // An empty prompt is left out here and comes back as an empty string when the node is shown.
      return {
        operation: data.model3DOperation,
        prompt: data.prompt || undefined,
        promptSource: data.promptSource,
        source: data.model3DSource,
        model: model && modelRef(model),
        params: definedOnly({ ...settings, ...data.model3DOptions }),
        images: data.images.slice(0, MODEL_3D_MAX_REFERENCE_IMAGES),
        assetId: data.assetId,
      }
    }
    case 'animate-3d':
      // Only the first entry of `images` is stored. The default height applies when the node has
      // none, and a height in `model3DOptions` would override either.
      return {
        source: data.images[0],
        model: data.animationModel && modelRef(data.animationModel),
        params: definedOnly({
          heightMeters: data.heightMeters ?? DEFAULT_CHARACTER_HEIGHT_METERS,
          ...data.model3DOptions,
        }),
        actionIds: data.actionIds,
        assetId: data.assetId,
      }
    default:
      // A type without a branch fails loudly, because saving it with partial data would lose what
      // it holds.
      throw new Error('Unsupported Asset Canvas Node type')
  }
}

/** The node references of a text or document node, which may read no library asset. */
export function nodeReferencesOf(node: { data: { references?: CanvasReference[] } }): CanvasNodeReference[] {
  // Library references are dropped, and the others are rebuilt with only their type and node id: a
  // list of node `a` and a library asset is stored as node `a` alone.
  return (node.data.references ?? []).flatMap((reference) =>
    reference.type === 'node' ? [{ type: 'node' as const, nodeId: reference.nodeId }] : [],
  )
}

/** Older boards chose a mode instead of holding its prompt. */
function fullImagePrompt({ generationMode, prompt }: EditorData<'image'>) {
  // The modes wrap the person's prompt in a fixed text for their task; without one of these three
  // modes the prompt is passed on unchanged.
  if (generationMode === 'character-asset')
    return canvasImagePresetPrompt('character-sheet', prompt, 'pixel', 1)
  if (generationMode === 'continuous-actions') return continuousActionsPrompt(prompt)
  return generationMode === 'all-actions' ? allActionsPrompt(prompt) : prompt
}

/**
 * Returns `undefined` instead of an empty object, so that `definedOnly` in the caller can leave
 * the whole field out.
 */
function unlessEmpty(settings: object) {
  const defined = definedOnly(settings)
  return Object.keys(defined).length > 0 ? defined : undefined
}
