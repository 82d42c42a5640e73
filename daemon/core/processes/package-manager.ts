import { constants } from 'node:fs'
import { access, readFile, stat } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { PROJECT_PACKAGE_MANAGERS, type ProjectPackageManager } from '#shared/core/contracts.ts'
import { ifMissing } from '../files/if-missing.ts'

export interface PackageManagerResolution {
  manager: ProjectPackageManager
  /** Where the choice came from, for the person. */
  source: string
}

/** In the order in which they are tried. */
const PACKAGE_MANAGER_FILES: readonly [string, ProjectPackageManager][] = [
  ['pnpm-lock.yaml', 'pnpm'],
  ['yarn.lock', 'yarn'],
  ['package-lock.json', 'npm'], // before Bun's, which templates have beside it and few people have installed
  ['bun.lockb', 'bun'],
  ['bun.lock', 'bun'],
  ['pnpm-workspace.yaml', 'pnpm'],
]
const WINDOWS_EXTENSIONS = '.COM;.EXE;.BAT;.CMD'
const isWindows = process.platform === 'win32'

export function isProjectPackageManager(value: unknown): value is ProjectPackageManager {
  return PROJECT_PACKAGE_MANAGERS.some((manager) => manager === value)
}

export async function resolvePackageManager(
  folder: string,
  configured?: ProjectPackageManager,
): Promise<PackageManagerResolution> {
  if (configured) return { manager: configured, source: 'Project setting' }
  const declared = await declaredPackageManager(folder)
  if (declared !== undefined) {
    const manager = declared.split('@')[0]
    if (!isProjectPackageManager(manager)) throw new Error(`Unsupported package manager: ${declared}`)
    return { manager, source: `package.json: ${declared}` }
  }
  const found = await packageManagerFromFiles(folder)
  return found ?? { manager: 'npm', source: 'Default: no package manager declaration or lockfile' }
}

async function declaredPackageManager(folder: string): Promise<string | undefined> {
  const text = await readFile(join(folder, 'package.json'), 'utf8').catch(ifMissing('{}'))
  const { packageManager } = JSON.parse(text) as { packageManager?: unknown }
  return typeof packageManager === 'string' ? packageManager : undefined
}

export async function packageManagerFromFiles(folder: string): Promise<PackageManagerResolution | undefined> {
  for (const [file, manager] of PACKAGE_MANAGER_FILES) {
    if (await exists(join(folder, file), constants.F_OK)) return { manager, source: file }
  }
  return undefined
}

export async function resolvePackageManagerExecutable(
  manager: ProjectPackageManager,
  environment: Record<string, string | undefined> = process.env,
): Promise<string> {
  const variable = (wanted: string) =>
    Object.entries(environment).find(([name]) => name.toUpperCase() === wanted)?.[1]
  const folders = variable('PATH')?.split(delimiter) ?? []
  const names = isWindows ? windowsExecutableNames(manager, variable('PATHEXT')) : []
  const executable = await findExecutable([...new Set([packageManagerCommand(manager), ...names])], folders)
  if (executable) return executable
  throw new Error(
    `This project uses ${manager}, but ${manager} was not found in the application environment. Install or configure ${manager}, or choose a different package manager in Project settings.`,
  )
}

export function windowsExecutableNames(command: string, extensions = WINDOWS_EXTENSIONS): string[] {
  return extensions
    .split(';')
    .filter((extension) => /^\.[a-z\d]+$/i.test(extension))
    .map((extension) => command + extension.toLowerCase())
}

/** Folder order takes precedence over name order. */
export async function findExecutable(names: string[], folders: string[]): Promise<string | undefined> {
  for (const folder of folders.map((entry) => entry.replace(/^"|"$/g, '')).filter(Boolean)) {
    for (const name of names) {
      const path = join(folder, name)
      if ((await isFile(path)) && (await exists(path, isWindows ? constants.F_OK : constants.X_OK)))
        return path
    }
  }
  return undefined
}

async function isFile(path: string) {
  return await stat(path).then(
    (status) => status.isFile(),
    () => false,
  )
}

async function exists(path: string, mode: number) {
  return await access(path, mode).then(
    () => true,
    () => false,
  )
}

export function packageManagerCommand(manager: ProjectPackageManager): string {
  if (!isWindows) return manager
  return manager === 'bun' ? 'bun.exe' : `${manager}.cmd`
}

/** Windows starts package managers through its shell, where a path with blanks needs quotes. */
export function packageManagerSpawnCommand(executable: string): string {
  return isWindows ? `"${executable}"` : executable
}

export function packageManagerInstallArguments(manager: ProjectPackageManager): string[] {
  return manager === 'npm' ? ['install', '--no-audit', '--no-fund'] : ['install']
}

export function packageManagerRunArguments(
  manager: ProjectPackageManager,
  script: string,
  extra: string[] = [],
): string[] {
  return ['run', script, ...(manager === 'npm' && extra.length > 0 ? ['--'] : []), ...extra]
}
