import {
  MAX_ATTACHMENT_BATCH_BYTES,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENT_FILES,
} from '#shared/core/file-transfer.ts'
import { t } from '../../../i18n/translate.ts'
import { searchText } from '../../../ui/behavior/search-text.ts'
import '../texts.ts'

/** A file attached to the next message. */
export interface AttachmentDraft {
  id: string
  file: File
  /** Begins with the folder's name for files of a folder. */
  relativePath: string
}

export interface PickedFile {
  file: File
  relativePath?: string
}

export function toAttachmentDrafts(items: Iterable<File | PickedFile>): AttachmentDraft[] {
  return [...items].flatMap((item) => {
    const { file, relativePath } = item instanceof File ? { file: item, relativePath: undefined } : item
    if (!file.name) return []
    const path = relativePath || file.webkitRelativePath || file.name
    return [{ id: crypto.randomUUID(), file, relativePath: path }]
  })
}

export function attachmentFromImageData({
  data,
  mediaType,
  name = `image.${mediaType.split('/')[1] || 'png'}`,
}: {
  /** Base64. */
  data: string
  mediaType: string
  name?: string
}): AttachmentDraft {
  const file = new File([Uint8Array.fromBase64(data)], name, { type: mediaType })
  return { id: crypto.randomUUID(), file, relativePath: name }
}

/** Refuses all the added files when together they break a limit. */
export function addAttachments(
  current: readonly AttachmentDraft[],
  added: readonly AttachmentDraft[],
): AttachmentDraft[] {
  if (added.some(({ file }) => file.size > MAX_ATTACHMENT_BYTES)) throw new Error(t('attachments.tooLarge'))

  const all = withUniquePaths([...current, ...added])
  if (all.length > MAX_ATTACHMENT_FILES) throw new Error(t('attachments.tooMany'))
  const bytes = all.reduce((sum, { file }) => sum + file.size, 0)
  if (bytes > MAX_ATTACHMENT_BATCH_BYTES) throw new Error(t('attachments.batchTooLarge'))
  return all
}

/** The service refuses a message with two files of one path, as two pasted pictures are. The later one is renamed. */
export function withUniquePaths(drafts: readonly AttachmentDraft[]): AttachmentDraft[] {
  const taken = new Set<string>()
  return drafts.map((draft) => {
    const relativePath = uniqueAttachmentPath(draft.relativePath, taken)
    taken.add(searchText(relativePath))
    return relativePath === draft.relativePath ? draft : { ...draft, relativePath }
  })
}

/** "photo.png", then "photo (2).png". `taken` holds paths as `searchText` gives them. */
export function uniqueAttachmentPath(path: string, taken: ReadonlySet<string>): string {
  if (!taken.has(searchText(path))) return path
  const nameStart = path.lastIndexOf('/') + 1
  const dot = path.lastIndexOf('.')
  const end = dot > nameStart ? dot : path.length
  for (let number = 2; ; number++) {
    const candidate = `${path.slice(0, end)} (${number})${path.slice(end)}`
    if (!taken.has(searchText(candidate))) return candidate
  }
}

const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']

export function isImageAttachment({ file }: Pick<AttachmentDraft, 'file'>): boolean {
  return IMAGE_TYPES.includes(file.type) || /\.(?:png|jpe?g|webp|gif)$/i.test(file.name)
}

export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const kilobytes = Math.ceil(bytes / 1024)
  return kilobytes < 1024 ? `${kilobytes} KB` : `${(bytes / 1_048_576).toFixed(1)} MB`
}
