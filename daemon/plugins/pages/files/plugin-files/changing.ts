import { randomUUID } from 'node:crypto'
import { chmod, link, mkdir, rename, rm, unlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { writeFileAtomic } from '../../../../core/files/atomic-file.ts'
import { entryStatus } from '../../../../core/files/real-folder.ts'
import { parentOf, parents, isUnder } from '../../../../core/files/slash-path.ts'
import { resolveWorkspaceDirectory, resolveWorkspaceEntry } from '../../../../projects/workspace/resolve.ts'
import {
  assertChangeable,
  assertListed,
  coverage,
  isFinderFile,
  NOT_KEPT,
  refusal,
  type Covers,
} from './change-checks.ts'
import { fileNotFound, ifNotFound, PluginFileError } from './file-error.ts'
import { writablePath } from './paths.ts'

/** What `link` fails with where the file system has no hard links. */
const NO_LINKS = new Set(['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'EXDEV', 'ENOSYS', 'EMLINK'])

// Paths are relative to `root`. `snapshotRoot` is the workspace, for a root that is a folder inside it.

/** Refuses now what the write or delete would refuse, and changes nothing. */
export async function checkPluginChange(workspace: string, requested: string, kind: 'write' | 'delete') {
  const path = writablePath(requested)
  const check = kind === 'write' ? assertWritable : assertChangeable
  return { path, exists: (await check(workspace, path, coverage(workspace))) !== undefined }
}

/** Replaces the file whole, keeping its permissions. Returns the normalised path. */
export async function writePluginFile(
  root: string,
  requested: string,
  bytes: Uint8Array,
  snapshotRoot?: string,
) {
  const path = writablePath(requested)
  const existing = await assertWritable(root, path, coverage(root, snapshotRoot))
  const target = await placeFor(root, path)
  // The name has a fixed length, so that it fits beside a target with a long name.
  const temporary = join(dirname(target), `.brv-${randomUUID()}.tmp`)
  const mode = existing ? existing.stats.mode & 0o7777 : 0o666
  // The umask applies when a file is created, so kept bits are set again.
  await writeFileAtomic(target, bytes, {
    temporary,
    mode,
    beforeReplace: existing && (() => chmod(temporary, mode)),
  })
  return path
}

export async function createPluginFolder(root: string, requested: string, snapshotRoot?: string) {
  const path = writablePath(requested)
  if (!(await coverage(root, snapshotRoot)(path, true))) throw refusal(NOT_KEPT)
  await assertListed(root, path)
  await ensureFolder(root, path)
  return path
}

/** Never replaces what is at the target. Returns the normalised target. */
export async function movePluginFile(root: string, from: string, to: string, snapshotRoot?: string) {
  const [source, target] = [writablePath(from), writablePath(to)]
  if (isUnder(target, source)) throw new PluginFileError("A folder can't move into itself")
  const covers = coverage(root, snapshotRoot)
  const { absolutePath, stats, inside } = await existingEntry(root, source, covers)

  if (!(await covers(target, stats.isDirectory()))) throw refusal(`${target}: ${NOT_KEPT}`)
  await assertListed(root, target)
  for (const { path, isFolder } of inside) {
    if (isFinderFile(path) || (await covers(`${target}/${path}`, isFolder))) continue
    throw refusal(`${target}/${path}: ${NOT_KEPT}`)
  }

  const destination = await placeFor(root, target)
  const taken = new PluginFileError(`${target} already exists`, 409)
  if (await entryStatus(destination)) throw taken
  await (stats.isFile() ? moveFile : rename)(absolutePath, destination).catch(
    (error: NodeJS.ErrnoException) => {
      throw error.code === 'EEXIST' ? taken : error
    },
  )
  return target
}

export async function deletePluginFile(
  root: string,
  requested: string,
  snapshotRoot?: string,
): Promise<void> {
  const { absolutePath } = await existingEntry(root, writablePath(requested), coverage(root, snapshotRoot))
  await rm(absolutePath, { recursive: true })
}

async function assertWritable(root: string, path: string, covers: Covers) {
  const entry = await assertChangeable(root, path, covers)
  if (entry?.stats.isDirectory()) throw new PluginFileError('Path is not a file')
  return entry
}

async function existingEntry(root: string, path: string, covers: Covers) {
  await resolveWorkspaceEntry(root, path)
  const entry = await assertChangeable(root, path, covers)
  if (!entry) throw fileNotFound()
  return entry
}

/** Where a new entry goes, with its folders made. */
async function placeFor(root: string, path: string) {
  return join(await ensureFolder(root, parentOf(path)), basename(path))
}

/** Makes one folder at a time, so that a link in the way is refused and never followed. Returns its real path. */
async function ensureFolder(root: string, path: string) {
  let absolute = await resolveWorkspaceDirectory(root)
  for (const folder of path ? [...parents(path), path] : []) {
    absolute = join(absolute, basename(folder))
    if (!(await resolveWorkspaceDirectory(root, folder).catch(ifNotFound))) await mkdir(absolute)
  }
  return absolute
}

/** A hard link fails when the name was taken meanwhile, where a rename would replace that file. */
async function moveFile(source: string, destination: string) {
  try {
    await link(source, destination)
  } catch (error) {
    if (!NO_LINKS.has((error as NodeJS.ErrnoException).code ?? '')) throw error
    return await rename(source, destination)
  }
  await unlink(source).catch(async (error: unknown) => {
    await unlink(destination).catch(() => {})
    throw error
  })
}
