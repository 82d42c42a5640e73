import { definedOnly } from '#shared/core/record.ts'
import {
  DEFAULT_IMAGE_NODE_CONFIG,
  DEFAULT_MODEL_3D_CONFIG,
  DEFAULT_VIDEO_NODE_CONFIG,
} from '#shared/media/generation-config.ts'
import type {
  AssetCanvasNode,
  CanvasFileNode,
  CanvasNodeData,
  CanvasPosition,
  CanvasReference,
} from './schemas/asset-canvas-schema.ts'

export type AssetGenerationNodeType = 'image' | 'video' | 'audio' | 'model-3d'

export interface AssetGenerationNodeOptions {
  imageModel?: CanvasNodeData<'image'>['model']
  imageResolution?: CanvasNodeData<'image'>['params']['resolution']
  imageAspectRatio?: CanvasNodeData<'image'>['params']['aspectRatio']
  videoModel?: CanvasNodeData<'video'>['model']
  videoAspectRatio?: CanvasNodeData<'video'>['params']['aspectRatio']
  videoReferenceMode?: CanvasNodeData<'video'>['referenceMode']
}

const NEW_DATA: {
  [T in AssetGenerationNodeType]: (options: AssetGenerationNodeOptions) => CanvasNodeData<T>
} = {
  image: (options) => ({
    prompt: '',
    model: options.imageModel,
    params: {
      resolution: options.imageResolution ?? DEFAULT_IMAGE_NODE_CONFIG.resolution,
      aspectRatio: options.imageAspectRatio ?? DEFAULT_IMAGE_NODE_CONFIG.aspectRatio,
    },
    images: [],
  }),
  video: (options) => ({
    prompt: '',
    model: options.videoModel,
    params: {
      ...DEFAULT_VIDEO_NODE_CONFIG,
      aspectRatio: options.videoAspectRatio ?? DEFAULT_VIDEO_NODE_CONFIG.aspectRatio,
    },
    references: [],
    referenceMode: options.videoReferenceMode,
  }),
  audio: () => ({ prompt: '' }),
  'model-3d': () => ({ params: { ...DEFAULT_MODEL_3D_CONFIG }, images: [] }),
}

export function createAssetGenerationNode<T extends AssetGenerationNodeType>(
  type: T,
  position: CanvasPosition,
  options: AssetGenerationNodeOptions = {},
): AssetCanvasNode<T> {
  return { id: crypto.randomUUID(), type, position, data: definedOnly(NEW_DATA[type](options)) }
}

/** The size that an image model starts with: 1K in the wanted shape, or the nearest that the model offers. */
export function preferredImageOption<Option extends { resolution: string; aspectRatio: string }>(
  model: { generationOptions: readonly Option[] } | undefined,
  preferredAspectRatio = '1:1',
): Option | undefined {
  const options = model?.generationOptions ?? []
  return (
    options.find(
      ({ resolution, aspectRatio }) => resolution === '1K' && aspectRatio === preferredAspectRatio,
    ) ??
    options.find(({ aspectRatio }) => aspectRatio === preferredAspectRatio) ??
    options.find(({ resolution, aspectRatio }) => resolution === '1K' && aspectRatio === '1:1') ??
    options[0]
  )
}

/** Returns `undefined` for a node that has no output yet, or whose output is not an image. */
export function resolveAssetCanvasImageAssetId(
  nodes: readonly CanvasFileNode[],
  reference: CanvasReference,
): string | undefined {
  if (reference.type === 'library') return reference.assetId
  const node = nodes.find(({ id }) => id === reference.nodeId)
  if (node?.type === 'image') return node.data.assetId
  return node?.type === 'asset' && node.data.mediaType === 'image' ? node.data.assetId : undefined
}

export function resolveAssetCanvasAssetId(
  nodes: readonly CanvasFileNode[],
  reference: CanvasReference,
): string | undefined {
  if (reference.type === 'library') return reference.assetId
  const node = nodes.find(({ id }) => id === reference.nodeId)
  return node && 'assetId' in node.data ? node.data.assetId : undefined
}

export function combineAssetCanvasPrompt(
  linkedText: string | undefined,
  localPrompt: string | undefined,
): string {
  return [linkedText?.trim(), localPrompt?.trim()].filter(Boolean).join('\n\n')
}
