import { createHash } from 'node:crypto'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { ProjectPackageManager } from '#shared/core/contracts.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import { INSTALL_PENDING_FILE } from '#shared/projects/project-layout.ts'
import { moveEntry } from '../../core/files/held-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import {
  packageManagerCommand,
  packageManagerInstallArguments,
} from '../../core/processes/package-manager.ts'
import { readManifests, type Manifest } from './workspace-manifests.ts'

const STAMP_FILE = 'node_modules/.brivalto-dependencies.json'
/** Holds the packages while they are installed anew. Its inner name keeps it out of git, archives and the history. */
const EARLIER_PACKAGES = '.brivalto-earlier/node_modules'
const DECLARING_KEYS = [
  'dependencies',
  'devDependencies',
  'optionalDependencies',
  'peerDependencies',
  'overrides',
  'resolutions',
  'workspaces',
  'packageManager',
]
const LOCK_FILES = [
  'package-lock.json',
  'pnpm-lock.yaml',
  'pnpm-workspace.yaml',
  'yarn.lock',
  'bun.lock',
  'bun.lockb',
]

const INSTALL_SCRIPT = /^(?:pre|post)?(?:install|prepare)$/

/** The package manager refused by itself, and left no file half written. */
export class InstallRefusedError extends Error {}

interface EndedInstall {
  exit: string | undefined
  withOutput: (message: string) => string
}

/** What `run` throws for a package manager that ended with another exit than "0". */
export function installFailure(install: EndedInstall, manager: ProjectPackageManager): Error {
  const exit = `${packageManagerCommand(manager)} exited with ${install.exit}`
  const message = install.withOutput(`The game's packages could not be installed: ${exit}`)
  const hasStopped = !/^\d+$/.test(install.exit ?? '') // by a signal
  return withCode('install_failed', hasStopped ? new Error(message) : new InstallRefusedError(message), {
    exit,
  })
}

export interface DependencyInstall {
  /** The folder that owns the dependencies. */
  folder: string
  manager: ProjectPackageManager
  /** Runs the package manager; called only when something must be installed. Rejects when it didn't succeed. */
  run: (command: string, args: string[]) => Promise<void>
  /** Installs everything anew, also when nothing changed. */
  force?: boolean
  /** Called before each step; throws to abort. */
  check?: () => void
}

/** Installs what projects declare, one install after the other in each folder. */
export class DependencyInstalls {
  #queue = new KeyedQueue()

  /** Resolves once everything that the folder declares is installed; does nothing when it is already. */
  ensureProjectDependencies(install: DependencyInstall): Promise<void> {
    const folder = resolve(install.folder)
    return this.#queue.run(folder, () => installProjectDependencies({ ...install, folder }))
  }
}

async function installProjectDependencies({
  folder,
  manager,
  run,
  force = false,
  check = () => {},
}: DependencyInstall) {
  const step = <T>(work: () => Promise<T>) => {
    check()
    return work()
  }
  const pending = join(folder, INSTALL_PENDING_FILE)
  const { fingerprint, manifests } = await step(() => dependencySnapshot(folder, manager))
  const stamp = await step(() => readStamp(folder))
  // An install that was cut off can leave packages that look whole.
  const wasCutOff = await step(() => exists(pending))
  const hadPackages = await step(() => exists(join(folder, 'node_modules')))
  if (!force && !wasCutOff && !hadPackages && !needsInstall(manifests)) return
  const isStale = force || wasCutOff || !hadPackages || (stamp !== undefined && stamp !== fingerprint)
  if (!isStale && (await step(() => hasAllDependencies(folder, manifests)))) {
    // The packages were installed by someone else: accept them and write the stamp.
    if (stamp === undefined) await step(() => writeStamp(folder, fingerprint))
    return
  }

  const install = () => run(packageManagerCommand(manager), packageManagerInstallArguments(manager))
  await step(() => writeFile(pending, 'Dependency installation has not completed.\n'))
  try {
    await step(force || wasCutOff ? () => installAnew(folder, install) : install)
  } catch (error) {
    if (!force) check() // an install that was cancelled can end like one that refused
    const isRefused = error instanceof InstallRefusedError
    // Not every package manager takes back what it wrote: don't accept it as somebody else's install.
    if (isRefused && !hadPackages) await writeStamp(folder, '').catch(ifMissing(undefined))
    const areAsBefore = (force || isRefused) && !(await exists(join(folder, EARLIER_PACKAGES)))
    if (areAsBefore && !wasCutOff) await rm(pending, { force: true })
    throw error
  }
  await step(() => mkdir(join(folder, 'node_modules'), { recursive: true }))
  // The install may have written a lock file.
  const installed = await step(() => dependencySnapshot(folder, manager))
  await step(() => writeStamp(folder, installed.fingerprint))
  await step(() => rm(pending, { force: true }))
}

/** Installs without any package that is there. They come back if it fails, as it does without a network. */
async function installAnew(folder: string, install: () => Promise<void>) {
  const packages = join(folder, 'node_modules')
  const earlier = join(folder, EARLIER_PACKAGES)
  // They are still there if the service ended during the last attempt.
  if (await exists(earlier)) await removeFolder(packages)
  else if (await exists(packages)) {
    await mkdir(dirname(earlier), { recursive: true })
    await moveEntry(packages, earlier)
  }
  try {
    await install()
  } catch (error) {
    await removeFolder(packages)
    if (await exists(earlier)) {
      await moveEntry(earlier, packages)
      await removeFolder(dirname(earlier))
    }
    throw error
  }
  await removeFolder(dirname(earlier))
}

/** What a folder declares, as text to compare, and whether all of it is there. */
export async function declaredPackages(folder: string): Promise<{ declared: string; areInstalled: boolean }> {
  const manifests = await readManifests(folder)
  const declared = JSON.stringify(manifests.map(({ content }) => declarations(content)))
  return { declared, areInstalled: await hasAllDependencies(folder, manifests) }
}

/** A fingerprint of everything that decides which packages are installed. */
async function dependencySnapshot(folder: string, manager: ProjectPackageManager) {
  const manifests = await readManifests(folder)
  const hash = createHash('sha256').update(manager)
  for (const { path, content } of manifests) {
    hash.update(path).update(JSON.stringify(declarations(content)))
  }
  for (const name of LOCK_FILES) {
    const bytes = await readFile(join(folder, name)).catch(ifMissing(undefined))
    if (bytes) hash.update(name).update(bytes)
  }
  return { fingerprint: hash.digest('hex'), manifests }
}

/** Besides fetching packages, an install links those of a workspace, and runs the project's scripts for it. */
function needsInstall(manifests: Manifest[]) {
  if (manifests.length > 1) return true
  const { dependencies, devDependencies, optionalDependencies, peerDependencies, scripts } =
    manifests[0]!.content
  const declared = [dependencies, devDependencies, optionalDependencies, peerDependencies].filter(isRecord)
  const hasInstallScript = isRecord(scripts) && Object.keys(scripts).some((name) => INSTALL_SCRIPT.test(name))
  return hasInstallScript || declared.some((packages) => Object.keys(packages).length > 0)
}

function declarations(content: Manifest['content']) {
  return DECLARING_KEYS.map((key) => canonical(content[key] ?? null))
}

/** The value with the keys of every object in order, since their order means nothing. */
function canonical(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonical)
  if (!isRecord(value)) return value
  const keys = Object.keys(value).toSorted()
  return Object.fromEntries(keys.map((key) => [key, canonical(value[key])]))
}

async function hasAllDependencies(folder: string, manifests: Manifest[]) {
  for (const { path, content } of manifests) {
    const { dependencies, devDependencies } = content
    const names = [dependencies, devDependencies].filter(isRecord).flatMap(Object.keys)
    const installed = await Promise.all(
      names.map((name) => installedDependency(folder, join(folder, path), name)),
    )
    if (installed.includes(false)) return false
  }
  return true
}

/** Packages are found in the folder that declares them, and in every one above. */
async function installedDependency(root: string, from: string, name: string): Promise<boolean> {
  if (await exists(join(from, 'node_modules', name, 'package.json'))) return true
  return from === root ? false : installedDependency(root, dirname(from), name)
}

async function readStamp(folder: string): Promise<string | undefined> {
  try {
    const stamp: unknown = JSON.parse(await readFile(join(folder, STAMP_FILE), 'utf8'))
    return isRecord(stamp) && typeof stamp.fingerprint === 'string' ? stamp.fingerprint : undefined
  } catch {
    return undefined // an unreadable stamp counts as missing
  }
}

async function writeStamp(folder: string, fingerprint: string) {
  await writeFile(join(folder, STAMP_FILE), JSON.stringify({ fingerprint }))
}

async function exists(path: string) {
  return (await entryStatus(path)) !== undefined
}
