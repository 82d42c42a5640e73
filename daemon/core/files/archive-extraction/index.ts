import { withCode } from '#shared/core/known-errors.ts'
import { Threads } from '../../threads.ts'
import type { ExtractionFailure, ExtractionLimits } from './entry-writer.ts'
import type { ExtractionWork, Refusable } from './thread.ts'

export type { ExtractionFailure } from './entry-writer.ts'

export interface ExtractionOptions extends ExtractionLimits {
  /** Makes the error that refuses the archive. */
  error: (reason: ExtractionFailure) => Error
  /** Selects ZIP entries by path. The others still count against the limits and are still checked. */
  include?: (path: string, entry: { size: number }) => boolean
  /** Gets the path of each link, which is left out. Without it, a link refuses the archive. */
  onLink?: (path: string) => void
}

/** The sentence for a refused archive that somebody chose or downloaded. */
export function archiveRefusal<E extends Error>(reason: ExtractionFailure, error: (message: string) => E): E {
  if (reason === 'too-large') return withCode('archive_oversized', error('This archive is too large.'))
  if (reason === 'invalid-zip' || reason === 'invalid-tar' || reason === 'unreadable') {
    const message = "This archive is damaged, or isn't of a supported kind. Download or pack it again."
    return withCode('archive_damaged', error(message))
  }
  const message = "This archive holds links or paths that can't be used. Pack it again without them."
  return withCode('archive_unsafe', error(message))
}

const threads = new Threads<ExtractionWork>(new URL('thread.ts', import.meta.url))

/** Unpacks a ZIP file into an empty folder. What a refused archive leaves there is the caller's to remove. */
export async function extractArchive(archive: string, folder: string, options: ExtractionOptions) {
  const { maxBytes, maxEntries, include = () => true, onLink } = options
  const request = { archive, maxBytes, maxEntries }
  const entries = accepted(await threads.run('readEntries', request), options)
  const chosen = new Set<number>()
  for (const [number, entry] of entries.entries()) {
    if (!include(entry.path, entry)) continue
    if (entry.isLink && onLink) onLink(entry.path)
    else chosen.add(number)
  }
  accepted(await threads.run('writeEntries', { ...request, folder, chosen }), options)
}

/** Unpacks a gzip-compressed tar file by the same rules. It is held in memory, so its limits should be small. */
export async function extractTarball(archive: string, folder: string, options: ExtractionOptions) {
  const { maxBytes, maxEntries, onLink } = options
  const request = { archive, maxBytes, maxEntries, folder, omitsLinks: onLink !== undefined }
  const links = accepted(await threads.run('writeTarball', request), options)
  for (const path of links) onLink?.(path)
}

function accepted<T>(answer: Refusable<T>, { error }: ExtractionOptions): T {
  if ('refused' in answer) throw error(answer.refused)
  return answer.result
}
