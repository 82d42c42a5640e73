import { createHash } from 'node:crypto'
import { closeSync, fstatSync, opendirSync, openSync, readSync } from 'node:fs'
import { PLUGIN_ARCHIVE_MAX_BYTES, PLUGIN_ARCHIVE_MAX_ENTRIES } from '#shared/plugins/plugin-package.ts'
import { READ_NO_LINK } from '../../core/files/read-no-link.ts'

/** How deep the folders of an installed package nest. */
export const MAX_PACKAGE_DEPTH = 20
const NOT_A_FILE = 'packages can only contain files and folders'

/** By file name: "./" and the path from the root, with "/" on every platform. */
export type PackageFiles = ReadonlyMap<string, Buffer>

export class PluginPackageError extends Error {
  /** A file name, or empty for the package as a whole. */
  readonly path: string

  constructor(path: string, message: string) {
    super(message)
    this.path = path
  }
}

/** Opens each file once, so that the checks and the digest see the same bytes. Stops at the first failure. */
export function readPackage(root: string, maxDepth = MAX_PACKAGE_DEPTH): PackageFiles {
  const files = new Map<string, Buffer>()
  let entries = 0
  let bytesLeft = PLUGIN_ARCHIVE_MAX_BYTES
  readFolder('.', 0)
  return files

  function readFolder(folder: string, depth: number) {
    if (depth > maxDepth) throw new PluginPackageError('', 'folders nest too deeply')
    // Streamed, so that a huge folder fails at the limit without being listed whole.
    using listing = opendirSync(root + folder.slice(1))
    for (let entry = listing.readSync(); entry; entry = listing.readSync()) {
      const name = `${folder}/${entry.name}`
      if (++entries > PLUGIN_ARCHIVE_MAX_ENTRIES) throw new PluginPackageError('', 'too many files')
      if (entry.isSymbolicLink()) throw new PluginPackageError(name, "packages can't contain links")
      if (entry.isDirectory()) readFolder(name, depth + 1)
      else if (entry.isFile()) files.set(name, readFile(name))
      else throw new PluginPackageError(name, NOT_A_FILE)
    }
  }

  function readFile(name: string) {
    const file = openFile(root, name)
    try {
      const status = fstatSync(file)
      if (!status.isFile()) throw new PluginPackageError(name, NOT_A_FILE)
      bytesLeft -= status.size
      if (bytesLeft < 0) throw new PluginPackageError('', 'package is too large')
      return readUpTo(file, status.size)
    } finally {
      closeSync(file)
    }
  }
}

/** Equal exactly for packages with the same file names and bytes. */
export function packageDigest(files: PackageFiles): string {
  const hash = createHash('sha256')
  for (const name of [...files.keys()].sort()) {
    const bytes = files.get(name)!
    hash.update(`${name}\0${bytes.length}\0`).update(bytes)
  }
  return hash.digest('hex')
}

/** A folder has no entry of its own: it is in the package when it holds a file. */
export function folderIssue(files: PackageFiles, folder: string): string | undefined {
  const prefix = folder.endsWith('/') ? folder : `${folder}/`
  return files.keys().some((name) => name.startsWith(prefix))
    ? undefined
    : `${folder} is not a folder in the package`
}

function openFile(root: string, name: string) {
  try {
    return openSync(root + name.slice(1), READ_NO_LINK)
  } catch {
    throw new PluginPackageError(name, 'could not be read as a file')
  }
}

/** Never more than the size that was counted against the limit, even if the file grows meanwhile. */
function readUpTo(file: number, size: number) {
  const bytes = Buffer.allocUnsafe(size)
  let length = 0
  while (length < size) {
    const count = readSync(file, bytes, length, size - length, null)
    if (count === 0) return bytes.subarray(0, length)
    length += count
  }
  return bytes
}
