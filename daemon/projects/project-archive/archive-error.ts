import { PROJECT_ARCHIVE_MAX_BYTES, PROJECT_ARCHIVE_MAX_ENTRIES } from '#shared/projects/project-archive.ts'

/** A project archive that can't be made or taken. */
export class ProjectArchiveError extends Error {
  statusCode: number

  constructor(message: string, statusCode = 400) {
    super(message)
    this.statusCode = statusCode
  }
}

export interface ArchiveLimits {
  maxBytes: number
  maxEntries: number
}

/** One pair of limits for the upload, what it unpacks to, and an export: what is exported can be imported. */
export const DEFAULT_LIMITS: ArchiveLimits = {
  maxBytes: PROJECT_ARCHIVE_MAX_BYTES,
  maxEntries: PROJECT_ARCHIVE_MAX_ENTRIES,
}

/** A pass-through stream that fails once more than `maxBytes` have passed. */
export function countedBytes(maxBytes: number, tooLarge: () => Error) {
  return async function* (source: AsyncIterable<Uint8Array>) {
    let size = 0
    for await (const chunk of source) {
      size += chunk.length
      if (size > maxBytes) throw tooLarge()
      yield chunk
    }
  }
}
