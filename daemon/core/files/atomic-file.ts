import { randomUUID } from 'node:crypto'
import { glob, mkdir, open, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { onceReleased } from './held-file.ts'
import { ifMissing } from './if-missing.ts'
import { watchedWrite } from './watched-writes.ts'

/** A name takes 255 bytes at most, and a character up to three. */
const KEPT_NAME_LENGTH = 60
const TEMPORARY_NAME = /[.-][\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.tmp$/

interface WriteOptions {
  mode?: number
  temporary?: string
  /** Runs once the data is on the disk, just before the move. When it throws, the old file stays. */
  beforeReplace?: () => Promise<unknown>
}

/**
 * Replaces a file whole or not at all, also over a power cut: the data is on the disk before the old file goes.
 * Missing folders are made.
 */
export async function writeFileAtomic(
  path: string,
  data: string | Uint8Array,
  { mode = 0o600, temporary = pathBeside(path, 'tmp'), beforeReplace }: WriteOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  try {
    const file = await open(temporary, 'wx', mode)
    try {
      await file.writeFile(data)
      await file.sync()
    } finally {
      await file.close()
    }
    await beforeReplace?.()
    await replaceFile(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

/** Moves a finished temporary file or folder to its place. */
export function replaceFile(temporary: string, destination: string): Promise<void> {
  return watchedWrite(destination, () =>
    onceReleased(basename(destination), () => rename(temporary, destination)),
  )
}

/** Whether a name is that of a file which an atomic write has yet to put in place. */
export function isHalfWritten(name: string): boolean {
  return TEMPORARY_NAME.test(name)
}

/** A unique temporary path beside a file, for its replacement or its backup. */
export function pathBeside(path: string, ending: string): string {
  return join(dirname(path), `${basename(path).slice(0, KEPT_NAME_LENGTH)}.${randomUUID()}.${ending}`)
}

/**
 * Removes the temporary files and folders that match the glob patterns and whose writes ended with an earlier run of the
 * service.
 */
export async function removeCutOffWrites(
  folder: string,
  patterns: string[],
  exclude: string[],
): Promise<void> {
  for await (const name of glob(patterns, { cwd: folder, exclude })) {
    const path = join(folder, name)
    const status = isHalfWritten(name) ? await stat(path).catch(ifMissing(undefined)) : undefined
    if (status && status.mtimeMs < performance.timeOrigin) await rm(path, { recursive: true, force: true })
  }
}
