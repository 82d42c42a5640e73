import type { VideoReferenceMode } from '#shared/media/video-models.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'

/** A reference that was resolved to a file of the project. */
export interface VideoReferenceFile {
  type: 'image' | 'video' | 'audio'
  name: string
  mediaType: string
  absolutePath: string
}

export interface VideoRequest {
  /** Images are mentioned by their position. */
  prompt: string
  model?: ModelRef
  duration?: number
  resolution?: string
  aspectRatio?: string
  references?: VideoReferenceFile[]
  referenceMode?: VideoReferenceMode
}

export interface GeneratedVideo {
  bytes: Buffer
  mediaType: 'video/mp4'
  /** The provider's id of the job. */
  requestId?: string
}
