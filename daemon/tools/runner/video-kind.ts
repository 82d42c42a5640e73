import { VIDEO_ASPECT_RATIOS, VIDEO_REFERENCE_MODES, VIDEO_RESOLUTIONS } from '#shared/core/contracts.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { definedOnly } from '#shared/core/record.ts'
import { DEFAULT_VIDEO_NODE_CONFIG } from '#shared/media/generation-config.ts'
import { IMAGE_MEDIA_TYPES } from '../../media/image/image-generation.ts'
import type { ProviderVideos } from '../../media/video/provider-videos.ts'
import type { VideoReferenceFile } from '../../media/video/video-generation.ts'
import { mediaName, type RunContent } from './run-store.ts'
import { isIntegerWithin, isText, refuse, type Execution, type ToolRequest } from './tool-request.ts'

const MAX_REFERENCE_BYTES = 30 * 1024 * 1024
const MAX_DURATION = 30

export type VideoGenerator = Pick<ProviderVideos, 'generate'>

export async function generateVideo(
  generator: VideoGenerator,
  request: ToolRequest,
  { journal, signal, projectFile }: Execution,
): Promise<RunContent> {
  const { model, references = [], referenceMode } = request
  const { duration, aspectRatio, resolution } = { ...DEFAULT_VIDEO_NODE_CONFIG, ...definedOnly(request) }
  const prompt = trimmedText(request.prompt)
  if (!prompt) refuse('Prompt must not be empty')
  if (!Array.isArray(references) || !references.every((each) => each?.type === 'image' && isText(each.path)))
    refuse('Invalid video references')
  if (referenceMode !== undefined && !isOneOf(VIDEO_REFERENCE_MODES, referenceMode))
    refuse('Unsupported video reference mode')
  if (!isIntegerWithin(duration, 1, MAX_DURATION)) refuse('Unsupported video duration')
  if (!isName(model?.provider, 100) || !isName(model?.id, 200)) refuse('A valid video model is required')
  if (!isOneOf(VIDEO_ASPECT_RATIOS, aspectRatio)) refuse('Unsupported video aspect ratio')
  if (!isOneOf(VIDEO_RESOLUTIONS, resolution)) refuse('Unsupported video resolution')
  const files = await Promise.all(references.map(({ path }) => projectFile(path).then(referenceFile)))

  const { bytes, mediaType } = await generator.generate(
    definedOnly({ prompt, model, references: files, duration, aspectRatio, resolution, referenceMode }),
    signal,
    { journal },
  )
  const name = 'output.mp4'
  return { model, files: [{ name, mediaType, title: mediaName(prompt, name), bytes }] }
}

function referenceFile(file: Awaited<ReturnType<Execution['projectFile']>>): VideoReferenceFile {
  const { name, contentType, absolutePath } = file
  if (file.mediaType !== 'image') refuse(`Reference ${name} is not a image asset`)
  if (!isOneOf(IMAGE_MEDIA_TYPES, contentType)) refuse(`Unsupported image reference format: ${contentType}`)
  if (file.size > MAX_REFERENCE_BYTES) refuse('image reference is too large')
  return { type: 'image', name, mediaType: contentType, absolutePath }
}

function isName(value: unknown, maxLength: number) {
  return isText(value, maxLength) && value.trim() !== ''
}
