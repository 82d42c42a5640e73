import { execFile } from 'node:child_process'
import { glob, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { ifMissing } from '../../../core/files/if-missing.ts'

/** The page SDK of this checkout. Its scripts may not be built yet. */
export const SDK = fileURLToPath(new URL('../../../../packages/plugin-ui', import.meta.url))
/** The build writes this file last. */
const BUILT = 'ui/1/index.js'

/** The page SDK of this checkout, with its scripts built. */
export async function checkoutSdk(): Promise<string> {
  const sources = await Array.fromAsync(glob(['src/**/*.ts', 'build.ts'], { cwd: SDK }))
  const [built = 0, ...edited] = await Promise.all([BUILT, ...sources].map(modified))
  if (built > Math.max(...edited)) return SDK
  // In a process of its own: the service shouldn't keep the bundler in memory.
  const options = { env: { ELECTRON_RUN_AS_NODE: '1' }, windowsHide: true }
  await promisify(execFile)(process.execPath, [join(SDK, 'build.ts')], options)
  return SDK
}

async function modified(path: string) {
  return (await stat(join(SDK, path)).catch(ifMissing(undefined)))?.mtimeMs ?? 0
}
