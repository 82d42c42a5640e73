import { asRecord } from '#shared/core/record.ts'
import { MINIMAX_PROVIDERS, type MinimaxProviderId } from '#shared/media/vendors.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import { VENDOR_ASPECT_RATIOS, wholeSeconds } from './model-options.ts'
import type { VideoProtocol } from './video-task.ts'

export const MINIMAX: VideoProtocol = {
  subject: 'MiniMax video providers',
  submitPath: '/v2/video_generation',
  statusPath: '/v2/query/video_generation/',
  body: (submission) => ({ ...submission, resolution: submission.resolution.toUpperCase() }),
  taskIdField: 'task_id',
  task: (answer) => asRecord(answer.task),
  videoUrlField: 'url',
}

export function minimaxModels(provider: MinimaxProviderId): VideoCatalogModel[] {
  const versions = [
    { id: 'MiniMax-H3', name: 'MiniMax H3', resolutions: ['768p', '2K'], durations: wholeSeconds(4, 15) },
    {
      id: 'MiniMax-H3-Max',
      name: 'MiniMax H3 Max',
      resolutions: ['480p', '768p'],
      durations: wholeSeconds(5, 15),
    },
  ]
  return versions.map((version) => ({
    provider,
    providerName: MINIMAX_PROVIDERS[provider].name,
    ...version,
    aspectRatios: ['16:9', '21:9', '4:3', '1:1', '3:4', '9:16'], // from words alone "adaptive" is refused
    imageAspectRatios: [...VENDOR_ASPECT_RATIOS],
    maxImageReferences: 9,
    imageReferenceMode: 'frame',
    referenceModes: ['frame', 'reference'],
    frameAspectRatios: ['adaptive'],
  }))
}
