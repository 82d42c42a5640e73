/*
 * Makes folders for tests, empty or filled from a map of paths, and removes them through
 * `onTestFinished`, so both functions must be called while a test runs.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'

/** An empty folder that goes with the test. */
export async function temporaryFolder(): Promise<string> {
  // Where the system's temporary folder is a link, as on macOS, the resolved path equals the one
  // that other programs report.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'brivalto-test-')))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }))
  return folder
}

/** Contents by relative path. An object is written as JSON. */
export type Files = Record<string, string | Uint8Array | object>

export async function folderWith(files: Files): Promise<string> {
  const folder = await temporaryFolder()
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    const isRaw = typeof content === 'string' || content instanceof Uint8Array
    await writeFile(join(folder, path), isRaw ? content : JSON.stringify(content))
  }
  return folder
}
