/*
 * Installs a plugin from a signed release record alone, and finds updates in a catalog of such
 * records. A record passes the schema, version and signature checks before anything is downloaded.
 * The archive then goes through a staging folder, is unpacked and indexed, and reaches the
 * installation only if it names the same id and version as the record. The catalog functions only
 * read: they validate the data and compare versions with the installed plugins, without checking
 * signatures.
 */
import { mkdir } from 'node:fs/promises'
import Type from 'typebox'
import { Compile } from 'typebox/compile'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { isNewerPluginVersion, isPluginVersion } from '#shared/plugins/plugin-version.ts'
import { removeFolder } from '../../../core/files/remove-folder.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import type { PluginIndex } from '../../packages/plugin-index.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import { firstIssues, stagingFolder } from '../../runtime/store/package-folders.ts'
import {
  downloadRelease,
  PluginReleaseError,
  Release,
  unpackRelease,
  verifyReleaseSignature,
} from './plugin-releases.ts'
import type { ReleaseKeys } from './release-keys.ts'

/**
 * The limits refuse a catalog instead of cutting it short: a plugin with 201 releases makes the
 * whole catalog invalid. Unknown fields are refused inside a plugin or a release, but not at the
 * top level.
 */
const Catalog = Type.Object({
  schema: Type.Literal(1),
  plugins: Type.Array(
    Type.Object(
      { id: Type.String(), releases: Type.Array(Release, { maxItems: 200 }) },
      { additionalProperties: false },
    ),
    { maxItems: 5000 },
  ),
})
export type PluginCatalog = Type.Static<typeof Catalog>

interface Needs {
  services: Pick<PluginServices, 'ready' | 'index' | 'installation' | 'packagesDirectory'>
  keys: ReleaseKeys
  fetch: typeof fetch
}

/** Installs signed records that come without an index. They have no origin, so they never replace a plugin. */
export class DetachedReleases {
  #needs: Needs
  /**
   * Keyed by id@version. An entry goes away when its install settles, so a failed one can be tried
   * again.
   */
  #inFlight = new Map<string, Promise<PluginIndexEntry>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Allows the plugin nothing. Overlapping calls for one version share one download. */
  async installRelease(value: unknown, signal?: AbortSignal): Promise<PluginIndexEntry> {
    const release = checked(Release, value, 'The release')
    if (!isPluginVersion(release.version))
      throw new PluginReleaseError(`${String(release.version)} isn't a version`)
    // Each caller's record is verified before the lookup below, so a badly signed record can't
    // join an install that is already running.
    verifyReleaseSignature(release, this.#needs.keys)
    const key = `${release.id}@${release.version}`
    // Nothing awaits between this lookup and the set, so two overlapping calls can't both miss. A
    // joining call shares the first call's download, which follows the first call's signal.
    const install =
      this.#inFlight.get(key) ?? this.#install(release, signal).finally(() => this.#inFlight.delete(key))
    this.#inFlight.set(key, install)
    return install
  }

  async #install(release: Release, signal?: AbortSignal) {
    const { services, fetch } = this.#needs
    const { id, version, url, size } = release
    await services.ready()
    // The exact version is already there, so its entry is the answer and nothing is fetched.
    const installed = services.index.get(id, version)
    if (installed) return installed

    const folder = stagingFolder(services.packagesDirectory)
    // The archive lies beside the staging folder and not in it, because unpackRelease needs the
    // folder empty. Both therefore need their own removal at the end.
    const archive = `${folder}.zip`
    await mkdir(folder, { recursive: true })
    try {
      // The record's size caps the transfer, so an oversized answer is cut off early. A short one
      // is caught by the size check in unpackRelease.
      const download = (file: string) => downloadRelease(url, file, { maxBytes: size, fetch, signal })
      const entry = await releasedPackage(
        release,
        await unpackRelease(release, { archive, folder, download }),
      )
      // Looks for the id in any version, where the check at the start looked for this version
      // only. It is handed to the installation because another install of the id may have finished
      // during the download.
      const before = () => {
        if (services.index.get(id))
          throw new PluginReleaseError(`${id} is already installed. Update it from its original source.`)
      }
      return await services.installation.installManaged(entry, { consent: false, before })
    } finally {
      await Promise.all([removeFolder(folder), removeFolder(archive)])
    }
  }
}

/**
 * The signature covers the record's id and version, so the package has to claim the same ones
 * itself. Otherwise a record for one plugin could install another.
 */
async function releasedPackage({ id, version }: Release, root: string) {
  const result = await indexPluginPackage(root)
  if (!result.ok)
    throw new PluginReleaseError(`${id} ${version} isn't a valid plugin: ${firstIssues(result.issues)}`)
  const { entry } = result
  if (entry.id === id && entry.version === version) return entry
  throw new PluginReleaseError(
    `The package is ${entry.id} ${entry.version}, not the ${id} ${version} its release names`,
  )
}

export function readCatalog(value: unknown): PluginCatalog {
  return checked(Catalog, value, 'The plugin catalog')
}

/** The newest release of each installed plugin that has a newer one. */
export function availableUpdates({ plugins }: PluginCatalog, index: Pick<PluginIndex, 'get'>): Release[] {
  // The order of the releases doesn't matter. With 1.2.0 installed and 1.1.0, 1.4.0 and 1.3.0
  // listed, 1.1.0 fails against the installed version, 1.4.0 becomes the newest, and 1.3.0 fails
  // against that. A plugin that has nothing newer adds nothing to the result.
  return plugins.flatMap(({ id, releases }) => {
    const installed = index.get(id)
    if (!installed) return []
    let newest: Release | undefined
    for (const release of releases)
      if (release.id === id && isNewerPluginVersion(release.version, (newest ?? installed).version))
        newest = release
    return newest ?? []
  })
}

function checked<Schema extends Type.TSchema>(schema: Schema, value: unknown, name: string) {
  const errors = Compile(schema).Errors(value)
  // The value comes back as it is, neither copied nor converted; the cast rests on the empty error
  // list.
  if (errors.length === 0) return value as Type.Static<Schema>
  // A problem with the value as a whole has an empty path, which is shown as "/".
  const issues = errors.map(({ instancePath, message }) => ({ path: instancePath || '/', message }))
  throw new PluginReleaseError(`${name} is invalid: ${firstIssues(issues)}`)
}
