import { pluginApiIssue } from '#shared/plugins/manifest/compatibility.ts'
import { isOwnOrigin } from '#shared/plugins/market/preinstalled-plugins.ts'
import type { PluginOrigin } from '#shared/plugins/market/sources.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { isNewerPluginVersion } from '#shared/plugins/plugin-version.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import { updatesWithoutAsking } from '../../runtime/store/grant-strings.ts'
import { isStrictlyInside } from '../../runtime/store/package-folders.ts'
import type { DeclinedVersionStore } from './declined-versions.ts'
import { isSameSource, type PluginOriginStore } from './origins.ts'
import { PluginSourceError } from './source-error.ts'

// Installs that the person isn't asked about. They allow nothing and change no switch. All run in the adding queue.

export interface SourceStores {
  services: PluginServices
  origins: PluginOriginStore
  declined: DeclinedVersionStore
}

interface Offer {
  entry: PluginIndexEntry
  origin: PluginOrigin
  /** The caller's last check, under the package lock. */
  before?: () => void
}

/** Replaces the installed plugin if the new version needs no question; else `undefined`. */
export async function updateQuietlyFrom(stores: SourceStores, offer: Offer) {
  if (!(await quietUpdate(stores, offer))) return undefined
  return install(stores, offer, async () => {
    if (!(await quietUpdate(stores, offer)))
      throw new PluginSourceError('The plugin changed while its update was waiting')
  })
}

/** Installs a plugin that the application brings along. A copy in the store is the person's, and at most updated. */
export async function installSeed(stores: SourceStores, offer: Offer & { mayUpdate: boolean }) {
  const { services, origins } = stores
  const { entry, origin } = offer
  if (!isOwnOrigin(entry, origin)) throw new PluginSourceError(`Invalid preinstalled ${origin.type} identity`)
  const hasManagedCopy = () => services.index.versions(entry.id).some((other) => isManaged(services, other))
  if (hasManagedCopy()) return offer.mayUpdate ? updateQuietlyFrom(stores, offer) : undefined

  if (services.index.get(entry.id) && !services.index.get(entry.id, entry.version))
    throw new PluginSourceError(
      'Bundled relocation must keep its installed version; review a version update separately',
    )
  if (!(await origins.all(entry.id)).every((other) => isSameSource(other, origin)))
    throw new PluginSourceError('Preinstallation cannot reuse data from another plugin source')
  return install(stores, offer, () => {
    if (hasManagedCopy())
      throw new PluginSourceError('Plugin was installed while preinstallation was waiting')
  })
}

export function isManaged({ packagesDirectory }: PluginServices, { root }: PluginIndexEntry): boolean {
  return isStrictlyInside(root, packagesDirectory)
}

async function quietUpdate({ services, origins, declined }: SourceStores, { entry, origin }: Offer) {
  const installed = services.index.versions(entry.id)
  const isReplaced = (old: PluginIndexEntry) =>
    isNewerPluginVersion(entry.version, old.version) && isManaged(services, old)
  if (pluginApiIssue(entry.manifest) || installed.length === 0 || !installed.every(isReplaced)) return false
  // Only now, so that a damaged file troubles nothing but a real update.
  if (await declined.covers(entry, origin)) return false
  for (const old of installed) if (!isSameSource(await origins.get(old), origin)) return false
  const allowed = services.grants.plugin(entry.id)?.allowed ?? []
  return updatesWithoutAsking(entry.manifest, allowed, installed[0]!.manifest)
}

/** The origin is recorded before the package is placed, so that a crash leaves no package without one. */
async function install(
  { services, origins }: SourceStores,
  { entry, origin, before }: Offer,
  assertStillWanted: () => Promise<void> | void,
) {
  const earlier = await origins.get(entry)
  try {
    return await services.installation.installManaged(entry, {
      consent: false,
      async before() {
        await assertStillWanted()
        before?.()
        await origins.record(entry, origin)
      },
    })
  } catch (error) {
    const placed = services.index.get(entry.id, entry.version)
    if (!placed || !isManaged(services, placed)) await origins.record(entry, earlier)
    throw error
  }
}
