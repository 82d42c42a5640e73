/*
 * Completes the input of an image, video, 3D or audio generation with a model, or throws a
 * ToolRunError. Each method first reads the project's defaults, so an unknown project fails with
 * 404 whatever model the input names. Image, video and audio leave the choice to their own
 * resolvers, while 3D makes it here. When nothing is found, the error is a 503. No state is kept
 * between calls.
 */
import { withCode } from '#shared/core/known-errors.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import type { Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import { modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { noAudioModelMessage, type ProviderAudio } from './audio/audio-generation.ts'
import { ToolRunError } from './media-error.ts'
import type { ImageChoices, MediaRequests, VideoChoices } from './media-requests.ts'
import type { ProviderModels3D } from './model3d/provider-models3d.ts'

interface Needs {
  projects: { get(projectId: string): Pick<ProjectRecord, 'mediaModelDefaults'> | undefined }
  requests: Pick<MediaRequests, 'image' | 'video'>
  audio: Pick<ProviderAudio, 'resolveModel'>
  models3D: Pick<ProviderModels3D, 'catalog' | 'operationModels'>
  default3DModel: () => ModelRef | undefined
}

export type GenerationInputs = ReturnType<typeof generationInputs>

/**
 * Gives a generation's input its model, before the run: its own, else the project's default, else the global one, else
 * the first that is connected. Animation and background removal need none of this.
 */
export function generationInputs({ projects, requests, audio, models3D, default3DModel }: Needs) {
  function projectDefaults(projectId: string | undefined) {
    // A run outside a project is allowed and simply has no project defaults; an id that matches no
    // project is an error.
    if (projectId === undefined) return {}
    const project = projects.get(projectId)
    if (!project) throw new ToolRunError('Project not found', 404)
    return project.mediaModelDefaults ?? {}
  }

  // Retexture and remesh work on an existing model and are searched for in operationModels, the
  // other operations in the catalog. An entry that lists no operations counts as able to do
  // "image" only.
  async function first3DModel(operation: Model3DOperation = 'image') {
    const isProcessing = operation === 'retexture' || operation === 'remesh'
    const models = isProcessing ? await models3D.operationModels() : (await models3D.catalog()).models
    return models.find(({ operations = ['image'] }) => operations.includes(operation))
  }

  return {
    async image<Input extends ImageChoices>(input: Input, projectId?: string, signal?: AbortSignal) {
      // noModel throws and has the return type never, so the result is typed without undefined.
      return (await requests.image(input, projectDefaults(projectId).image, signal)) ?? noModel('image')
    },

    async video<Input extends VideoChoices>(input: Input, projectId?: string, signal?: AbortSignal) {
      return (await requests.video(input, projectDefaults(projectId).video, signal)) ?? noModel('video')
    },

    async model3D<Input extends { model?: ModelRef; operation?: Model3DOperation }>(
      input: Input,
      projectId?: string,
    ) {
      const projectDefault = projectDefaults(projectId)['3d']
      // The order is the preference. The lists are asked for last and only when the three choices
      // before are missing, so a run with a known model doesn't wait for them.
      const model = input.model ?? projectDefault ?? default3DModel() ?? (await first3DModel(input.operation))
      // modelRef brings a catalog entry down to provider and id, the same shape as a default.
      return { ...input, model: modelRef(model ?? noModel('3D')) }
    },

    async audio<Input extends { model?: ModelRef; kind?: AudioKind }>(input: Input, projectId?: string) {
      // The audio resolver gets all of the project's defaults, not one entry, together with the
      // kind of audio wanted.
      const model = await audio.resolveModel(input.model, input.kind, projectDefaults(projectId))
      if (model) return { ...input, model: modelRef(model) }
      throw new ToolRunError(noAudioModelMessage(input.kind), 503)
    },
  }
}

const MODEL_MISSING = {
  image: 'image_model_missing',
  video: 'video_model_missing',
  '3D': 'model3d_missing',
} as const

function noModel(kind: keyof typeof MODEL_MISSING): never {
  throw withCode(
    MODEL_MISSING[kind],
    new ToolRunError(
      `No ${kind} model is available. Connect a provider and choose a default model in Providers or Project settings.`,
      503,
    ),
  )
}
