import { randomUUID } from 'node:crypto'
import { cp, lstat, mkdir, readdir, realpath } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { isPluginId } from '#shared/plugins/plugin-id.ts'
import {
  PLUGIN_ARCHIVE_MAX_BYTES,
  PLUGIN_MANIFEST_PATH,
  type PluginIndexEntry,
  type PluginPackageResult,
} from '#shared/plugins/plugin-package.ts'
import { isPluginVersion } from '#shared/plugins/plugin-version.ts'
import { replaceFile } from '../../../core/files/atomic-file.ts'
import { readFileBounded } from '../../../core/files/bounded-read.ts'
import { isInside } from '../../../core/files/contained-path.ts'
import { moveEntry } from '../../../core/files/held-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { entryStatus } from '../../../core/files/real-folder.ts'
import { removeFolder } from '../../../core/files/remove-folder.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import type { PluginIndex } from '../../packages/plugin-index.ts'

const STAGING = '.staging-'
const REPLACED = '.replaced-'

interface PackageStore {
  index: PluginIndex
  packagesDirectory: string
}

/** A path for a package on its way into the store. What a crash leaves there goes at the next start. */
export function stagingFolder(packagesDirectory: string): string {
  return join(packagesDirectory, STAGING + randomUUID())
}

/** A folder, which is copied; or a private copy that the caller has indexed and gives up, which is moved. */
export type PackageSource = string | PluginIndexEntry

/**
 * Puts a package into the store and makes it the only indexed version of its plugin; a failure restores what was
 * there. `checkId` judges the staged copy, since the source can change until it is copied.
 */
export async function placePackage(
  { index, packagesDirectory }: PackageStore,
  source: PackageSource,
  checkId?: (id: string) => void,
): Promise<PluginIndexEntry> {
  const staging = stagingFolder(packagesDirectory)
  const previous = join(packagesDirectory, REPLACED + randomUUID())
  await mkdir(packagesDirectory, { recursive: true })
  const undo: (() => Promise<void>)[] = []
  try {
    const staged = await stage(source, staging)
    checkId?.(staged.id)
    const target = managedFolder(packagesDirectory, staged)
    await mkdir(dirname(target), { recursive: true })
    const wasThere = await moveEntry(target, previous).then(() => true, ifMissing(false))
    if (wasThere) undo.push(() => replaceFile(previous, target))
    await replaceFile(staging, target)
    undo.push(() => removeFolder(target))
    const entry = validEntry(await index.add(target, { replace: true }))
    await removeFolder(previous).catch(() => {}) // the install stands; the next start removes it
    return entry
  } catch (error) {
    for (const step of undo.reverse()) await step()
    throw error
  } finally {
    await removeFolder(staging)
  }
}

async function stage(source: PackageSource, staging: string) {
  if (typeof source !== 'string') {
    await replaceFile(source.root, staging).catch(() => copyPackage(source.root, staging)) // on another volume
    return source
  }
  validEntry(await indexPluginPackage(source)) // bounds what is copied
  await copyPackage(source, staging)
  return validEntry(await indexPluginPackage(staging))
}

function validEntry(result: PluginPackageResult) {
  if (result.ok) return result.entry
  throw new Error(`Not a valid plugin: ${firstIssues(result.issues)}`)
}

/** The first three, for the end of a sentence. */
export function firstIssues(issues: readonly { path: string; message: string }[]): string {
  return issues
    .slice(0, 3)
    .map(({ path, message }) => `${path} ${message}`.trim())
    .join('; ')
}

/** Links inside the package stay links. `accepts` gets each path from the package's root. */
export async function copyPackage(
  source: string,
  target: string,
  accepts: (path: string) => boolean = () => true,
): Promise<void> {
  const root = await realpath(source)
  const filter = (path: string) => accepts(relative(root, path))
  await cp(root, target, { recursive: true, verbatimSymlinks: true, filter })
}

/** Cleans up after a crash in mid-install, which can leave a plugin's only copy moved aside. */
export async function recoverInterruptedInstalls(packagesDirectory: string): Promise<void> {
  for (const name of await readdir(packagesDirectory).catch(ifMissing([]))) {
    if (!name.startsWith(STAGING) && !name.startsWith(REPLACED)) continue
    const folder = join(packagesDirectory, name)
    const plugin = name.startsWith(REPLACED) && (await namedPlugin(folder))
    const place = plugin && managedFolder(packagesDirectory, plugin)
    if (place && !(await entryStatus(place))) {
      await mkdir(dirname(place), { recursive: true })
      await replaceFile(folder, place)
    } else await removeFolder(folder).catch(() => {}) // only wastes space; tried again at the next start
  }
}

async function namedPlugin(folder: string) {
  const bytes = await readFileBounded(join(folder, PLUGIN_MANIFEST_PATH), PLUGIN_ARCHIVE_MAX_BYTES).catch(
    () => '',
  )
  const { id, version } = asRecord(parseJson(bytes.toString().trimStart()))
  const isNamed = typeof id === 'string' && typeof version === 'string'
  return isNamed && isPluginId(id) && isPluginVersion(version) ? { id, version } : undefined
}

export function managedFolder(packagesDirectory: string, { id, version }: { id: string; version: string }) {
  return join(packagesDirectory, id, version)
}

export function isStrictlyInside(path: string, folder: string | undefined): boolean {
  return folder !== undefined && relative(folder, path) !== '' && isInside(path, folder)
}

/** The size of the regular files under a folder. Links aren't followed, and what can't be read counts nothing. */
export async function folderBytes(folder: string): Promise<number> {
  const children = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const sizes = children.map(async (child) => {
    const path = join(folder, child.name)
    if (child.isDirectory()) return folderBytes(path)
    return child.isFile() ? ((await lstat(path).catch(() => undefined))?.size ?? 0) : 0
  })
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
}
