import { existsSync } from 'node:fs'
import { lstat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import {
  portableSettings,
  PROJECT_SETTING_KEYS,
  PROJECT_SETTING_KINDS,
  PROJECT_SETTINGS_VERSION,
  projectSettingsFileText,
  type FolderSettings,
} from '#shared/projects/project-archive.ts'
import {
  PROJECT_BUILD_DIRECTORY,
  PROJECT_DATA_DIRECTORY,
  PROJECT_DATA_GITIGNORE,
  PROJECT_LOCAL_DIRECTORY,
  PROJECT_SETTINGS_FILE,
} from '#shared/projects/project-layout.ts'
import { isRealFolder, makeRealFolder } from '../../core/files/real-folder.ts'
import { ProjectSettingsUnknownError } from '../errors.ts'
import { readPlainFile, replaceUnchanged } from '../plain-file.ts'
import { parseMetadata } from './metadata.ts'

const KNOWN_KEYS = new Set<string>(['version', 'kind', ...PROJECT_SETTING_KEYS])

/** The name and settings that a project's folder carries. */
export async function readFolderSettings(
  workspacePath: string,
): Promise<FolderSettings | 'missing' | 'unreadable'> {
  if (!(await isRealFolder(workspacePath))) return 'unreadable'
  try {
    const text = await readFolderSettingsFile(workspacePath)
    return text === undefined ? 'missing' : parseFolderSettings(text)
  } catch {
    return 'unreadable'
  }
}

/** The text of the settings file, or `undefined` when there is none. */
export async function readFolderSettingsFile(workspacePath: string): Promise<string | undefined> {
  try {
    const folder = join(workspacePath, PROJECT_DATA_DIRECTORY)
    if (!(await lstat(folder)).isDirectory()) throw new Error(`${folder} is not a plain folder`)
    return await readPlainFile(join(workspacePath, PROJECT_SETTINGS_FILE))
  } catch (cause) {
    if ((cause as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw new ProjectSettingsUnknownError({ cause })
  }
}

export function parseFolderSettings(text: string): FolderSettings | 'unreadable' {
  try {
    const file: unknown = JSON.parse(text)
    if (!isRecord(file) || file.version !== PROJECT_SETTINGS_VERSION) return 'unreadable'
    return checkFolderSettings(file)
  } catch {
    return 'unreadable'
  }
}

/** Validates and normalizes the settings. Throws when any is invalid. */
export function checkFolderSettings(file: Record<string, unknown>): FolderSettings {
  const kind = PROJECT_SETTING_KINDS.find((known) => known === file.kind)
  if (file.kind !== undefined && !kind) throw new Error('Unknown kind of project')

  const known = Object.fromEntries(PROJECT_SETTING_KEYS.map((key) => [key, file[key]]))
  const epoch = new Date(0).toISOString()
  const { metadata } = parseMetadata({ ...known, version: 1, id: '', type: 'general' }, '', epoch)
  const settings: FolderSettings = portableSettings(metadata)
  if (file.webPreviewEnabled === undefined) delete settings.webPreviewEnabled
  return kind ? { ...settings, kind } : settings
}

/** "unreadable": the folder has a file that the person must mend first. "failed": the folder can't take one now. */
export async function writeFolderSettings(
  workspacePath: string,
  settings: object,
): Promise<'written' | 'unreadable' | 'failed'> {
  if (!(await isRealFolder(workspacePath))) return 'failed'
  try {
    const current = await readFolderSettingsFile(workspacePath)
    if (current !== undefined && parseFolderSettings(current) === 'unreadable') return 'unreadable'
    const kept = current === undefined ? {} : unknownSettings(JSON.parse(current))
    const text = projectSettingsFileText({ ...kept, ...settings })
    if (text === current) return 'written'

    const folder = join(workspacePath, PROJECT_DATA_DIRECTORY)
    if (!(await makeRealFolder(folder))) return 'failed'
    await ignoreLocalFiles(folder)
    const replaced = await replaceUnchanged(join(workspacePath, PROJECT_SETTINGS_FILE), text, current)
    return replaced ? 'written' : 'unreadable'
  } catch {
    return 'failed'
  }
}

/** Keeps what belongs to this computer out of the project's own repository. An existing file stays as it is. */
export async function ignoreLocalFiles(folder: string, rules = PROJECT_DATA_GITIGNORE) {
  await writeFile(join(folder, '.gitignore'), rules, { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
}

/**
 * The same on a git branch from before the project was opened, where those files are still there. The rules hide
 * themselves too: an untracked `.brivalto/.gitignore` would keep git from switching to a branch that has one.
 */
export async function hideLocalFiles(workspacePath: string) {
  if (existsSync(join(workspacePath, PROJECT_DATA_DIRECTORY, '.gitignore'))) return
  for (const path of [PROJECT_LOCAL_DIRECTORY, PROJECT_BUILD_DIRECTORY]) {
    const folder = join(workspacePath, path)
    if (await isRealFolder(folder)) await ignoreLocalFiles(folder, '*\n')
  }
}

/** Settings of a later version, which every rewrite keeps. */
export function unknownSettings(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) return {}
  return Object.fromEntries(Object.entries(value).filter(([key]) => !KNOWN_KEYS.has(key)))
}
