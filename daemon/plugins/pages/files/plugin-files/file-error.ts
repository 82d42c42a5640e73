import { ProjectAssetError } from '../../../../projects/errors.ts'
import { WorkspaceError } from '../../../../projects/workspace/resolve.ts'

const SYSTEM_STATUSES: Record<string, number> = { ENOENT: 404, EEXIST: 409, ENOTEMPTY: 409 }

/** The message reaches plugin pages, so it never names a path on the computer. */
export class PluginFileError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 400, options?: ErrorOptions) {
    super(message, options)
    this.name = 'PluginFileError'
    this.statusCode = statusCode
  }
}

export function fileNotFound(): PluginFileError {
  return new PluginFileError('File not found', 404)
}

export function isNotFound(error: unknown): boolean {
  return error instanceof WorkspaceError && error.code === 'ENOENT'
}

/** For a promise's `catch`: `undefined` when the workspace has no such entry. */
export function ifNotFound(error: unknown): undefined {
  if (!isNotFound(error)) throw error
}

/** Whether the error is a refusal with a sentence of ours. */
export function isRefusal(error: unknown): error is Error {
  return [PluginFileError, WorkspaceError, ProjectAssetError].some((kind) => error instanceof kind)
}

/** For a promise's `catch`: rethrows a failure as a page may see it. The system's own messages name absolute paths. */
export function pluginFileReply(cause: unknown): never {
  if (isNotFound(cause)) throw fileNotFound()
  const { code, syscall } = cause instanceof Error ? (cause as NodeJS.ErrnoException) : {}
  if (!code || !syscall) throw cause
  if (code === 'EACCES' || code === 'EPERM')
    throw new PluginFileError("This file or folder can't be read or changed", 403, { cause })
  throw new PluginFileError(`The file system refused this (${code})`, SYSTEM_STATUSES[code], { cause })
}
