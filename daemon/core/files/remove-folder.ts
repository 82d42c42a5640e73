import { rm } from 'node:fs/promises'

/** Retries, since Windows keeps a folder locked for a moment after a process that used it has ended. */
export function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
}
