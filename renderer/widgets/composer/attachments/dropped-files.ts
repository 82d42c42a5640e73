import { t } from '../../../i18n/translate.ts'
import '../texts.ts'
import type { PickedFile } from './attachment-drafts.ts'

export function hasDraggedFiles({ types, items }: DataTransfer): boolean {
  return types.includes('Files') || fileItems(items).length > 0
}

/** The text of copied spreadsheet cells, which the clipboard holds as a picture too. */
export function copiedCells(data: DataTransfer): string | undefined {
  const isTable = /<table[\s>]/i.test(data.getData('text/html'))
  return (isTable && data.getData('text/plain')) || undefined
}

export function droppedFiles({ files, items }: DataTransfer): File[] {
  if (files.length > 0) return [...files]
  return fileItems(items).flatMap((item) => item.getAsFile() ?? [])
}

/** The dropped files, and all files of dropped folders. Call it during the event: afterwards its data is gone. */
export async function readDroppedEntries(transfer: DataTransfer): Promise<PickedFile[]> {
  const dropped = fileItems(transfer.items).map((item) => ({
    entry: item.webkitGetAsEntry?.() ?? undefined,
    file: item.getAsFile(),
  }))
  if (!dropped.some(({ entry }) => entry)) return droppedFiles(transfer).map((file) => ({ file }))
  const files = await Promise.all(
    dropped.map(async ({ entry, file }) => (entry ? readEntryFiles(entry) : file ? [{ file }] : [])),
  )
  return files.flat()
}

export async function readEntryFiles(entry: FileSystemEntry, prefix = ''): Promise<PickedFile[]> {
  const path = prefix + entry.name
  if (isFileEntry(entry)) {
    const file = await new Promise<File>((resolve, reject) => {
      entry.file(resolve, (cause) => reject(readError(path, cause)))
    })
    return [{ file, relativePath: prefix + file.name }]
  }
  if (!isFolderEntry(entry)) return []
  const children = await readChildren(entry, path)
  return (await Promise.all(children.map((child) => readEntryFiles(child, `${path}/`)))).flat()
}

/** The browser gives a folder's entries in batches, the last of which is empty. */
async function readChildren(folder: FileSystemDirectoryEntry, path: string) {
  const reader = folder.createReader()
  const children: FileSystemEntry[] = []
  for (;;) {
    const batch = await new Promise<FileSystemEntry[]>((resolve, reject) => {
      reader.readEntries(resolve, (cause) => reject(readError(path, cause)))
    })
    if (batch.length === 0) return children
    children.push(...batch)
  }
}

function readError(name: string, cause: unknown) {
  return new Error(t('attachments.readFailed', { name }), { cause })
}

function fileItems(items: DataTransferItemList) {
  return [...items].filter(({ kind }) => kind === 'file')
}

function isFileEntry(entry: FileSystemEntry): entry is FileSystemFileEntry {
  return entry.isFile
}

function isFolderEntry(entry: FileSystemEntry): entry is FileSystemDirectoryEntry {
  return entry.isDirectory
}
