import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import type { CoverMode } from '#shared/projects/api.ts'
import {
  PROJECT_ARCHIVE_FORMAT,
  PROJECT_ARCHIVE_MANIFEST,
  PROJECT_ARCHIVE_SETTING_KEYS,
  PROJECT_ARCHIVE_VERSION,
  PROJECT_SETTING_KEYS,
  PROJECT_SETTING_KINDS,
  PROJECT_SETTINGS_VERSION,
} from '#shared/projects/project-archive.ts'
import { PROJECT_SETTINGS_FILE } from '#shared/projects/project-layout.ts'
import { defaultProjectName } from '#shared/projects/project-names.ts'
import { isProjectType } from '#shared/projects/project-runtime.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { ProjectArchiveError } from './archive-error.ts'

/** What an unpacked archive says of its project, whichever of the three kinds it is. */
export interface ArchiveManifest {
  /** Checked where the project is made. */
  project: Record<string, unknown>
  /** "folder": an exported workspace. "manifest": the first version. "plain": any folder of files. */
  kind: 'folder' | 'manifest' | 'plain'
  /** Only in version 1 archives, which kept the cover beside the workspace. */
  coverMode?: CoverMode
}

const NEWER_RELEASE =
  'This project was exported by a newer version of Brivalto. Update Brivalto to import it.'

export async function readArchiveManifest(root: string, name: string | undefined): Promise<ArchiveManifest> {
  return (await readFolderManifest(root)) ?? (await readManifest(root)) ?? plainManifest(name)
}

async function readFolderManifest(root: string): Promise<ArchiveManifest | undefined> {
  const settings = await readJson(
    join(root, PROJECT_SETTINGS_FILE),
    'The project settings are not valid JSON.',
  )
  if (settings === undefined) return undefined
  checkVersion(settings, PROJECT_SETTINGS_VERSION, 'The project settings are invalid.')
  const { kind } = settings
  if (kind !== undefined && !PROJECT_SETTING_KINDS.some((known) => known === kind))
    throw new ProjectArchiveError('The project settings are invalid.')
  return { kind: 'folder', project: pick(settings, [...PROJECT_SETTING_KEYS, 'kind']) }
}

async function readManifest(root: string): Promise<ArchiveManifest | undefined> {
  const manifest = await readJson(
    join(root, PROJECT_ARCHIVE_MANIFEST),
    'The project manifest is not valid JSON.',
  )
  if (manifest === undefined) return undefined
  if (!isRecord(manifest) || manifest.format !== PROJECT_ARCHIVE_FORMAT)
    throw new ProjectArchiveError('The file is not a Brivalto project archive.')
  checkVersion(manifest, PROJECT_ARCHIVE_VERSION, 'The project manifest is invalid.')
  const { project, cover } = manifest
  if (!isRecord(project)) throw new ProjectArchiveError('The project manifest is invalid.')

  const type = project.type === 'interactive-story' ? 'web-game' : project.type
  if (!isProjectType(type)) throw new ProjectArchiveError('The project type is not supported.')
  const mode = isRecord(cover) ? cover.mode : undefined
  return {
    kind: 'manifest',
    project: pick({ ...project, type }, PROJECT_ARCHIVE_SETTING_KEYS),
    ...((mode === 'auto' || mode === 'custom') && { coverMode: mode }),
  }
}

function plainManifest(name = ''): ArchiveManifest {
  return { kind: 'plain', project: { name: name.trim() || defaultProjectName('web-game') } }
}

function checkVersion(
  value: unknown,
  version: number,
  invalid: string,
): asserts value is Record<string, unknown> {
  const found = isRecord(value) ? value.version : undefined
  if (typeof found === 'number' && found > version) throw new ProjectArchiveError(NEWER_RELEASE)
  if (found !== version) throw new ProjectArchiveError(invalid)
}

/** `undefined` for a missing file. */
async function readJson(path: string, invalid: string): Promise<unknown> {
  const text = await readFile(path, 'utf8').catch(ifMissing(undefined))
  if (text === undefined) return undefined
  try {
    return JSON.parse(text)
  } catch {
    throw new ProjectArchiveError(invalid)
  }
}

function pick(source: Record<string, unknown>, keys: readonly string[]) {
  return Object.fromEntries(keys.filter((key) => key in source).map((key) => [key, source[key]]))
}
