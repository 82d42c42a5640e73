import { IMAGE_NODE_PARAM_NAMES } from '#shared/canvas/canvas-node-params.ts'
import { checkSchema } from './check-schema.ts'
import type { Finding, PluginMediaKind } from './index.ts'
import {
  MEDIA_MODEL_SCHEMAS,
  type PluginAudioModel,
  type PluginBackgroundRemovalModel,
  type PluginImageModel,
  type PluginModel3D,
  type PluginProcessingModel3D,
  type PluginVideoModel,
} from './media-schema.ts'
import { pluginParamIssues } from './params.ts'

export const PLUGIN_MEDIA_MODEL_DATA_MAX_CHARACTERS = 4096

export interface PluginMediaModels {
  image: PluginImageModel | PluginBackgroundRemovalModel
  video: PluginVideoModel
  audio: PluginAudioModel
  '3d': PluginModel3D | PluginProcessingModel3D
}

const RULES: { [Kind in PluginMediaKind]: (model: PluginMediaModels[Kind]) => Iterable<Finding> } = {
  image: (model) => ('resolutions' in model ? imageFindings(model) : []),
  video: videoFindings,
  audio: audioFindings,
  '3d': model3dFindings,
}

/** Holds a model that an adapter lists at run time to the manifest's rules; gives its first problem. */
export function pluginMediaModelProblem(kind: PluginMediaKind, value: unknown): string | undefined {
  const [issue] = checkSchema(MEDIA_MODEL_SCHEMAS[kind], value)
  if (issue) return `${issue.path || '/'} ${issue.message}`
  const [finding] = mediaModelIssues(kind, value as PluginMediaModels[PluginMediaKind])
  return finding && `/${finding.join(' ')}`
}

/** The rules beyond the schema, which the model already fits. The paths have no leading "/". */
export function mediaModelIssues<Kind extends PluginMediaKind>(
  kind: Kind,
  model: PluginMediaModels[Kind],
): Finding[] {
  const findings = [...RULES[kind](model)]
  if (JSON.stringify(model.data ?? {}).length <= PLUGIN_MEDIA_MODEL_DATA_MAX_CHARACTERS) return findings
  return [
    ['data', `must be at most ${PLUGIN_MEDIA_MODEL_DATA_MAX_CHARACTERS / 1024} KB as JSON`],
    ...findings,
  ]
}

const NEEDS_REFERENCES = 'requires maxReferenceImages greater than zero'

function* imageFindings(model: PluginImageModel): Generator<Finding> {
  const { minReferenceImages = 0, maxReferenceImages = 0, params = {}, referenceImageLabels = [] } = model
  yield* dimensionFindings('resolutions', model.resolutions, model.supportsResolution)
  yield* dimensionFindings('aspectRatios', model.aspectRatios, model.supportsAspectRatio)
  if (minReferenceImages > maxReferenceImages) {
    yield ['minReferenceImages', 'must not be more than maxReferenceImages']
  }
  for (const field of ['maxReferenceImageDimension', 'promptOptionalWithReference'] as const) {
    if (model[field] && maxReferenceImages === 0) yield [field, NEEDS_REFERENCES]
  }
  for (const [path, message] of pluginParamIssues(params)) yield [`params${path}`, message]
  for (const name of IMAGE_NODE_PARAM_NAMES) {
    if (name in params) yield [`params/${name}`, 'is a reserved name for image models']
  }
  if (referenceImageLabels.length > maxReferenceImages) {
    yield ['referenceImageLabels', 'must not name more pictures than maxReferenceImages']
  }
}

function* dimensionFindings(field: string, choices: string[], isSupported = true): Generator<Finding> {
  if (!isSupported && choices.length > 0) yield [field, 'must be empty when the workflow owns this dimension']
  if (isSupported && choices.length === 0) yield [field, 'needs at least one choice']
}

function* videoFindings(model: PluginVideoModel): Generator<Finding> {
  for (const field of ['imageAspectRatios', 'frameAspectRatios'] as const) {
    if (model[field] && !model.maxReferenceImages) yield [field, NEEDS_REFERENCES]
  }
  if (model.frameAspectRatios && model.referenceModes && !model.referenceModes.includes('frame')) {
    yield ['frameAspectRatios', 'requires the frame reference mode']
  }
}

function* audioFindings(model: PluginAudioModel): Generator<Finding> {
  const { kinds, readsText, speedRange, minDurationSeconds = 0, maxDurationSeconds = Infinity } = model
  if (kinds.length === 0 && !model.transcribes) yield ['kinds', 'needs an audio kind or transcribes: true']
  if (model.voices && !readsText) yield ['voices', 'voices are for a model that reads text']
  for (const field of ['ssml', 'speechOptions'] as const) {
    if (model[field] && !readsText) yield [field, 'requires a model that reads text']
  }
  if (minDurationSeconds > maxDurationSeconds) {
    yield ['minDurationSeconds', 'must not be more than maxDurationSeconds']
  }
  if (speedRange && (kinds.length === 0 || speedRange[0] > speedRange[1])) {
    yield ['speedRange', 'requires a generation model and min ≤ max']
  }
  const formats: string[] = model.formats ?? ['mp3']
  if (Object.keys(model.sampleRatesByFormat ?? {}).some((format) => !formats.includes(format))) {
    yield ['sampleRatesByFormat', 'rates must name a declared output format']
  }
}

function* model3dFindings(model: Omit<PluginModel3D, 'operations'>): Generator<Finding> {
  const { modelSettings, maxReferenceImages = 1, defaults, polycount } = model
  const isSingleImage = modelSettings?.imageOperation === 'image-to-3d'
  if (isSingleImage && maxReferenceImages !== 1) {
    yield ['modelSettings', 'single-image models take exactly one reference image']
  }
  if (modelSettings?.modelType === 'smart-topology' && !isSingleImage) {
    yield ['modelSettings', 'smart topology requires a single-image model']
  }
  if ((defaults?.texture && !model.texture) || (defaults?.pbr && !(model.pbr && defaults.texture))) {
    yield ['defaults', 'defaults must be supported by texture and pbr capabilities']
  }
  const offered = [polycount.default, ...(polycount.presets ?? [])]
  if (offered.some((count) => count < polycount.min || count > polycount.max)) {
    yield ['polycount', 'needs min ≤ default and presets ≤ max']
  }
}
