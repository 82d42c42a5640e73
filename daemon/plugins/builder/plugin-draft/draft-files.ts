import { createHash } from 'node:crypto'
import { lstatSync, opendirSync } from 'node:fs'
import { errorMessage } from '#shared/core/error-message.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import type { PluginDraftFile } from '#shared/plugins/builder/draft.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES, PLUGIN_ARCHIVE_MAX_ENTRIES } from '#shared/plugins/plugin-package.ts'
import type { PackageFiles } from '../../packages/read-package.ts'

// Blocks while it reads, so only the thread imports it.

export const MAX_PLUGIN_DEPTH = 64

/** The same order on every start, whatever the system's language is. */
const { compare } = new Intl.Collator('en')

export interface DraftFiles {
  files: PluginDraftFile[]
  /** Changes with every file's name and content. */
  revision: string
  /** SHA-256 of each file, by its path. */
  hashes: Record<string, string>
}

/**
 * Refuses a folder that can't be a package before any file is read. Returns how deep its folders nest; the messages are
 * for the agent, which has to mend the folder.
 */
export function validatePluginBundle(root: string): number {
  let entries = 0
  let bytes = 0
  let deepest = 0
  if (!statusOf(root).isDirectory()) throw new Error('Plugin source must be a directory')
  check(root, 0)
  return deepest

  function check(folder: string, depth: number) {
    if (depth > MAX_PLUGIN_DEPTH) throw new Error('Plugin directory is nested too deeply')
    deepest = Math.max(deepest, depth)
    // Streamed, so that a huge folder fails at the limit without being listed whole.
    using listing = opened(folder)
    for (let entry = listing.readSync(); entry; entry = listing.readSync()) {
      if (++entries > PLUGIN_ARCHIVE_MAX_ENTRIES)
        throw new Error('Plugin contains too many files and directories')
      const path = `${folder}/${entry.name}`
      if (entry.isSymbolicLink()) throw new Error('Plugin directories must not contain symbolic links')
      if (entry.isDirectory()) check(path, depth + 1)
      else if (!entry.isFile()) throw new Error('Plugin directories may contain only files and directories')
      else if ((bytes += lstatSync(path).size) > PLUGIN_ARCHIVE_MAX_BYTES)
        throw new Error(`Plugin is larger than ${sizeText(PLUGIN_ARCHIVE_MAX_BYTES)}`)
    }
  }
}

function statusOf(root: string) {
  try {
    return lstatSync(root)
  } catch (cause) {
    throw new Error(`Could not open plugin directory: ${errorMessage(cause)}`, { cause })
  }
}

function opened(folder: string) {
  try {
    return opendirSync(folder)
  } catch (cause) {
    throw new Error(`Could not read plugin directory: ${errorMessage(cause)}`, { cause })
  }
}

/** Lists a package's files, folder by folder, with their fingerprint. */
export function fingerprint(bundle: PackageFiles): DraftFiles {
  const files: PluginDraftFile[] = []
  const hashes: Record<string, string> = {}
  const all = createHash('sha256')
  for (const { path, bytes } of inFolderOrder(bundle)) {
    files.push({ path, size: bytes.length })
    all.update(`${path}\0${bytes.length}\0`).update(bytes)
    hashes[path] = createHash('sha256').update(bytes).digest('hex')
  }
  return { files, revision: all.digest('hex'), hashes }
}

function inFolderOrder(bundle: PackageFiles) {
  const files = Array.from(bundle, ([name, bytes]) => ({ path: name.slice(2), bytes }))
  return files
    .map((file) => ({ ...file, names: file.path.split('/') }))
    .sort(({ names: a }, { names: b }) => {
      const at = a.findIndex((name, index) => name !== b[index])
      const [left = '', right = ''] = [a[at], b[at]]
      // Two spellings of one accented name compare as equal.
      return compare(left, right) || (left < right ? -1 : 1)
    })
}
