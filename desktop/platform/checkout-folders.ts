import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { dataFolder } from '../../scripts/data-folder.mjs'
import type { Application } from './index.ts'

/** The repository, or the packaged application's code. */
export const ROOT = resolve(fileURLToPath(new URL('../..', import.meta.url)))

/** From a checkout every platform keeps everything in one data folder, so that all of them show the same projects. */
export function checkoutFolders(environment: Application['environment']): Application['folders'] {
  const data = dataFolder(ROOT, environment)
  return {
    root: ROOT,
    data,
    agent: join(data, 'agent'),
    logs: join(data, 'logs'),
    userData: join(data, 'shell'),
  }
}
