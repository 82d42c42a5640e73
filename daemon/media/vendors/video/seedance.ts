import { SEEDANCE_PROVIDERS, type SeedanceProviderId } from '#shared/media/vendors.ts'
import type { VideoCatalogModel } from '#shared/media/video-models.ts'
import { VENDOR_ASPECT_RATIOS, wholeSeconds } from './model-options.ts'
import type { VideoProtocol } from './video-task.ts'

/** The regions sell the same models under a brand of their own. */
const BRANDS = { 'volcengine-ark': 'Doubao', 'byteplus-modelark': 'Dreamina' }

export const SEEDANCE: VideoProtocol = {
  subject: 'Official Seedance providers',
  submitPath: '/contents/generations/tasks',
  statusPath: '/contents/generations/tasks/',
  body: (submission) => ({
    ...submission,
    resolution: submission.resolution === '4K' ? '4k' : submission.resolution,
    generate_audio: true,
    watermark: false,
  }),
  taskIdField: 'id',
  task: (answer) => answer,
  videoUrlField: 'video_url',
}

export function seedanceModels(provider: SeedanceProviderId): VideoCatalogModel[] {
  const brand = BRANDS[provider]
  const versions = [
    {
      id: `${brand.toLowerCase()}-seedance-2-5-260628`,
      name: `${brand} Seedance 2.5`,
      resolutions: ['480p', '720p', '1080p'],
      durations: wholeSeconds(4, 30),
      maxImageReferences: 30,
      frameAspectRatios: ['adaptive'],
    },
    {
      id: `${brand.toLowerCase()}-seedance-2-0-260128`,
      name: `${brand} Seedance 2.0`,
      resolutions: ['480p', '720p', '1080p', '4K'],
      durations: wholeSeconds(4, 15),
      maxImageReferences: 9,
    },
  ]
  return versions.map((version) => ({
    provider,
    providerName: SEEDANCE_PROVIDERS[provider].name,
    ...version,
    aspectRatios: [...VENDOR_ASPECT_RATIOS],
    imageReferenceMode: 'reference',
    referenceModes: ['reference', 'frame'],
  }))
}
