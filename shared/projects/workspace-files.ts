import type { MediaKind } from '#shared/media/media-files.ts'
import type { ProjectAsset } from './project-assets.ts'

/** A file or folder of a workspace as the file browser lists it; paths are from the workspace's root, with "/". */
export interface WorkspaceFile {
  path: string
  /** In bytes; 0 for a folder. */
  size: number
  directory?: true
  mediaType?: MediaKind
  /** The last change of a media file, as ISO text; only in the listing of the whole workspace. */
  modifiedAt?: string
  prompt?: string
  previewPath?: string
  origin?: ProjectAsset['origin']
  /** Added from an asset source, which "CREDITS.md" credits. */
  fromSource?: true
  purpose?: ProjectAsset['purpose']
}

export interface WorkspaceFileContent {
  path: string
  /** The whole file's size. */
  size: number
  binary: boolean
  /** Absent for a binary file. */
  content?: string
  /** There is more text than this. */
  truncated?: true
}
