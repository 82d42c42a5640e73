import { pluginParamIssue, type PluginParamValue } from '#shared/canvas/canvas-plugin-nodes.ts'
import { IMAGE_MAX_REFERENCE_IMAGES } from '#shared/core/contracts.ts'
import { ownEntry } from '#shared/core/record.ts'
import type {
  AudioCatalogModel,
  AudioDefaults,
  AudioProviderStatus,
} from '#shared/media/audio/audio-catalog.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import {
  DEFAULT_MODEL_3D_CONFIG,
  MODEL_3D_MAX_REFERENCE_IMAGES,
  normalizeModel3DConfig,
  resolveModel3D,
  resolveModel3DConnection,
  type Model3DConfig,
} from '#shared/media/generation-config.ts'
import type { ImageGenerationOption, ImageModel } from '#shared/media/image-models.ts'
import type { MediaCatalogEntry, MediaProviderStatus } from '#shared/media/media-catalog.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import { isSameModel, modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import { knownErrorText } from '../../client/known-errors.ts'
import { t } from '../../i18n/translate.ts'
import { audioUsageCatalog, type ChipNote } from '../../widgets/media/media-choices.ts'
import type { EditorNode, EditorData } from '../model/editor-node.ts'
import './texts.ts'

type Typed = { [T in EditorNode['type']]: Pick<EditorNode<T>, 'type' | 'data'> }[EditorNode['type']]

const VENDOR_PREFIX = /^[^:]{1,40}:\s+/
const TRANSLATED_VIEWS = ['Front', 'Left', 'Back', 'Right']

export function findModel<Model extends ModelRef>(models: readonly Model[], wanted: ModelRef | undefined) {
  return models.find((model) => isSameModel(model, wanted))
}

/** The value if it is on offer, else the first offer; without any offer the value stays. */
export function offered<Value>(offers: readonly Value[] | undefined, value: Value): Value {
  return offers?.includes(value) ? value : (offers?.[0] ?? value)
}

export function modelDisplayName({ provider, name }: MediaCatalogEntry): string {
  return provider === 'openrouter' ? name.replace(VENDOR_PREFIX, '') : name
}

/** Why the providers that offer nothing don't. */
export function providerNotes(providers: readonly MediaProviderStatus[]): ChipNote[] {
  return providers.flatMap(({ state, message, known, setup, providerName }) => {
    // Codex is offered to those who have it: its absence doesn't explain to others why there is no model.
    if (state === 'ready' || !message || known?.code === 'codex_missing') return []
    const isKeyMissing = setup === 'api-key'
    return [
      {
        group: providerName,
        message: isKeyMissing ? t('assetCanvas.providerNeedsKey') : knownErrorText(known, message),
      },
    ]
  })
}

export function audioProviderNotes(providers: readonly AudioProviderStatus[]): ChipNote[] {
  const notes = providers.flatMap(({ state, message, name }) => {
    if (state === 'ready' || !message) return []
    const known = state === 'not_configured' ? { code: 'vendor_not_connected', values: { name } } : undefined
    return [{ group: name, message: knownErrorText(known, message) }]
  })
  return [...new Map(notes.map((note) => [JSON.stringify(note), note])).values()]
}

/** The model's option of exactly this size. */
export function imageOptionFor(model: ImageModel, size: Partial<ImageGenerationOption>) {
  return model.generationOptions.find(
    ({ resolution, aspectRatio }) => resolution === size.resolution && aspectRatio === size.aspectRatio,
  )
}

/** How many reference images the node takes with its model. */
export function imageReferenceCapacity(node: Typed, imageModels: readonly ImageModel[]): number {
  if (node.type !== 'image') return 0
  if (node.data.backgroundRemoval) return 1
  const model = findModel(imageModels, node.data.model)
  if (!model?.supportsReferenceImage) return 0
  return Math.min(IMAGE_MAX_REFERENCE_IMAGES, model.maxReferenceImages ?? Infinity)
}

/** The saved settings that the model declares and accepts; `undefined` when none is left. */
export function validModelParams(
  model: Pick<ImageModel, 'params'> | undefined,
  saved: Readonly<Record<string, PluginParamValue>> | undefined,
): Record<string, PluginParamValue> | undefined {
  const entries = (model?.params ?? []).flatMap((param) => {
    const value = ownEntry(saved, param.key)
    return value === undefined || pluginParamIssue(param, value) ? [] : [[param.key, value] as const]
  })
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

export function videoModelOf(node: Typed, videoModels: readonly VideoCatalogModel[]) {
  return node.type === 'video' ? findModel(videoModels, node.data.videoModel) : undefined
}

/** Without a kind, the models that produce anything. For speech, those that read text come first. */
export function audioModelsFor(models: readonly AudioCatalogModel[], kind?: AudioKind): AudioCatalogModel[] {
  return kind
    ? audioUsageCatalog({ models }, kind).models
    : models.filter(({ capabilities }) => capabilities.produces.length > 0)
}

export function defaultAudioModel(
  models: readonly AudioCatalogModel[],
  defaults: AudioDefaults | undefined,
  kind?: AudioKind,
): ModelRef | undefined {
  const model = defaults?.[kind ?? 'speech'] ?? audioModelsFor(models, kind)[0]
  return model && modelRef(model)
}

/** Retexturing and remeshing work on an existing model, through a provider's processing connection. */
export function isProcessing3D({ model3DOperation }: EditorData<'model-3d'>): boolean {
  return model3DOperation === 'retexture' || model3DOperation === 'remesh'
}

export function model3DOf(node: Typed, models: readonly Model3DCatalogEntry[] = []) {
  if (node.type !== 'model-3d') return undefined
  const resolve = isProcessing3D(node.data) ? resolveModel3DConnection : resolveModel3D
  return resolve(node.data.model3DConfig.model, models)
}

export function model3DSettingsOf(node: Typed, models?: readonly Model3DCatalogEntry[]): Model3DConfig {
  if (node.type !== 'model-3d') return DEFAULT_MODEL_3D_CONFIG
  return normalizeModel3DConfig(node.data.model3DConfig, model3DOf(node, models), node.data.model3DOperation)
}

/** How many reference images a 3D node takes in its operation. */
export function model3DReferenceCapacity(node: Typed, models: readonly Model3DCatalogEntry[]): number {
  if (node.type !== 'model-3d') return 0
  const operation = node.data.model3DOperation ?? 'image'
  if (operation !== 'image') return operation === 'retexture' ? 1 : 0
  return viewCapacity(model3DOf(node, models))
}

/** One label for each reference slot of a 3D model. */
export function referenceSlotLabels(model: Model3DCatalogEntry | undefined): string[] {
  return Array.from({ length: viewCapacity(model) }, (_, index) => {
    const label = model?.referenceImageLabels?.[index]
    if (!label) return t('assetCanvas.referenceNumber', { number: index + 1 })
    return TRANSLATED_VIEWS.includes(label) ? t(`assetCanvas.view.${label}`) : label
  })
}

/** A plugin's model may take more views than a board holds. */
function viewCapacity(model: Model3DCatalogEntry | undefined) {
  return Math.min(MODEL_3D_MAX_REFERENCE_IMAGES, model?.maxReferenceImages ?? Infinity)
}
