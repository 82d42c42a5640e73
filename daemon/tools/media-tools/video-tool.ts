import Type from 'typebox'
import { VIDEO_ASPECT_RATIOS, VIDEO_RESOLUTIONS } from '#shared/core/contracts.ts'
import { definedOnly } from '#shared/core/record.ts'
import { DEFAULT_VIDEO_NODE_CONFIG } from '#shared/media/generation-config.ts'
import { videoReferenceModes, type VideoReferenceMode } from '#shared/media/video-models.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { defineTool } from '../tool-definition.ts'
import type { NodeSettings } from './canvas-run.ts'
import { madeResult, mediaModelParameter, placement, type GenerationContext } from './make-media.ts'

const VideoInput = Type.Object({
  prompt: Type.String({ description: 'Describe the motion and camera movement' }),
  model: Type.Optional(mediaModelParameter()),
  imagePath: Type.Optional(
    Type.String({
      description: 'Optional path to a PNG, JPEG, or WebP image in the current project workspace',
    }),
  ),
  duration: Type.Optional(
    Type.Integer({ minimum: 1, maximum: 30, description: 'Video duration in seconds' }),
  ),
  aspectRatio: Type.Optional(
    Type.Enum(VIDEO_ASPECT_RATIOS, {
      description: 'Video aspect ratio. References may have a narrower set of supported ratios.',
    }),
  ),
  resolution: Type.Optional(Type.Enum(VIDEO_RESOLUTIONS, { description: 'Video resolution' })),
  ...placement,
})

export function generateVideoTool(context: GenerationContext) {
  const { models, makeMedia, onBoard } = context
  return defineTool({
    name: 'generate_video',
    label: 'Generate Video',
    description: `Generate a video from a text prompt, optionally animating a PNG, JPEG, or WebP image from the current project. Call inspect_media_models to check supported options or compare alternatives when needed.${onBoard}`,
    parameters: VideoInput,
    async execute(_callId, input, signal) {
      signal?.throwIfAborted()
      models.assertOn('video')
      const made = await makeMedia('video', input, videoSettings(context, input), signal)
      return madeResult(made, 'video', `Generated video saved to ${made.path}`)
    },
  })
}

function videoSettings(
  { project, runner, models }: GenerationContext,
  input: Type.Static<typeof VideoInput>,
): NodeSettings<'video'> {
  return async (reference, current) => {
    const { prompt, imagePath } = input
    const asked = {
      prompt,
      model: input.model ?? current?.model,
      duration: input.duration ?? current?.params.duration,
      aspectRatio: input.aspectRatio ?? current?.params.aspectRatio,
      resolution: input.resolution ?? current?.params.resolution,
      ...(imagePath && { references: [{ type: 'image' as const, path: imagePath }] }),
    }
    const { model, resolution, aspectRatio, duration } = await runner.resolve(
      'generate-video',
      asked,
      project.id,
    )

    return definedOnly({
      ...current,
      promptSource: undefined,
      referenceMentions: imagePath ? undefined : current?.referenceMentions,
      prompt,
      model,
      params: {
        resolution: resolution ?? DEFAULT_VIDEO_NODE_CONFIG.resolution,
        aspectRatio: aspectRatio ?? DEFAULT_VIDEO_NODE_CONFIG.aspectRatio,
        duration: duration ?? DEFAULT_VIDEO_NODE_CONFIG.duration,
      },
      references: imagePath ? [await reference(imagePath)] : (current?.references ?? []),
      referenceMode: await keptMode(models, current?.referenceMode, model),
    })
  }
}

/** A model refuses a mode that it doesn't take, so one that another model left behind is dropped. */
async function keptMode(
  models: GenerationContext['models'],
  mode: VideoReferenceMode | undefined,
  ref: ModelRef | undefined,
) {
  const model = mode && ref && (await models.videoModel(ref))
  return model && !videoReferenceModes(model).includes(mode) ? undefined : mode
}
