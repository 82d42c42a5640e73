/*
 * Gives the settings move its access to the plugins' stored state without a running plugin
 * service. The check is bound to `dataDirectory`, while the values and the model choices are
 * opened in whichever directory the caller passes.
 */
import { join } from 'node:path'
import type { KeyProtection } from '../../core/settings/key-protection.ts'
import { SettingsWrites } from '../../core/settings/settings-writes.ts'
import type { PluginStores } from '../../media/migration/settings-plan.ts'
import { PluginMediaModelChoices } from '../media/models/choices.ts'
import { PluginValues } from '../runtime/store/values.ts'
import { checkMediaMigrationPackage } from './package-check.ts'
import type { ReviewedRelease } from './reviewed-releases.ts'

interface Needs {
  dataDirectory: string
  keyProtection: KeyProtection
  reviewedReleases: readonly ReviewedRelease[]
}

/** The plugins' settings for the move of a vendor, which comes before the plugins load. */
export function vendorPluginStores({ dataDirectory, keyProtection, reviewedReleases }: Needs): PluginStores {
  return {
    check: (id) => checkMediaMigrationPackage(dataDirectory, id, reviewedReleases),
    async values(directory) {
      const path = join(directory, 'plugin-store', 'configuration.json')
      // Each call builds a new store with its own write queue, and loads it before handing it
      // over, so callers needn't load it themselves.
      const values = new PluginValues(path, new SettingsWrites(), keyProtection)
      await values.load()
      return values
    },
    modelChoices: (directory) => new PluginMediaModelChoices(directory),
  }
}
