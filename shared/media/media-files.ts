export type MediaKind = 'image' | 'audio' | 'video' | 'model'

export interface MediaFileInfo {
  mediaType: MediaKind
  contentType: string
}

/** The media files that a project takes, by the extension of their names. */
export const MEDIA_FILE_TYPES: ReadonlyMap<string, MediaFileInfo> = new Map([
  ['.avif', { mediaType: 'image', contentType: 'image/avif' }],
  ['.gif', { mediaType: 'image', contentType: 'image/gif' }],
  ['.jpeg', { mediaType: 'image', contentType: 'image/jpeg' }],
  ['.jpg', { mediaType: 'image', contentType: 'image/jpeg' }],
  ['.png', { mediaType: 'image', contentType: 'image/png' }],
  ['.svg', { mediaType: 'image', contentType: 'image/svg+xml' }],
  ['.webp', { mediaType: 'image', contentType: 'image/webp' }],
  ['.m4a', { mediaType: 'audio', contentType: 'audio/mp4' }],
  ['.mp3', { mediaType: 'audio', contentType: 'audio/mpeg' }],
  ['.ogg', { mediaType: 'audio', contentType: 'audio/ogg' }],
  ['.wav', { mediaType: 'audio', contentType: 'audio/wav' }],
  ['.mp4', { mediaType: 'video', contentType: 'video/mp4' }],
  ['.mov', { mediaType: 'video', contentType: 'video/quicktime' }],
  ['.webm', { mediaType: 'video', contentType: 'video/webm' }],
  ['.glb', { mediaType: 'model', contentType: 'model/gltf-binary' }],
])

export const MEDIA_CONTENT_TYPES = [
  ...new Set([...MEDIA_FILE_TYPES.values()].map(({ contentType }) => contentType)),
]

/** The largest media file that a project takes from an upload or an asset source. */
export const LIBRARY_UPLOAD_MAX_BYTES = 200 * 1024 * 1024

export function mediaFileInfo(fileName: string): MediaFileInfo | undefined {
  return MEDIA_FILE_TYPES.get(fileExtension(fileName).toLowerCase())
}

/** The extension with its dot; a name that only begins with a dot has none. */
export function fileExtension(fileName: string): string {
  const name = fileName.split(/[\\/]/).at(-1)!
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot) : ''
}
