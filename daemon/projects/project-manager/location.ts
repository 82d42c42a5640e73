/*
 * Keeps the optional folder under which new projects get their own folders, and checks folders
 * that the person picks. `load` brings the setting from disk into memory, `set` checks and stores
 * a new one, and `makeFolder` works from memory, so it yields `undefined` until one of the other
 * two has supplied a folder. Both checks refuse relative paths, a filesystem root and an overlap
 * with the project storage, and return the real path.
 */
import { lstat, mkdir, readFile, realpath } from 'node:fs/promises'
import { isAbsolute, join, parse, resolve } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { isRealFolder } from '../../core/files/real-folder.ts'
import { ProjectWorkspaceError } from '../errors.ts'
import type { OnLoadProblem } from './loading.ts'

/**
 * The plain name counts as the first try, so `Game` is followed by `Game 2` and so on up to `Game
 * 100`.
 */
const MAX_NUMBERED_FOLDERS = 100
const MAX_FOLDER_NAME_LENGTH = 80

const LocationFile = Type.Object({ version: Type.Literal(1), location: Type.Optional(Type.String()) })
const checkLocationFile = jsonCheck(LocationFile)

/** The folder that the person chose for new projects, kept in `project-location.json`. */
export class ProjectLocation {
  #path: string
  #storage: string
  #folder: string | undefined

  constructor(dataDirectory: string, storage: string) {
    this.#path = join(dataDirectory, 'project-location.json')
    this.#storage = storage
  }

  get folder(): string | undefined {
    return this.#folder
  }

  /** A damaged file costs this setting, not the start of the service. */
  async load(onProblem: OnLoadProblem) {
    try {
      const { value, problem } = checkLocationFile(JSON.parse(await readFile(this.#path, 'utf8')))
      if (problem !== undefined) throw new Error(`The project location ${problem}`)
      // Whether the folder still exists isn't checked here; one that has gone shows up in
      // `makeFolder`. A relative path is ignored without a report.
      if (value.location !== undefined && isAbsolute(value.location)) this.#folder = value.location
    } catch (error) {
      // No file simply means that no location was ever stored. Broken JSON and a wrong shape do
      // get reported.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        onProblem(
          this.#path,
          error,
          'Could not read the project location; new projects go to the data folder',
        )
    }
  }

  async set(location: string | undefined) {
    const folder = location === undefined ? undefined : await this.#check(location)
    // Written before the field changes, so a failed write leaves the old location in force. For
    // `undefined`, `JSON.stringify` drops the key, and `load` accepts the file with just its
    // version.
    await writeFileAtomic(this.#path, `${JSON.stringify({ version: 1, location: folder }, null, 2)}\n`)
    this.#folder = folder
  }

  /** Makes a folder for a new project, named after it; `undefined` when no location is chosen. */
  async makeFolder(projectName: string): Promise<string | undefined> {
    const location = this.#folder
    if (location === undefined) return undefined
    const base = folderName(projectName)
    for (let n = 1; n <= MAX_NUMBERED_FOLDERS; n++) {
      const folder = join(location, n === 1 ? base : `${base} ${n}`)
      try {
        // Without `recursive`, `mkdir` tests and claims the name in one step: two calls at once
        // can't both get the same folder, and a missing location fails with ENOENT instead of
        // being created.
        await mkdir(folder)
        return folder
      } catch (error) {
        const { code } = error as NodeJS.ErrnoException
        if (code === 'ENOENT')
          throw withCode(
            'project_location_missing',
            new ProjectWorkspaceError(
              `The project location ${location} is not available; choose another in Settings → General`,
            ),
            { location },
          )
        // A taken name leads to the next number; another error, such as a denied permission, ends
        // the search at once.
        if (code !== 'EEXIST') throw error
      }
    }
    throw new ProjectWorkspaceError(`Could not find a free folder name for “${base}” in ${location}`)
  }

  async #check(location: string) {
    if (!isAbsolute(location))
      throw withCode(
        'folder_path_relative',
        new ProjectWorkspaceError('The project location must be an absolute path'),
      )
    if (!(await isRealFolder(location).catch(() => false)))
      throw withCode(
        'folder_not_available',
        new ProjectWorkspaceError('The project location is not an available folder'),
      )
    // The checks below need the resolved path, because a link could otherwise point to the root or
    // into the storage unnoticed.
    const folder = await realpath(location)
    if (isRoot(folder))
      throw withCode(
        'folder_unusable',
        new ProjectWorkspaceError('The filesystem root cannot be the project location'),
      )
    if (await overlapsStorage(folder, this.#storage))
      throw withCode(
        'folder_unusable',
        new ProjectWorkspaceError("Brivalto's project storage cannot be the project location"),
      )
    return folder
  }
}

/** The real path of a folder that the person chose as a project's workspace. */
export async function checkChosenFolder(path: string, storage: string): Promise<string> {
  if (!isAbsolute(path))
    throw withCode('folder_path_relative', new ProjectWorkspaceError('Workspace path must be absolute'))
  // `lstat` describes the entry itself, so a symbolic link fails the directory check below even if
  // it leads to a folder. Links higher up in the path are accepted and resolved by `realpath`.
  const [status, folder] = await Promise.all([lstat(path), realpath(path)]).catch((cause) => {
    throw withCode(
      'folder_not_available',
      new ProjectWorkspaceError('Selected workspace folder is not available', undefined, { cause }),
    )
  })
  if (!status.isDirectory())
    throw withCode(
      'folder_unusable',
      new ProjectWorkspaceError('Selected workspace must be a directory, not a symbolic link'),
    )
  if (isRoot(folder))
    throw withCode(
      'folder_unusable',
      new ProjectWorkspaceError('The filesystem root cannot be used as a workspace'),
    )
  if (await overlapsStorage(folder, storage))
    throw withCode(
      'folder_unusable',
      new ProjectWorkspaceError("Brivalto's project storage cannot be used as a workspace"),
    )
  return folder
}

/** A name that every file system takes. */
export function folderName(projectName: string): string {
  // The replacement comes first, then whitespace and dots are cut from both ends: ` ..a/b? `
  // becomes `a-b-`. A name like `...` ends up empty and falls back to `Untitled`.
  const name = projectName.replace(/[\\/:*?"<>|\p{Cc}]/gu, '-').replace(/^[\s.]+|[\s.]+$/g, '')
  // Cut by code units, not graphemes: 80 emoji take more bytes than a file name may have.
  return name.slice(0, MAX_FOLDER_NAME_LENGTH).toWellFormed() || 'Untitled'
}

function isRoot(folder: string) {
  // `/` is its own root, while `/home` has the root `/` and so differs from it.
  return parse(folder).root === folder
}

async function overlapsStorage(folder: string, storage: string) {
  // If the storage can't be resolved, its given path is used. Both forms are compared, and in both
  // directions: a folder within the storage is refused, and so is one that contains it.
  const real = await realpath(storage).catch(() => storage)
  return [real, resolve(storage)].some((path) => isInside(folder, path) || isInside(path, folder))
}
