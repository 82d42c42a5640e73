import type { FastifyBaseLogger } from 'fastify'
import { VENDOR_PLUGINS, type VendorPlugin } from '../../media/migration/vendor-plugins.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { checkMediaMigrationPackage } from './package-check.ts'
import { recoveryKey } from './recovery-key.ts'
import type { ReviewedRelease } from './reviewed-releases.ts'

/** The person turns this one on: its built-in provider shares its name with the account's free requests. */
const LEFT_TO_THE_PERSON = 'brivalto/hyper3d'

interface Needs {
  dataDirectory: string
  plugins: PluginServices
  releases: readonly ReviewedRelease[]
  /** Whether a built-in provider has a key and hasn't moved to its plugin. */
  isInUse: (provider: string) => boolean
  isEnabled: (provider: string) => boolean
  log: Pick<FastifyBaseLogger, 'info' | 'warn'>
}

export type VendorPluginServices = ReturnType<typeof createVendorPlugins>

/** The official plugins of the built-in vendors, for as long as there are built-in connections. */
export function createVendorPlugins({ dataDirectory, plugins, releases, isInUse, isEnabled, log }: Needs) {
  /** Whether the next start can move the vendor to its plugin. */
  function isMoving({ plugin, providers }: VendorPlugin) {
    const [installed, ...others] = plugins.index.versions(plugin)
    return (
      plugin !== LEFT_TO_THE_PERSON &&
      others.length === 0 &&
      releases.some(({ id, version }) => id === plugin && version === installed?.version) &&
      providers.some(({ source }) => isInUse(source))
    )
  }

  return {
    /** Hides a plugin's provider until the start that brings it the built-in connection's key. */
    isWaiting(provider: string): boolean {
      const vendor = VENDOR_PLUGINS.find(({ providers }) =>
        providers.some(({ target }) => target === provider),
      )
      const field = vendor?.providers.find(({ target }) => target === provider)?.field
      if (!vendor || !field || !isMoving(vendor)) return false
      return !plugins.values.storedSecret(vendor.plugin, field).occupied
    },

    /** Turns on the plugins of the vendors that the person uses. The next start moves the settings to them. */
    async moveVendorsToPlugins(): Promise<void> {
      if (plugins.safeMode || releases.length === 0) return // the start needn't wait for the plugins
      await plugins.ready()
      for (const vendor of VENDOR_PLUGINS) {
        const { plugin } = vendor
        if (!isMoving(vendor) || plugins.grants.plugin(plugin)?.everyProject !== undefined) continue
        await plugins.setEveryProject(plugin, true).then(
          () =>
            log.info({ plugin }, "Turned on the vendor's plugin; its settings move to it at the next launch"),
          (err: unknown) => log.warn({ err, plugin }, "Could not turn on the vendor's plugin"),
        )
      }
    },

    /** For the 3D tasks that a built-in connection started before its vendor moved. */
    recoveryKey: recoveryKey({
      plugins,
      isEnabled,
      isReviewed: async (id) => !(await checkMediaMigrationPackage(dataDirectory, id, releases)).issue,
    }),
  }
}
