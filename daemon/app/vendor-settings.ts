import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { ifMissing } from '../core/files/if-missing.ts'
import type { KeyProtection } from '../core/settings/key-protection.ts'
import { MEDIA_VENDOR_IDS } from '../media/migration/media-vendors.ts'
import { NOTHING_MOVED, type MovedVendors } from '../media/migration/moved-selections.ts'
import type { ReviewedRelease } from '../plugins/vendors/reviewed-releases.ts'

/** Begins the names of every key file, journal and receipt, and of what a crash left of their writes. */
const VENDOR_FILE = /^\.?(?:minimax|seedance|elevenlabs|doubao|volcengine|meshy|tripo|hyper3d)/

interface Needs {
  dataDirectory: string
  keyProtection: KeyProtection
  reviewedReleases: readonly ReviewedRelease[]
  safeMode: boolean
}

/** Moves the built-in vendors' settings to their official plugins, before anything else reads them. */
export async function moveVendorSettings(needs: Needs): Promise<MovedVendors> {
  if (!(await mayHaveSettings(needs.dataDirectory))) return NOTHING_MOVED
  const [{ migrateMediaSettingsAtStartup }, { vendorPluginStores }] = await Promise.all([
    import('../media/migration/startup.ts'),
    import('../plugins/vendors/stores.ts'),
  ])
  const results = await migrateMediaSettingsAtStartup({
    ...needs,
    plugins: vendorPluginStores(needs),
    warn: (message, error) => console.warn(message, error),
  })
  for (const { id, status, reasons = [] } of results) {
    if (status === 'deferred') console.warn(id, 'settings migration deferred:', reasons.join(', '))
    if (status === 'migrated') console.info(id, 'settings migrated to the verified Beta plugin')
  }
  const moved = results.filter(({ status }) => status === 'migrated' || status === 'committed')
  return {
    media: MEDIA_VENDOR_IDS.filter((id) => moved.some((result) => result.id === id)),
    model3D: moved.flatMap(({ migration }) => migration ?? []),
  }
}

/** Most data folders have none, and then the start loads nothing of this. */
async function mayHaveSettings(dataDirectory: string) {
  const names = (path: string) => readdir(path).catch(ifMissing<string[]>([]))
  const [files, plugins] = await Promise.all([
    names(dataDirectory),
    // A key may also have been entered in a 3D vendor's plugin alone.
    names(join(dataDirectory, 'plugin-store', 'packages', 'brivalto')),
  ])
  return [...files, ...plugins].some((name) => VENDOR_FILE.test(name))
}
