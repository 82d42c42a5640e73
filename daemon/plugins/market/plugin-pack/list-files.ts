import { lstatSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import packlist from 'npm-packlist'
import { readFileBounded } from '../../../core/files/bounded-read.ts'
import { isInside } from '../../../core/files/contained-path.ts'
import { packageTree, PluginPackError, readPackageJson } from './package-tree.ts'

const LOCK_FILES = new Set(['package-lock.json', 'yarn.lock', 'pnpm-lock.yaml', 'bun.lockb'])
const IGNORE_FILE_MAX_BYTES = 1024 * 1024
/** The walk counts folders and links as well as files, so it takes this many times the limit on files. */
const WALK_ALLOWANCE = 2

export interface PublishedFile {
  /** From the root, with "/". */
  name: string
  realPath: string
  size: number
  isExecutable: boolean
}

interface Walk {
  entriesLeft: number
  hasPackageJson: boolean
}

/** By the nodes of a package tree, which is all that a walker knows of its caller. */
const walks = new WeakMap<object, Walk>()

/** Sorted by name. Gives up soon after `maxFiles`, so a huge folder is never walked whole. */
export async function listFiles(folder: string, maxFiles = Infinity): Promise<PublishedFile[]> {
  const root = realpathSync.native(folder)
  const json = await readPackageJson(root)
  const nodes = await packageTree(root, json ?? {})
  const walk = { entriesLeft: maxFiles * WALK_ALLOWANCE, hasPackageJson: json !== undefined }
  for (const node of nodes) walks.set(node, walk)

  const names = (await packlist(nodes[0]!))
    .map((name) => name.replace(/^\.\//, '')) // the lister writes "@a" as "./@a"
    .filter((name) => walk.hasPackageJson || !LOCK_FILES.has(name))
  if (walk.entriesLeft < 0 || names.length > maxFiles) throw new PluginPackError('too many files')
  return names.sort().flatMap((name) => regularFile(root, name) ?? [])
}

function regularFile(root: string, name: string): PublishedFile | undefined {
  const path = join(root, name)
  const status = lstatSync(path)
  if (!status.isFile() || !isInside(path, root)) return undefined
  const realPath = realpathSync.native(path)
  if (!isInside(realPath, root)) return undefined
  return { name, realPath, size: status.size, isExecutable: (status.mode & 0o111) !== 0 }
}

// The lister has no limits, and makes its own walkers for sub-folders and dependencies, so a subclass wouldn't reach
// them. Only our worker thread loads this module, so nobody else sees the changed prototype.
const walker = packlist.Walker.prototype
// oxlint-disable-next-line typescript/unbound-method -- called with their walker below
const { filterEntry, addIgnoreFile } = walker

walker.filterEntry = function (entry, asFolder, basename) {
  const walk = walks.get(this.tree)!
  if (walk.entriesLeft < 0) return false
  if (!walk.hasPackageJson && !this.parent && asFolder && entry === 'node_modules') return false
  const isIncluded = filterEntry.call(this, entry, asFolder, basename)
  if (isIncluded && !asFolder && basename === undefined) walk.entriesLeft--
  return isIncluded
}

/** A pipe or a device in an ignore file's place would hang the lister's own read. */
walker.addIgnoreFile = function (file, done) {
  if (file === 'package.json') return addIgnoreFile.call(this, file, done)
  readFileBounded(join(this.path, file), IGNORE_FILE_MAX_BYTES)
    .then((rules) => this.onReadIgnoreFile(file, rules.toString(), done))
    .catch((error: unknown) => this.emit('error', error))
}
