import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'

export type ObjectType = 'blob' | 'tree' | 'commit'

/** An object is missing, doesn't inflate, doesn't hash to its id, or its content is malformed. */
export class DamagedObjectError extends Error {
  readonly oid: string

  constructor(oid: string, options?: ErrorOptions) {
    super(`Checkpoint object ${oid} is damaged`, options)
    this.name = 'DamagedObjectError'
    this.oid = oid
  }
}

/** A workspace file can't be read, as opposed to a failure of the store itself. */
export class SourceError extends Error {
  readonly code: string | undefined

  constructor(cause: unknown) {
    super(errorMessage(cause), { cause })
    this.name = 'SourceError'
    this.code = (cause as NodeJS.ErrnoException | undefined)?.code
  }
}

/** A file changed while it was being stored. */
export class FileChangedError extends Error {
  constructor(path: string) {
    super(`${path} changed while it was read`)
    this.name = 'FileChangedError'
  }
}

export class CheckpointFileTooLargeError extends Error {
  /** The first bytes, up to the limit. */
  readonly preview: Buffer

  constructor(preview: Buffer = Buffer.alloc(0)) {
    super('Checkpoint file is too large to display')
    this.name = 'CheckpointFileTooLargeError'
    this.preview = preview
  }
}

/** Wraps failures of an operation on a workspace file in `SourceError`, to tell them from failures of the store. */
export async function fromSource<T>(operation: Promise<T>): Promise<T> {
  try {
    return await operation
  } catch (error) {
    throw new SourceError(error)
  }
}

export function isObjectId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{40}$/.test(value)
}

/** An object's path. The id is validated first, since it may come from outside. */
export function objectPath(store: string, oid: string): string {
  if (!isObjectId(oid)) throw new Error('Not a checkpoint id')
  return join(store, 'objects', oid.slice(0, 2), oid.slice(2))
}

export function objectHeader(type: ObjectType, size: number): Buffer {
  return Buffer.from(`${type} ${size}\0`)
}

export function objectId(...parts: Uint8Array[]): string {
  const hash = createHash('sha1')
  for (const part of parts) hash.update(part)
  return hash.digest('hex')
}
