import { mkdirSync, writeFileSync } from 'node:fs'
import { join, parse } from 'node:path'

/** So many may a page start by itself after each click or key in it. Without a limit it could fill the disk. */
export const MAX_UNASKED_DOWNLOADS = 10

/**
 * Creates an empty file for a download to replace: "a.zip", else "a (1).zip". The browser has made `name` safe.
 * Synchronous, because Electron wants the path before its event returns.
 */
export function reserveDownloadPath(folder: string, name: string): string {
  const { name: stem, ext } = parse(name || 'download')
  mkdirSync(folder, { recursive: true })
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy === 0 ? stem + ext : `${stem} (${copy})${ext}`)
    try {
      writeFileSync(path, '', { flag: 'wx' })
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
