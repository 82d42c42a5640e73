import type { VIDEO_REFERENCE_MODES } from '#shared/core/contracts.ts'
import type { MediaCatalog, MediaCatalogEntry } from './media-catalog.ts'

export type VideoReferenceMode = (typeof VIDEO_REFERENCE_MODES)[number]

/** The first duration, resolution and aspect ratio are the defaults. */
export interface VideoCatalogModel extends MediaCatalogEntry {
  /** Whole seconds. */
  durations: number[]
  resolutions: string[]
  aspectRatios: string[]
  /** The limit in reference mode; frame mode takes two at most. */
  maxImageReferences: number
  /** The mode of a request that names none. */
  imageReferenceMode?: VideoReferenceMode
  /** Absent: only `imageReferenceMode`, or "reference". */
  referenceModes?: VideoReferenceMode[]
  /** The aspect ratios that remain when images are given as frames. */
  frameAspectRatios?: string[]
  /** The aspect ratios that remain when any image is given. */
  imageAspectRatios?: string[]
}

export type VideoCatalog = MediaCatalog<VideoCatalogModel>

export const SEEDANCE_PROVIDER_IDS = ['volcengine-ark', 'byteplus-modelark'] as const

export function isSeedanceProviderId(id: string): id is (typeof SEEDANCE_PROVIDER_IDS)[number] {
  return SEEDANCE_PROVIDER_IDS.some((each) => each === id)
}

export function videoReferenceModes({
  imageReferenceMode = 'reference',
  referenceModes = [imageReferenceMode],
}: Pick<VideoCatalogModel, 'imageReferenceMode' | 'referenceModes'>): VideoReferenceMode[] {
  return referenceModes
}

/** Frames come first: requests from before nodes stored a mode meant first and last frames. */
export function defaultSeedanceReferenceMode({
  referenceModes = [],
}: Pick<VideoCatalogModel, 'referenceModes'>): VideoReferenceMode {
  return referenceModes.includes('frame') ? 'frame' : (referenceModes[0] ?? 'frame')
}
