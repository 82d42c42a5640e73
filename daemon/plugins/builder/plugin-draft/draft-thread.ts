import type { PluginPackageResult } from '#shared/plugins/plugin-package.ts'
import { serveThread } from '../../../core/threads.ts'
import { checkPackage } from '../../packages/check-package.ts'
import { MAX_PACKAGE_DEPTH, PluginPackageError, readPackage } from '../../packages/read-package.ts'
import { fingerprint, MAX_PLUGIN_DEPTH, validatePluginBundle, type DraftFiles } from './draft-files.ts'

const work = {
  files(root: string): DraftFiles {
    validatePluginBundle(root)
    return fingerprint(readPackage(root, MAX_PLUGIN_DEPTH))
  },

  /** The files are read once, so that the fingerprint is of the very package that was checked. */
  inspect(root: string): DraftFiles & { checked: PluginPackageResult } {
    const depth = validatePluginBundle(root)
    const files = readPackage(root, MAX_PLUGIN_DEPTH)
    const checked = depth > MAX_PACKAGE_DEPTH ? tooDeep(root) : checkPackage(root, files)
    return { ...fingerprint(files), checked }
  },
}
export type DraftWork = typeof work

/** What an install would say. */
function tooDeep(root: string): PluginPackageResult {
  try {
    return checkPackage(root, readPackage(root))
  } catch (error) {
    if (!(error instanceof PluginPackageError)) throw error
    return { ok: false, issues: [{ path: error.path, message: error.message }] }
  }
}

serveThread(work)
