import { mkdtemp, readdir, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MAX_MEDIA_OUTPUT_BYTES } from '#shared/media/media-tools.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { MediaLimitError, OUTPUT_LIMIT } from './media-limits.ts'

/** Runs an operation in a new temporary folder, which is removed whatever the outcome. */
export async function withWorkFolder<Result>(
  prefix: string,
  operation: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), prefix))
  try {
    return await operation(folder)
  } finally {
    await removeFolder(folder)
  }
}

/** FFmpeg's pattern for the numbered frames of a folder; a "%" in the folder's own path is escaped. */
export function framePattern(folder: string, extension: string): string {
  return join(folder.replaceAll('%', '%%'), `frame-%06d.${extension}`)
}

export async function checkFolderSize(folder: string): Promise<void> {
  if (await isFolderTooLarge(folder)) throw temporaryFilesTooLarge()
}

export async function isFolderTooLarge(folder: string): Promise<boolean> {
  const files = await Promise.all((await readdir(folder)).map((name) => stat(join(folder, name))))
  return files.reduce((sum, { size }) => sum + size, 0) > MAX_MEDIA_OUTPUT_BYTES
}

export function temporaryFilesTooLarge(): MediaLimitError {
  return new MediaLimitError(`Media temporary files exceed ${OUTPUT_LIMIT}`)
}
