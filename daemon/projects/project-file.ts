import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '#shared/core/record.ts'
import {
  PROJECT_FILE_NAME,
  PROJECT_FILE_SCHEMA_URL,
  projectTypePlugin,
  validateProjectFile,
  type ProjectFile,
  type ProjectFileResult,
} from '#shared/projects/project-file.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { FileTooLargeError, NotAFileError, readFileBounded } from '../core/files/bounded-read.ts'
import { KeyedQueue } from '../core/keyed-queue.ts'

/** `legacyStory`: the file names the former type "interactive-story", read as "general". */
type ProjectFileReading = ProjectFileResult & { legacyStory?: true }

interface InstalledPlugins {
  /** The newest version. */
  get(id: string): { version: string } | undefined
}

const MAX_PROJECT_FILE_BYTES = 4 * 1024 * 1024

const writes = new KeyedQueue()

/** A folder's project file as it is on disk now, or `undefined` when the folder has none. */
export async function readProjectFile(
  folder: string,
  { acceptLegacyStory = false } = {},
): Promise<ProjectFileReading | undefined> {
  let value: unknown
  try {
    // Bounded: in a folder from elsewhere it may be a pipe, or a link to a device that never ends.
    value = JSON.parse(String(await readFileBounded(join(folder, PROJECT_FILE_NAME), MAX_PROJECT_FILE_BYTES)))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    if (error instanceof SyntaxError) return invalid('is not JSON')
    if (error instanceof NotAFileError) return invalid('is not a file')
    if (error instanceof FileTooLargeError) return invalid('is larger than 4 MB')
    throw error
  }
  if (acceptLegacyStory && isRecord(value) && value.type === 'interactive-story')
    return { ...validateProjectFile({ ...value, type: 'general' }), legacyStory: true }
  return validateProjectFile(value)
}

function invalid(issue: string): ProjectFileReading {
  return { ok: false, issues: [`${PROJECT_FILE_NAME} ${issue}`] }
}

/**
 * Changes a folder's project file and returns what was written; `initial` is where to start when there is none.
 * `update` gets a copy that it may change, always with `plugins`. With `index`, the type's owner is written as its
 * installed version.
 */
export async function writeProjectFile(
  folder: string,
  update: (file: ProjectFile & { plugins: Record<string, boolean | string> }) => ProjectFile,
  initial?: ProjectFile,
  index?: InstalledPlugins,
): Promise<ProjectFile> {
  const key = await projectFolderKey(folder)
  return withProjectFileWrite(key, async () => {
    const current = await readProjectFile(key)
    if (current && !current.ok)
      throw new Error(`${PROJECT_FILE_NAME} is invalid: ${current.issues.join('; ')}`)
    const base = current?.file ?? initial
    if (!base) throw new Error(`${PROJECT_FILE_NAME} does not exist`)

    const changed = update({ ...base, plugins: { ...base.plugins } })
    const file = withOwnerVersion(checked(changed), base, index)
    const { $schema: _, ...content } = file
    return saveProjectFile(key, { $schema: PROJECT_FILE_SCHEMA_URL, ...content })
  })
}

/** One identity for a project's folder, by whatever path it is reached. */
export function projectFolderKey(folder: string): Promise<string> {
  return realpath(folder)
}

/** Runs the action once every earlier write of this folder's project file has ended. */
export function withProjectFileWrite<T>(folderKey: string, action: () => Promise<T>): Promise<T> {
  return writes.run(folderKey, action)
}

export async function saveProjectFile(folder: string, file: ProjectFile): Promise<ProjectFile> {
  await writeFileAtomic(join(folder, PROJECT_FILE_NAME), `${JSON.stringify(file, null, 2)}\n`, {
    mode: 0o666,
  })
  return file
}

function checked({ ...file }: ProjectFile): ProjectFile {
  if (Object.keys(file.plugins ?? {}).length === 0) delete file.plugins
  const result = validateProjectFile(file)
  if (!result.ok) throw new Error(result.issues.join('; '))
  return result.file
}

/** Older releases open a project only when its type's plugin has an exact version. Legacy: before beta.5.12. */
function withOwnerVersion(file: ProjectFile, base: ProjectFile, index?: InstalledPlugins): ProjectFile {
  const owner = projectTypePlugin(file.type)
  if (!owner) return file
  const version = index?.get(owner)?.version ?? base.plugins?.[owner]
  return { ...file, plugins: { ...file.plugins, [owner]: typeof version === 'string' ? version : true } }
}
