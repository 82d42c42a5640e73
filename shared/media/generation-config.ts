import { MODEL_3D_MIN_POLYCOUNT } from '#shared/core/contracts.ts'
import { model3DModel } from '#shared/models/custom-models/index.ts'
import { isModelRef, type ModelRef } from '#shared/models/model-ref.ts'
import { BUILTIN_CLOUD_CATALOG, cloudModelId } from './model3d/cloud-models.ts'
import type { Model3DCatalogEntry } from './model3d/model3d-catalog.ts'
import {
  MODEL3D_CONNECTION_ID,
  MODEL3D_PROTOCOLS,
  remeshPolycount,
  remeshPolycountFor,
  type Model3DOperation,
  type PolycountRange,
} from './model3d/model3d-operations.ts'
import { isNative3DProvider, MODEL_3D_PRESETS, NATIVE_3D_PROVIDER_NAMES } from './model3d/model3d-presets.ts'

export const DEFAULT_IMAGE_NODE_CONFIG = { resolution: '1K', aspectRatio: '1:1' } as const
export const DEFAULT_VIDEO_NODE_CONFIG = { resolution: '720p', aspectRatio: 'adaptive', duration: 6 } as const

/** The vendors' official versions and the cloud's tiers, whether they are connected or not. */
export const MODEL_3D_MODELS: readonly Model3DCatalogEntry[] = [
  ...MODEL3D_PROTOCOLS.flatMap((provider) =>
    MODEL_3D_PRESETS[provider].map((preset) =>
      model3DModel(provider, NATIVE_3D_PROVIDER_NAMES[provider], preset),
    ),
  ),
  ...BUILTIN_CLOUD_CATALOG.models.map((model) => ({
    ...model,
    providerName: NATIVE_3D_PROVIDER_NAMES.hyper3d,
  })),
]
export const DEFAULT_MODEL_3D = MODEL_3D_MODELS.find(({ provider }) => provider === 'meshy')!
export const MODEL_3D_MAX_REFERENCE_IMAGES = Math.max(
  ...MODEL_3D_MODELS.map((model) => model.maxReferenceImages),
)
export const MODEL_3D_MAX_POLYCOUNT = Math.max(...MODEL_3D_MODELS.map(({ polycount }) => polycount.max))

/** Meshy's limit. A larger choice goes as several requests on one rig, whose clips are merged. */
export const ANIMATION_ACTIONS_PER_REQUEST = 10
export const MAX_ANIMATION_ACTIONS = 30
export const DEFAULT_CHARACTER_HEIGHT_METERS = 1.7
/** In Meshy's library: Idle, Casual Walk, Run Fast, Regular Jump, Attack, Hit Reaction, Dead. */
export const DEFAULT_ANIMATION_ACTION_IDS: readonly number[] = [0, 30, 16, 466, 4, 178, 8]

export interface Model3DConfig {
  model?: ModelRef
  targetPolycount: number
  texture: boolean
  pbr: boolean
}

export const DEFAULT_MODEL_3D_CONFIG: Model3DConfig = {
  targetPolycount: DEFAULT_MODEL_3D.polycount.default,
  texture: true,
  pbr: false,
}

/** For a model whose own range isn't known here, such as a custom provider's. */
const OPEN_POLYCOUNT = { min: MODEL_3D_MIN_POLYCOUNT, max: MODEL_3D_MAX_POLYCOUNT, default: 4000 }

/** The entry that a stored reference names. Without a reference, the first one. */
export function resolveModel3D(
  reference: unknown,
  models: readonly Model3DCatalogEntry[] = MODEL_3D_MODELS,
): Model3DCatalogEntry | undefined {
  if (reference === undefined) return models[0]
  if (!isModelRef(reference)) return undefined
  const { provider, id } = reference
  return find(models, provider, id) ?? find(models, provider, cloudModelId(provider, id))
}

/** Older boards name a generation version in a processing node; that stands for its vendor's connection. */
export function resolveModel3DConnection(
  reference: unknown,
  models: readonly Model3DCatalogEntry[],
): Model3DCatalogEntry | undefined {
  if (reference === undefined) return models[0]
  if (!isModelRef(reference)) return undefined
  const { provider, id } = reference
  return (
    find(models, provider, id) ??
    (isNative3DProvider(provider) ? find(models, provider, MODEL3D_CONNECTION_ID) : undefined)
  )
}

/** A node's settings, made valid for the model. `connected` is its entry in the live catalog, when that is known. */
export function normalizeModel3DConfig(
  config: Partial<Model3DConfig>,
  connected?: Model3DCatalogEntry,
  operation: Model3DOperation = 'image',
): Model3DConfig {
  const { model, targetPolycount = NaN } = config
  const range = polycountRange(model, connected ?? resolveModel3D(model), operation)
  const fits =
    Number.isInteger(targetPolycount) && targetPolycount >= range.min && targetPolycount <= range.max
  const texture =
    connected?.supportsTexture !== false && (config.texture ?? connected?.defaults?.texture ?? true)
  const pbr = texture && connected?.supportsPbr !== false && (config.pbr ?? connected?.defaults?.pbr ?? false)
  return { ...(model && { model }), targetPolycount: fits ? targetPolycount : range.default, texture, pbr }
}

/** The settings part of a 3D tool request. */
export function buildModel3DToolRequest(
  config: Partial<Model3DConfig>,
  operation: Model3DOperation = 'image',
): Model3DConfig {
  return normalizeModel3DConfig(config, undefined, operation)
}

function polycountRange(
  model: ModelRef | undefined,
  entry: Model3DCatalogEntry | undefined,
  operation: Model3DOperation,
): Omit<PolycountRange, 'presets'> {
  if (operation !== 'remesh') return entry?.polycount ?? OPEN_POLYCOUNT
  if (entry) return remeshPolycountFor(entry)
  const isConnection = model?.id === MODEL3D_CONNECTION_ID && isNative3DProvider(model.provider)
  return isConnection ? remeshPolycount(model.provider) : OPEN_POLYCOUNT
}

function find(models: readonly Model3DCatalogEntry[], provider: string, id: string) {
  return models.find((model) => model.provider === provider && model.id === id)
}
