/*
 * Turns files copied in a file manager into attachments in two steps. `clipboardFilePaths` asks
 * the clipboard for the first format it has and decodes the bytes into absolute paths, with one
 * parser for each kind of format. `loadClipboardFiles` then walks those paths, applying the limits
 * to names and sizes alone, and reads the contents only when the whole selection has passed.
 */
import { execFile } from 'node:child_process'
import { lstat, readdir, readFile } from 'node:fs/promises'
import { basename, isAbsolute, join, posix, win32 } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import {
  MAX_ATTACHMENT_BATCH_BYTES,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENT_FILES,
} from '#shared/core/file-transfer.ts'
import { countText, sizeText } from '#shared/core/limit-text.ts'
import type { ClipboardFile } from '#shared/desktop/bridge.ts'
import type { Clipboard } from '../platform/index.ts'

const MAX_VISITED_ENTRIES = 10_000
const MAX_FOLDER_DEPTH = 32
const MAX_PROPERTY_LIST_BYTES = 2 * 1024 * 1024
const NATIVE_FORMATS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['NSFilenamesPboardType'],
  win32: ['CF_HDROP'],
}
const URL_FORMATS = ['public.file-url', 'text/uri-list', 'x-special/gnome-copied-files']
const DROPFILES_HEADER = 20

/** The absolute paths of what was copied in a file manager. */
export async function clipboardFilePaths(
  clipboard: Pick<Clipboard, 'readFirst'>,
  os: NodeJS.Platform,
): Promise<string[]> {
  // The system's own format stands ahead of the URL formats. A system without an entry, such as
  // Linux, is asked for the URL formats alone.
  const copied = await clipboard.readFirst([...(NATIVE_FORMATS[os] ?? []), ...URL_FORMATS])
  if (!copied) return []
  if (copied.format === 'NSFilenamesPboardType') return await parsePropertyList(copied.bytes)
  if (copied.format === 'CF_HDROP') return parseWindowsFileDrop(copied.bytes)
  return parseFileUrls(copied.bytes.toString())
}

async function parsePropertyList(bytes: Buffer) {
  try {
    // The last `-` makes the tool read standard input and `-o -` makes it write to standard
    // output, so no temporary file is needed. Output beyond `maxBuffer` fails the call.
    const conversion = promisify(execFile)('/usr/bin/plutil', ['-convert', 'json', '-o', '-', '--', '-'], {
      maxBuffer: MAX_PROPERTY_LIST_BYTES,
    })
    conversion.child.stdin?.on('error', () => {}).end(bytes) // a tool that ends early fails the call itself
    const list: unknown = JSON.parse((await conversion).stdout)
    return Array.isArray(list)
      ? list.filter((path): path is string => typeof path === 'string' && posix.isAbsolute(path))
      : []
  } catch (cause) {
    throw new Error('Could not read files from the clipboard.', { cause })
  }
}

/** A `DROPFILES` structure: the offset of the names at byte 0, whether they are UTF-16 at byte 16. */
export function parseWindowsFileDrop(drop: Buffer): string[] {
  if (drop.length < DROPFILES_HEADER) return []
  const offset = drop.readUInt32LE(0)
  // An offset inside the header or past the end can't point at names, so such a drop counts as
  // empty.
  if (offset < DROPFILES_HEADER || offset >= drop.length) return []
  const names = drop.toString(drop.readUInt32LE(16) === 0 ? 'latin1' : 'utf16le', offset)
  // The names end in zero characters, the list in one more. `C:\a.txt`, zero, `D:\b`, zero, zero
  // splits into two paths and two empty strings, which the filter drops because they aren't
  // absolute.
  return names.split('\0').filter((name) => win32.isAbsolute(name))
}

export function parseFileUrls(text: string): string[] {
  return text.split('\n').flatMap((line) => {
    try {
      // Parsing drops white space and zero characters at both ends; `trim` also drops a byte-order mark.
      return [fileURLToPath(new URL(line.trim()))]
    } catch {
      return [] // "copy", another scheme, or a file on another computer
    }
  })
}

/** The files in and below these paths. Every limit is checked before any content is read; links are never followed. */
export async function loadClipboardFiles(paths: string[]): Promise<ClipboardFile[]> {
  const files: ClipboardFile[] = []
  for (const [path, { relativePath, size, lastModified }] of await walk(paths)) {
    const bytes = await readFile(path)
    // The limits were checked against the size found by `walk`, so they say nothing about a file
    // that has another length now. One such file fails the whole paste.
    if (bytes.length !== size) throw new Error('A copied file changed while reading. Copy it again.')
    files.push({ name: basename(path), relativePath, lastModified, bytes })
  }
  return files
}

async function walk(paths: string[]) {
  const found = new Map<string, { relativePath: string; size: number; lastModified: number }>()
  let visited = 0
  let totalBytes = 0
  const visit = async (path: string, relativePath: string, depth: number) => {
    // Folders, links and repeated paths count as visits too, which bounds the walk even where it
    // finds no files. A copied path itself has depth 0.
    if (++visited > MAX_VISITED_ENTRIES || depth > MAX_FOLDER_DEPTH)
      throw new Error('The copied folder is too large.')
    const entry = await lstat(path)
    if (entry.isDirectory()) {
      for (const name of (await readdir(path)).toSorted())
        await visit(join(path, name), `${relativePath}/${name}`, depth + 1)
    }
    // A file copied both by itself and within its folder is kept once, under the relative path
    // found first: `/tmp/art/a.png` followed by `/tmp/art` gives `a.png`, while the folder alone
    // gives `art/a.png`.
    if (!entry.isFile() || found.has(path)) return
    if (entry.size > MAX_ATTACHMENT_BYTES)
      throw new Error(`An attachment cannot exceed ${sizeText(MAX_ATTACHMENT_BYTES)}`)
    // Tested before the file is added, so exactly the maximum passes and the next one throws.
    if (found.size >= MAX_ATTACHMENT_FILES)
      throw new Error(`Attach at most ${countText(MAX_ATTACHMENT_FILES)} files at a time`)
    totalBytes += entry.size
    if (totalBytes > MAX_ATTACHMENT_BATCH_BYTES)
      throw new Error(`Attached files cannot exceed ${sizeText(MAX_ATTACHMENT_BATCH_BYTES)} in total`)
    found.set(path, { relativePath, size: entry.size, lastModified: entry.mtimeMs })
  }
  for (const path of new Set(paths)) if (isAbsolute(path)) await visit(path, basename(path), 0)
  return found
}
