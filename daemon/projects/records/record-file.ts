import { readFileSync } from 'node:fs'
import { basename, isAbsolute, join } from 'node:path'
import Type from 'typebox'
import { PROJECT_TYPE_IDS } from '#shared/core/contracts.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { definedOnly, isRecord } from '#shared/core/record.ts'
import {
  PROJECT_SETTING_KEYS,
  projectSettingKind,
  projectSettings,
  type FolderSettings,
} from '#shared/projects/project-archive.ts'
import { ProjectSettingsUnknownError, ProjectWorkspaceError } from '../errors.ts'
import type { LegacyLibrary } from '../legacy/story-assets.ts'
import { readPlainFile, replaceUnchanged } from '../plain-file.ts'
import {
  checkFolderSettings,
  readFolderSettings,
  unknownSettings,
  writeFolderSettings,
} from './folder-settings.ts'
import { fileTypeOf, nameFolderType, readFolderType, typeFromFile, type KnownType } from './folder-type.ts'
import {
  InvalidMetadataError,
  isDate,
  LOCAL_KEYS,
  localFields,
  managedWorkspace,
  parseMetadata,
  PluginProjectType,
  workspaceOf,
  type ProjectMetadata,
} from './metadata.ts'

const RECORD_FILE = 'project.json'

/**
 * Where a project's portable settings are now. "folder": in the project's folder. "pending": in `project.json`,
 * until the folder can take them. "unknown": the folder has a file that can't be read, so they must not change.
 */
export type SettingsLocation = 'folder' | 'pending' | 'unknown'

interface StoredProject {
  metadata: ProjectMetadata
  settingsLocation: SettingsLocation
  /** What is stored has an older form. */
  needsRewrite: boolean
  /** Why the project's folder can't be brought up to date. */
  problem?: string
}

/** `project.json`: what only this installation knows of a project, and settings that wait for its folder. */
const LocalRecord = Type.Object({
  version: Type.Literal(2),
  id: Type.String(),
  workspacePath: Type.Optional(Type.String()),
  type: Type.Optional(Type.Enum([...PROJECT_TYPE_IDS, 'plugin'])),
  pluginType: Type.Optional(PluginProjectType),
  settings: Type.Optional(Type.Record(Type.String(), Type.Unknown())),
})
const checkLocalRecord = jsonCheck(LocalRecord)

/** The keys of this file's current and first versions. Any other belongs to a later version and is preserved. */
const KNOWN_KEYS = new Set<string>(['version', 'id', 'settings', ...LOCAL_KEYS, ...PROJECT_SETTING_KEYS])

interface ReadOptions {
  storagePath: string
  id: string
  /** The update time of a project that has none. */
  fallbackUpdatedAt: string
  library: LegacyLibrary
}

/** Reads a project from its storage folder and its workspace. Fails, and changes nothing, when a file is damaged. */
export async function readProject(options: ReadOptions): Promise<StoredProject> {
  const { storagePath, id, fallbackUpdatedAt } = options
  const text = readRecord(storagePath)
  const stored: unknown =
    text === undefined || isBlank(text) ? { version: 2, id, updatedAt: fallbackUpdatedAt } : JSON.parse(text)
  if (!isRecord(stored)) throw new InvalidMetadataError()

  // Interactive stories became web games. Legacy: before beta.5.12.
  const record = stored.type === 'interactive-story' ? { ...stored, type: 'web-game' } : stored
  if (record.version === 1) return readFirstVersion(record, options)
  return readSecondVersion(record, stored.type, options)
}

/** Synchronously, since a start reads one for each project and nothing else runs yet: a promise takes ten times as long. */
function readRecord(storagePath: string) {
  try {
    return readFileSync(join(storagePath, RECORD_FILE), 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** The record held the project's settings too. Legacy: before beta.5.5. */
async function readFirstVersion(record: object, options: ReadOptions): Promise<StoredProject> {
  const { storagePath, id, fallbackUpdatedAt, library } = options
  const { metadata } = parseMetadata(record, id, fallbackUpdatedAt)
  const { folder, problem } = await upToDateFolder(workspaceOf(metadata, storagePath), library)
  const named =
    typeof folder === 'string' ? {} : typeFromFile(folder.type, projectSettingKind(metadata), metadata)
  return { metadata: { ...metadata, ...named }, settingsLocation: 'pending', needsRewrite: true, problem }
}

async function upToDateFolder(workspacePath: string, library: LegacyLibrary) {
  try {
    return { folder: await readFolderType(workspacePath, library) }
  } catch (error) {
    if (!(error instanceof ProjectWorkspaceError)) throw error
    return { folder: 'unreadable' as const, problem: error.message }
  }
}

async function readSecondVersion(
  record: Record<string, unknown>,
  storedType: unknown,
  { storagePath, id, fallbackUpdatedAt, library }: ReadOptions,
): Promise<StoredProject> {
  const local = checkLocalRecord(record).value
  if (!local || local.id !== id || (local.workspacePath !== undefined && !isAbsolute(local.workspacePath)))
    throw new InvalidMetadataError()

  const workspacePath = local.workspacePath ?? managedWorkspace(storagePath)
  // The type first: reading it may migrate an old folder, settings included.
  const { folder: folderType, problem } = await upToDateFolder(workspacePath, library)
  const found = local.settings ? checkFolderSettings(local.settings) : await readFolderSettings(workspacePath)
  const settings = typeof found === 'string' ? undefined : found
  // A folder without settings gets them with the first change: a git branch may have none, and an untracked file would
  // keep git from switching to one that has.
  const settingsLocation = local.settings ? 'pending' : found === 'unreadable' ? 'unknown' : 'folder'

  const known: KnownType = {
    type: local.type ?? settings?.kind ?? 'web-game',
    pluginType: local.pluginType,
  }
  const kind = settings ? settings.kind : projectSettingKind(known)
  const type = typeof folderType === 'string' ? known : typeFromFile(folderType.type, kind, known)

  const { origin, engagedAt } = record
  const { metadata, changed } = parseMetadata(
    {
      ...(settings ?? { name: local.workspacePath ? basename(local.workspacePath) : 'Untitled project' }),
      ...localFields(record),
      ...type,
      version: 1,
      id,
      origin: origin === undefined || origin === 'imported' ? origin : 'opened',
      engagedAt: isDate(engagedAt) ? engagedAt : undefined,
    },
    id,
    fallbackUpdatedAt,
  )
  const lacksProjectFile =
    folderType === 'missing' &&
    settings !== undefined &&
    settingsLocation === 'folder' &&
    fileTypeOf(metadata) !== undefined
  const needsRewrite =
    (changed && settingsLocation !== 'unknown') ||
    storedType !== metadata.type ||
    local.pluginType?.id !== metadata.pluginType?.id ||
    lacksProjectFile
  return { metadata, settingsLocation, needsRewrite, problem }
}

interface WriteOptions {
  storagePath: string
  workspacePath: string
  metadata: ProjectMetadata
  settingsLocation: SettingsLocation
  /** Whether the folder's own settings file may be written. */
  writeFolder?: boolean
}

/** Writes a project's files and says where its settings are afterwards. */
export async function writeProject({
  storagePath,
  workspacePath,
  metadata,
  settingsLocation,
  writeFolder = true,
}: WriteOptions): Promise<SettingsLocation> {
  const current = await writableRecord(storagePath, metadata.id)
  const waiting = settingsLocation === 'pending' ? unknownSettings(current.value.settings) : {}
  const settings = { ...waiting, ...projectSettings(metadata) }

  let location = settingsLocation
  if (writeFolder && settingsLocation !== 'unknown') {
    const outcome = await writeFolderSettings(workspacePath, settings)
    if (outcome === 'written') location = 'folder'
    else location = outcome === 'unreadable' && settingsLocation === 'folder' ? 'unknown' : 'pending'
  }
  if (writeFolder && location === 'folder') await nameFolderType(workspacePath, metadata)

  await writeRecord(storagePath, metadata, current, location === 'pending' ? settings : undefined)
  return location
}

interface CurrentRecord {
  /** `undefined` when there is no file yet. */
  text: string | undefined
  value: Record<string, unknown>
}

/** Reads the current record before a write. Throws when it is invalid, since overwriting it would lose its content. */
async function writableRecord(storagePath: string, id: string): Promise<CurrentRecord> {
  try {
    const text = await readPlainFile(join(storagePath, RECORD_FILE))
    if (text === undefined || isBlank(text)) return { text, value: {} }
    const value: unknown = JSON.parse(text)
    if (!isRecord(value) || value.id !== id || ![1, 2].includes(Number(value.version)))
      throw new InvalidMetadataError()
    if (value.settings !== undefined) checkWaitingSettings(value)
    return { text, value }
  } catch (cause) {
    throw new ProjectSettingsUnknownError({ cause })
  }
}

/** A power cut can leave a file empty, or full of zeros. */
function isBlank(text: string) {
  return /^[\s\0]*$/.test(text)
}

function checkWaitingSettings({ version, settings }: Record<string, unknown>): FolderSettings {
  if (version !== 2 || !isRecord(settings) || settings.version !== undefined) throw new InvalidMetadataError()
  return checkFolderSettings(settings)
}

async function writeRecord(
  storagePath: string,
  metadata: ProjectMetadata,
  { text, value }: CurrentRecord,
  settings: object | undefined,
) {
  const record = definedOnly({
    ...Object.fromEntries(Object.entries(value).filter(([key]) => !KNOWN_KEYS.has(key))),
    version: 2,
    id: metadata.id,
    ...localFields(metadata),
    settings,
    // Where a project came from never changes; a value that this version can't read stays.
    origin: metadata.origin && (value.origin ?? metadata.origin),
    engagedAt: metadata.engagedAt ?? value.engagedAt,
  })
  const path = join(storagePath, RECORD_FILE)
  if (!(await replaceUnchanged(path, `${JSON.stringify(record, null, 2)}\n`, text)))
    throw new ProjectSettingsUnknownError()
}
