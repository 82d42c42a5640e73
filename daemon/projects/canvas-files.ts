// The rules of a workspace's canvas folder. They are here, not in `daemon/canvas/`, because the asset registry and the
// media job history read their older files from that folder.
import { rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { SchemaValidator } from '#shared/canvas/schema-validator.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { FileTooLargeError, NotAFileError, readFileBounded } from '../core/files/bounded-read.ts'
import { isMissing } from '../core/files/if-missing.ts'
import { entryStatus, makeRealFolder } from '../core/files/real-folder.ts'
import { watchedWrite } from '../core/files/watched-writes.ts'

export const MAX_CANVAS_FILE_BYTES = 4 * 1024 * 1024
const MAX_REPORTED_ISSUES = 8
const PATH_SEGMENT = /^(?!\.\.?$)[\w.-]+$/

/** A refusal of the canvas. The message is for the person and for agents. */
export class CanvasError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 400, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

/** The absolute path of `canvas/<name>`. Refuses a symbolic link anywhere on the way; `create` makes missing folders. */
export async function canvasPath(workspace: string, name: string, create = false): Promise<string> {
  const segments = name.split('/')
  if (!segments.every((segment) => PATH_SEGMENT.test(segment))) throw new CanvasError('Invalid canvas path')

  let folder = workspace
  for (const segment of ['canvas', ...segments.slice(0, -1)]) {
    folder = join(folder, segment)
    const status = await entryStatus(folder)
    if (status?.isSymbolicLink()) throw new CanvasError('Canvas directories must not be symbolic links')
    if (create && !status) await makeRealFolder(folder)
  }
  const path = join(folder, segments.at(-1)!)
  if ((await entryStatus(path))?.isSymbolicLink())
    throw new CanvasError('Canvas files must not be symbolic links')
  return path
}

/** Returns `undefined` when the file doesn't exist. */
export async function readCanvasFile(
  workspace: string,
  name: string,
  limit = MAX_CANVAS_FILE_BYTES,
): Promise<string | undefined> {
  return readRequiredCanvasFile(workspace, name, limit).catch((error: unknown) => {
    if (isMissing(error)) return undefined
    throw error instanceof FileTooLargeError ? canvasFileError(name, 'file is too large') : error
  })
}

/** Like `readCanvasFile`, but the file system's not-found error and `FileTooLargeError` are left to the caller. */
export async function readRequiredCanvasFile(workspace: string, name: string, limit: number) {
  const path = await canvasPath(workspace, name)
  const bytes = await readFileBounded(path, limit, { followLinks: false }).catch((error: unknown) => {
    throw error instanceof NotAFileError ? canvasFileError(name, 'not a regular file') : error
  })
  return bytes.toString('utf8')
}

export function parseCanvasJson<T>(text: string, name: string, validator: SchemaValidator<T>): T {
  return checkCanvasJson(parseUncheckedCanvasJson(text, name), name, validator)
}

/** The first half of `parseCanvasJson`, for a file whose older shapes are converted before the check. */
export function parseUncheckedCanvasJson(text: string, name: string): unknown {
  const value = parseJson(text)
  if (value === undefined) throw canvasFileError(name, 'invalid JSON')
  return value
}

export function checkCanvasJson<T>(value: unknown, name: string, validator: SchemaValidator<T>): T {
  if (validator.check(value)) return value
  const issues = validator.issues(value).slice(0, MAX_REPORTED_ISSUES)
  throw canvasFileError(name, issues.map(({ pointer, message }) => `${pointer}: ${message}`).join('; '))
}

/**
 * Throws when a file is no longer what a change was made from. The canvas lock doesn't hold off other programs, so it
 * runs just before the file is replaced.
 */
export type UnchangedCheck = () => Promise<unknown>

export async function writeCanvasFile(
  workspace: string,
  name: string,
  text: string,
  requireUnchanged?: UnchangedCheck,
): Promise<void> {
  const path = await canvasPath(workspace, name, true)
  await writeFileAtomic(path, text, { mode: 0o666, beforeReplace: requireUnchanged })
}

export function writeCanvasJson(workspace: string, name: string, value: unknown): Promise<void> {
  return writeCanvasFile(workspace, name, formatCanvasJson(value))
}

export function formatCanvasJson(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`
}

/** Removes a file that the canvas no longer writes, and its folder once that is empty. */
export async function removeCanvasFile(workspace: string, name: string): Promise<void> {
  const path = await canvasPath(workspace, name)
  if (await entryStatus(path)) await watchedWrite(path, () => rm(path, { force: true }))
  await rmdir(dirname(path)).catch(() => {}) // fails while the folder holds other files
}

export function canvasFileError(name: string, reason: string, statusCode?: number): CanvasError {
  return new CanvasError(`canvas/${name}: ${reason}`, statusCode)
}
