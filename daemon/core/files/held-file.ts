import { rename } from 'node:fs/promises'
import { basename } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { withCode } from '#shared/core/known-errors.ts'
import { watchedWrite } from './watched-writes.ts'

const RETRY_DELAYS = [20, 40, 80, 160, 320, 640]
const HELD_FILE_CODES = new Set(['EPERM', 'EBUSY', 'EACCES'])

/**
 * Moves or removes a file or folder, which Windows refuses while another program has it open. A virus scanner soon lets
 * go of it; if nobody does, the error names the file.
 */
export async function onceReleased<T>(
  name: string,
  change: () => Promise<T>,
  platform: NodeJS.Platform = process.platform,
): Promise<T> {
  if (platform !== 'win32') return change()
  for (const wait of RETRY_DELAYS) {
    try {
      return await change()
    } catch (error) {
      if (!isHeld(error)) throw error
      await delay(wait)
    }
  }
  return change().catch((error: unknown) => {
    throw isHeld(error) ? heldError(name, error) : error
  })
}

/** Renames a file or folder that the person knows by its old name. For a finished temporary one, use `replaceFile`. */
export function moveEntry(from: string, to: string): Promise<void> {
  const move = () => onceReleased(basename(from), () => rename(from, to))
  return watchedWrite(from, () => watchedWrite(to, move))
}

function isHeld(error: unknown) {
  return HELD_FILE_CODES.has((error as NodeJS.ErrnoException).code ?? '')
}

function heldError(name: string, cause: unknown) {
  const message = `“${name}” can't be changed. Close it in other programs, check that it isn't write-protected, and try again.`
  return withCode('file_held', new Error(message, { cause }), { name })
}
