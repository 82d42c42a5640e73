import { resolve } from 'node:path'
import type { PluginPackageResult } from '#shared/plugins/plugin-package.ts'
import { Threads } from '../../core/threads.ts'
import type { PackageWork } from './thread.ts'

/** A thread takes longer to load the checks than a usual package takes to pass them, so a few requests share one. */
export const packageThreads = new Threads<PackageWork>(new URL('thread.ts', import.meta.url), {
  requestsEach: 16,
})

/**
 * Reads and checks an unpacked package. What is wrong with it is in the result; only a failure of the file system
 * throws, such as a missing root or a folder that can't be listed. `project` is for the copy that a project carries.
 */
export function indexPluginPackage(folder: string, { project = false } = {}): Promise<PluginPackageResult> {
  return packageThreads.run('index', { root: resolve(folder), project })
}

/** False also when the folder can't be read as a package. */
export async function matchesPluginPackageDigest(folder: string, digest: string): Promise<boolean> {
  return (await packageThreads.run('digest', folder).catch(() => undefined)) === digest
}
