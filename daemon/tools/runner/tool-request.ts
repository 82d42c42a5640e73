import type { ToolId } from '#shared/core/contracts.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'
import { AUDIO_SETTING_KEYS, type AudioRequest } from '#shared/media/audio/audio.ts'
import type { Model3DOptions } from '#shared/media/model3d/model3d-catalog.ts'
import type { AnimationAction, Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import type { PluginChange } from '#shared/media/tool-run.ts'
import type { VideoReferenceMode } from '#shared/media/video-models.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ToolMediaReader } from '../../media/files/project-media.ts'
import type { ImageGenerationInput, ReferenceImage } from '../../media/image/image-generation.ts'
import type { MediaTaskJournal } from '../../media/jobs/media-task-journal/index.ts'
import { ToolRunError } from '../../media/media-error.ts'

/**
 * The fields of all six tools; `REQUEST_KEYS` says which takes which. Plugins write requests too, so each kind checks
 * its values before anything is paid.
 */
export interface ToolRequest extends Partial<AudioRequest>, Partial<ImageGenerationInput> {
  outputs?: number
  requestedPrompt?: string
  pluginChanges?: PluginChange[]
  image?: ReferenceImage

  references?: { type: 'image'; path: string }[]
  referenceMode?: VideoReferenceMode
  duration?: number

  operation?: Exclude<Model3DOperation, 'animate'>
  targetPolycount?: number
  texture?: boolean
  pbr?: boolean
  sourcePath?: string
  options?: Model3DOptions
  path?: string
  actionIds?: AnimationAction['id'][]
  heightMeters?: number
}

export const REQUEST_KEYS: Record<ToolId, readonly (keyof ToolRequest)[]> = {
  'generate-image': [
    'prompt',
    'imageModel',
    'params',
    'transparentBackground',
    'size',
    'resolution',
    'aspectRatio',
    'outputs',
    'images',
    'requestedPrompt',
    'pluginChanges',
  ],
  'remove-image-background': ['image', 'model'],
  'image-to-3d': [
    'images',
    'model',
    'targetPolycount',
    'texture',
    'pbr',
    'operation',
    'prompt',
    'sourcePath',
    'options',
  ],
  'generate-video': [
    'prompt',
    'model',
    'references',
    'duration',
    'aspectRatio',
    'resolution',
    'referenceMode',
  ],
  'animate-3d': ['path', 'actionIds', 'heightMeters', 'model', 'options'],
  'generate-audio': [
    'prompt',
    'model',
    'kind',
    'durationSeconds',
    'loop',
    'instrumental',
    ...AUDIO_SETTING_KEYS,
  ],
}

/** What a kind gets beside its request. */
export interface Execution {
  recoveryId: string
  journal: MediaTaskJournal
  signal: AbortSignal | undefined
  /** Resolves a path of the request in the run's project. */
  projectFile: (path: string) => ReturnType<ToolMediaReader>
  /** Set once a built-in 3D client asks for a stage's task. */
  hasStage?: boolean
}

/** The project's files that a request names. */
export function requestPaths({ references = [], sourcePath, path }: ToolRequest): string[] {
  return [...references.map((reference) => reference.path), sourcePath, path].filter((each) => isText(each))
}

export function selectedModel(toolId: ToolId, request: ToolRequest): ModelRef | undefined {
  return toolId === 'generate-image' ? request.imageModel : request.model
}

export function projectFiles(
  media: ToolMediaReader,
  projectId: string | undefined,
): Execution['projectFile'] {
  return async (path) => {
    if (projectId === undefined) refuse('Choose a file in the project')
    return media(projectId, path).catch((cause: unknown) => {
      throw new ToolRunError(errorMessage(cause), 404, { cause })
    })
  }
}

export function refuse(message: string): never {
  throw new ToolRunError(message, 400)
}

export function isPromptImage(value: unknown, mediaTypes: readonly string[]): value is ReferenceImage {
  return isRecord(value) && isOneOf(mediaTypes, value.mediaType) && isText(value.data)
}

/** A string of at least one character. */
export function isText(value: unknown, maxLength = Infinity): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength
}

export function isIntegerWithin(value: unknown, min: number, max: number): boolean {
  return Number.isInteger(value) && Number(value) >= min && Number(value) <= max
}
