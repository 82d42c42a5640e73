/*
 * Decides how files brought onto a canvas are treated. Names alone settle the import kind and
 * whether a path is ignored, while a drop is split by relative path into loose files and top-level
 * folders. The two reference checks hand the file back or throw translated text, so callers can
 * show the message as it is. Nothing here keeps state between calls.
 */
import { MAX_CANVAS_TITLE_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { fileExtension, mediaFileInfo } from '#shared/media/media-files.ts'
import { t } from '../../i18n/translate.ts'
import type { PickedFile } from '../../widgets/composer/attachments/attachment-drafts.ts'
import { REFERENCE_IMAGE_TYPES } from '../rules/connections.ts'
import './texts.ts'

export type ImportKind =
  | { kind: 'document' }
  | { kind: 'table'; delimiter?: '\t' }
  | { kind: 'media'; contentType: string }
  | { kind: 'file' }

export interface DroppedFolder {
  name: string
  /** `directory` is empty for a file directly in the folder. */
  files: { file: File; directory: string }[]
  bytes: number
}

const SYSTEM_FILE = /^(?:\.ds_store$|thumbs\.db$|desktop\.ini$|\._)/i
const MAX_REFERENCE_BYTES = 10 * 1024 * 1024
const MAX_VIDEO_REFERENCE_BYTES = 30 * 1024 * 1024

export function classifyImportFile(name: string): ImportKind {
  const extension = fileExtension(name).toLowerCase()
  if (['.md', '.markdown', '.txt'].includes(extension)) return { kind: 'document' }
  if (extension === '.csv') return { kind: 'table' }
  if (extension === '.tsv') return { kind: 'table', delimiter: '\t' }
  const media = mediaFileInfo(name)
  return media ? { kind: 'media', contentType: media.contentType } : { kind: 'file' }
}

/** What file managers leave behind, and whatever is hidden inside a dropped folder. */
export function isIgnoredImportPath(path: string): boolean {
  // Splits on both slashes. The first part is exempt from the dot rule: `.env` dropped alone is
  // kept, `game/.git/config` is ignored.
  const parts = path.split(/[\\/]/)
  return (
    SYSTEM_FILE.test(parts.at(-1)!) ||
    parts.includes('__MACOSX') ||
    parts.slice(1).some((part) => part.startsWith('.'))
  )
}

export function groupDroppedFolders(entries: readonly PickedFile[]): {
  loose: File[]
  folders: DroppedFolder[]
} {
  const loose: File[] = []
  const folders = new Map<string, DroppedFolder>()
  for (const { file, relativePath = '' } of entries) {
    // `art/icons/a.png` gives the folder `art` and the directory `icons`; a bare `a.png` has no
    // rest and stays loose. Dropped folders that share a name are merged.
    const [name, ...rest] = relativePath.split('/').filter(Boolean)
    if (!name || rest.length === 0) {
      loose.push(file)
      continue
    }
    const folder = folders.get(name) ?? { name, files: [], bytes: 0 }
    folder.files.push({ file, directory: rest.slice(0, -1).join('/') })
    folder.bytes += file.size
    folders.set(name, folder)
  }
  return { loose, folders: [...folders.values()] }
}

export function importTitle({ name }: Pick<File, 'name'>): string {
  // Removes only the last extension, so `a.tar.gz` becomes `a.tar` and `.env` becomes an empty
  // title. Cutting by code point keeps surrogate pairs whole.
  return Array.from(name.replace(/\.[^.]+$/, ''))
    .slice(0, MAX_CANVAS_TITLE_LENGTH)
    .join('')
}

/** For the slots of an image or 3D node. Throws a sentence for the person. */
export function checkReferenceImageUpload(file: File): File {
  // Goes by the type the `File` reports, whereas the video check derives it from the name.
  if (!REFERENCE_IMAGE_TYPES.includes(file.type)) throw new Error(t('assetCanvas.referenceTypes'))
  if (file.size > MAX_REFERENCE_BYTES)
    throw new Error(t('assetCanvas.referenceSize', { size: sizeText(MAX_REFERENCE_BYTES) }))
  return file
}

/** For the slots of a video node. Throws a sentence for the person. */
export function checkReferenceImageFile(file: File): { file: File; mediaType: string } {
  const mediaType = mediaFileInfo(file.name)?.contentType ?? ''
  if (!REFERENCE_IMAGE_TYPES.includes(mediaType)) throw new Error(t('videoPrompt.imageTypes'))
  if (file.size > MAX_VIDEO_REFERENCE_BYTES)
    throw new Error(t('assetCanvas.referenceSize', { size: sizeText(MAX_VIDEO_REFERENCE_BYTES) }))
  return { file, mediaType }
}
