import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { ifMissing } from '../../core/files/if-missing.ts'

/**
 * Removes the locks that a killed service has left beside the agent framework's files, such as `auth.json.lock`. The
 * framework would wait half a minute for one. Call it before the framework is used: the folder has one service at a time.
 */
export async function removeLeftLocks(agentDirectory: string): Promise<void> {
  const names = await readdir(agentDirectory).catch(ifMissing<string[]>([]))
  const locks = names.filter((name) => name.endsWith('.json.lock'))
  await Promise.all(locks.map((name) => rm(join(agentDirectory, name), { recursive: true, force: true })))
}
