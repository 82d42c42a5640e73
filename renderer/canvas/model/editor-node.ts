import type { AudioNodeParams } from '#shared/canvas/canvas-node-params.ts'
import type { PluginParamValue } from '#shared/canvas/canvas-plugin-nodes.ts'
import type {
  AssetCanvasNode,
  CanvasNodeData,
  CanvasNodeReference,
  CanvasNodeType,
  CanvasPosition,
  CanvasReference,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { Model3DConfig } from '#shared/media/generation-config.ts'
import type { Model3DOptions } from '#shared/media/model3d/model3d-catalog.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'

export type TextEffort = NonNullable<CanvasNodeData<'text'>['params']>

interface Generated {
  prompt: string
  promptSource?: CanvasNodeReference
  assetId?: string
}

/** The data of each node type, with settings named for the views instead of nested in `params`. */
export interface EditorDataByType {
  group: CanvasNodeData<'group'>
  asset: CanvasNodeData<'asset'>
  file: CanvasNodeData<'file'>
  plugin: CanvasNodeData<'plugin'>
  document: CanvasNodeData<'document'>
  table: CanvasNodeData<'table'>
  text: Omit<CanvasNodeData<'text'>, 'model' | 'params'> & TextEffort & { textModel?: ModelRef }
  image: Omit<CanvasNodeData<'image'>, 'params'> & {
    resolution: string
    aspectRatio: string
    modelParams?: Record<string, PluginParamValue>
  }
  video: Omit<CanvasNodeData<'video'>, 'model' | 'params'> & {
    videoModel?: ModelRef
    videoResolution: string
    videoAspectRatio: string
    duration: number
  }
  audio: Generated & AudioNodeParams & { audioModel?: ModelRef; audioKind?: CanvasNodeData<'audio'>['kind'] }
  'model-3d': Generated & {
    images: CanvasReference[]
    model3DConfig: Model3DConfig
    model3DOperation?: CanvasNodeData<'model-3d'>['operation']
    model3DSource?: CanvasReference
    model3DOptions?: Model3DOptions
  }
  'animate-3d': {
    /** The model to animate; at most one. */
    images: CanvasReference[]
    heightMeters: number
    actionIds: CanvasNodeData<'animate-3d'>['actionIds']
    animationModel?: ModelRef
    model3DOptions?: Model3DOptions
    assetId?: string
  }
}

export type EditorData<T extends CanvasNodeType = CanvasNodeType> = EditorDataByType[T]

interface EditorEnvelope {
  id: string
  /** Relative to the parent group. */
  position: CanvasPosition
  parentId?: string
  width?: number
  height?: number
  title?: string
  description?: string

  // Never saved:
  deletable?: boolean
  selected?: boolean
  dragging?: boolean
  resizing?: boolean
  measured?: { width?: number; height?: number }
  /** The board node that this one was made from, and the `data` that it was given then. */
  origin?: { node: AssetCanvasNode; data: object }
}

/** A node while it is edited; `EditorNode<'image'>` is an image node. Never changed in place. */
export type EditorNode<T extends CanvasNodeType = CanvasNodeType> = {
  [Name in T]: EditorEnvelope & { type: Name; data: EditorDataByType[Name] }
}[T]

/** The asset that a board node or an editor node shows. */
export function nodeAssetId({ data }: { data: object }): string | undefined {
  return (data as { assetId?: string }).assetId
}
