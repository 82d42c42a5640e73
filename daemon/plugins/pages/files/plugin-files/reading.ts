import { open, readdir, stat, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import type { PluginFileEntry, PluginFileListing } from '#shared/plugins/pages/files-api.ts'
import { ifMissing } from '../../../../core/files/if-missing.ts'
import { READ_NO_LINK } from '../../../../core/files/read-no-link.ts'
import { entryStatus } from '../../../../core/files/real-folder.ts'
import { joinPath } from '../../../../core/files/slash-path.ts'
import { resolveWorkspaceDirectory, resolveWorkspaceEntry } from '../../../../projects/workspace/resolve.ts'
import { PluginFileError } from './file-error.ts'
import { readablePath } from './paths.ts'

/** Also the most that a moved or deleted folder may hold. */
export const LIST_MAX_ENTRIES = 10_000
/** A recursive listing shows these folders but doesn't enter them. */
const GENERATED_DIRECTORIES = new Set(['build', 'dist', 'node_modules', 'out'])
/** Above the size of Node's buffer pool, so that a chunk can be freed once it is sent. */
const CHUNK_BYTES = 256 * 1024

export interface ListOptions {
  /** The root when absent or empty. */
  folder?: string
  recursive?: boolean
}

export interface OpenedFile {
  size: number
  contentType: string
  /** Call it once: the file closes with the stream. */
  stream(): Readable
}

/** Depth first and by name, without hidden entries, links and special files. */
export async function listPluginFiles(
  root: string,
  { folder = '', recursive = false }: ListOptions = {},
): Promise<PluginFileListing> {
  const start = folder && readablePath(folder)
  const entries: PluginFileEntry[] = []
  for await (const entry of walk(await resolveWorkspaceDirectory(root, start), start, recursive)) {
    if (entries.length === LIST_MAX_ENTRIES) return { entries, truncated: true }
    entries.push(entry)
  }
  return { entries, truncated: false }
}

async function* walk(absolute: string, folder: string, recursive: boolean): AsyncGenerator<PluginFileEntry> {
  const names = (await readdir(absolute).catch(ifMissing([]))).filter((name) => !name.startsWith('.'))
  for (const name of names.sort((a, b) => a.localeCompare(b))) {
    const status = await entryStatus(join(absolute, name))
    const path = joinPath(folder, name)
    if (status?.isFile()) yield fileEntry(path, status.size, status.mtime.toISOString())
    if (!status?.isDirectory()) continue
    yield { path, kind: 'folder', modified: status.mtime.toISOString() }
    if (recursive && !GENERATED_DIRECTORIES.has(name)) yield* walk(join(absolute, name), path, recursive)
  }
}

export function fileEntry(path: string, size: number, modified: string): PluginFileEntry {
  const mediaType = mediaFileInfo(path)?.contentType
  return { path, kind: 'file', size, modified, ...(mediaType && { mediaType }) }
}

export async function openPluginFile(root: string, requested: string): Promise<OpenedFile> {
  const path = readablePath(requested)
  const locate = async () => (await resolveWorkspaceEntry(root, path)).absolutePath
  const absolute = await locate()
  // Before opening: opening a pipe blocks until something writes to it.
  if (!(await stat(absolute)).isFile()) throw new PluginFileError('Path is not a file')

  const file = await open(absolute, READ_NO_LINK)
  try {
    const opened = await file.stat()
    if (!opened.isFile()) throw new PluginFileError('Path is not a file')
    // A file with a second name (a hard link) may be a hidden one, or lie outside the project.
    if (opened.nlink > 1) throw new PluginFileError("Pages can't read a file that has other names", 403)
    // A folder on the way may have been swapped for a link between the check and the open.
    const named = await stat(await locate())
    if (named.dev !== opened.dev || named.ino !== opened.ino)
      throw new PluginFileError('The file changed while it was opened', 409)
    return openedFile(file, path, opened.size)
  } catch (error) {
    await file.close()
    throw error
  }
}

/** The stream ends at `size`, which a reply announces, even when the file grows meanwhile. */
export function openedFile(file: FileHandle, path: string, size: number): OpenedFile {
  return {
    size,
    contentType: mediaFileInfo(path)?.contentType ?? 'application/octet-stream',
    stream: () => file.createReadStream({ end: Math.max(0, size - 1), highWaterMark: CHUNK_BYTES }),
  }
}
