/*
 * Serves the package work that runs on a thread: checking a package, hashing it and validating an
 * SVG.
 */
import type { PluginPackageResult } from '#shared/plugins/plugin-package.ts'
import { serveThread } from '../../core/threads.ts'
import { packageDigest, PluginPackageError, readPackage } from './read-package.ts'

// The checks load at first use: comparing a digest needs neither the manifest's schema nor a parser.

const work = {
  async index({ root, project }: { root: string; project: boolean }): Promise<PluginPackageResult> {
    const { checkPackage } = await import('./check-package.ts')
    try {
      return checkPackage(root, readPackage(root), project)
    } catch (error) {
      // A problem with the package is an answer, returned as an issue with its path. Other errors
      // are thrown on, so they aren't mistaken for a fault in the package.
      if (!(error instanceof PluginPackageError)) throw error
      return { ok: false, issues: [{ path: error.path, message: error.message }] }
    }
  },

  digest: (root: string) => packageDigest(readPackage(root)),

  async validateSvg(bytes: Uint8Array) {
    const { validatePluginSvg } = await import('./plugin-svg.ts')
    validatePluginSvg(bytes)
  },
}
export type PackageWork = typeof work

serveThread(work)
