import type { MediaKind } from '#shared/media/media-files.ts'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

export type AssetOrigin = 'generated' | 'uploaded' | 'workspace' | 'builtin'
export type AssetPurpose = 'asset' | 'reference'

/** A media file of a project, as lists show it. */
export interface Asset {
  projectId: string
  assetId?: string
  /** From the workspace's root. */
  path: string
  mediaType: MediaKind
  /** In bytes. */
  size: number
  revision?: unknown
  createdAt?: string
  modifiedAt?: string
  /** Absent for a file of the workspace. */
  origin?: AssetOrigin
  fromSource?: true
  purpose?: AssetPurpose
  prompt?: string
  projectName?: string
}

/** When an asset was created, in milliseconds; `undefined` when unknown. */
export function assetTime({ createdAt, modifiedAt }: Asset): number | undefined {
  return [createdAt, modifiedAt].map((time) => Date.parse(time ?? '')).find((time) => !Number.isNaN(time))
}

export function mediaTypeLabel(mediaType: MediaKind): string {
  return t(`assets.mediaType.${mediaType}`)
}

export function assetOriginLabel({ origin, fromSource }: Pick<Asset, 'origin' | 'fromSource'>): string {
  return t(`assets.origin.${fromSource ? 'source' : (origin ?? 'unknown')}`)
}

export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1_048_576) return `${(bytes / 1024).toFixed(1)} KB`
  return `${(bytes / 1_048_576).toFixed(1)} MB`
}
