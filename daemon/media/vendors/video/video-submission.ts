import { readFile } from 'node:fs/promises'
import { VIDEO_REFERENCE_MODES } from '#shared/core/contracts.ts'
import { defaultSeedanceReferenceMode, type VideoCatalogModel } from '#shared/media/video-models.ts'
import { videoReferenceAspectRatios } from '#shared/media/video-references.ts'
import { VideoGenerationError } from '../../media-error.ts'
import type { VideoRequest } from '../../video/video-generation.ts'

const FRAME_ROLES = ['first_frame', 'last_frame']

/** What both vendors' submissions have in common, in the order in which it is sent. */
export interface VideoSubmission {
  model: string
  content: object[]
  resolution: string
  ratio: string
  duration: number
}

/** Completes and checks a request, and reads its reference images. `subject` begins the refusals of other references. */
export async function videoSubmission(
  model: VideoCatalogModel,
  input: VideoRequest,
  subject: string,
): Promise<VideoSubmission> {
  const { prompt, references = [], referenceMode: mode = defaultSeedanceReferenceMode(model) } = input
  if (!VIDEO_REFERENCE_MODES.includes(mode)) throw refused('Unsupported video reference mode')
  if (model.referenceModes && !model.referenceModes.includes(mode))
    throw refused('The selected video model does not support this reference mode')

  const duration = offered(
    model.durations,
    input.duration,
    'Video duration is not supported by the selected model',
  )
  const resolution = offered(
    model.resolutions,
    input.resolution,
    'Video resolution is not supported by the selected model',
  )
  const ratio = offered(
    videoReferenceAspectRatios(model, references.length, mode),
    input.aspectRatio,
    'Video aspect ratio is not supported by the selected model and reference mode',
  )
  if (references.some(({ type }) => type !== 'image'))
    throw refused(`${subject} currently support image references only`)
  const limit = Math.min(model.maxImageReferences, mode === 'frame' ? FRAME_ROLES.length : Infinity)
  if (references.length > limit)
    throw refused(`The selected video mode supports up to ${limit} reference images`)

  const images = references.map(async ({ mediaType, absolutePath }, index) => {
    const type = mediaType.toLowerCase()
    if (!type.startsWith('image/')) throw refused(`${subject} require image references`)
    const url = `data:${type};base64,${await readFile(absolutePath, 'base64')}`
    return {
      type: 'image_url',
      image_url: { url },
      role: mode === 'frame' ? FRAME_ROLES[index] : 'reference_image',
    }
  })
  const content = [{ type: 'text', text: prompt }, ...(await Promise.all(images))]
  return { model: model.id, content, resolution, ratio, duration }
}

function offered<Value>(values: Value[], asked: Value | undefined, refusal: string) {
  const value = asked ?? values[0]
  if (value !== undefined && values.includes(value)) return value
  throw refused(refusal)
}

function refused(message: string) {
  return new VideoGenerationError(message, 400)
}
