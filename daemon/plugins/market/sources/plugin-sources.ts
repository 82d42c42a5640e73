import { join } from 'node:path'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { isAppWidePlugin } from '#shared/plugins/manifest/index.ts'
import type { PluginOrigin, PluginSource, PluginSourcePreview } from '#shared/plugins/market/sources.ts'
import { pluginAdds, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { localizer } from '../../runtime/contributions/views.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import { capabilityGrants } from '../../runtime/store/grant-strings.ts'
import { PluginMarketError, type PluginMarket } from '../listing/plugin-market.ts'
import { DeclinedVersionStore } from './declined-versions.ts'
import {
  fromFolder,
  fromGitHub,
  fromRelease,
  fromUpload,
  withPackage,
  type CheckedPackage,
  type Fetcher,
} from './fetched-package.ts'
import { GitHubLookups } from './github.ts'
import { isSameSource, PluginOriginStore, sourceName } from './origins.ts'
import { PluginSourceError } from './source-error.ts'
import { installSeed, updateQuietlyFrom, type SourceStores } from './unasked-installs.ts'

interface Needs {
  services: PluginServices
  /** The plugin store's folder. */
  directory: string
  market: PluginMarket
  fetch: typeof fetch
}

/** Reviewing and adding are two requests. The add fetches the package again and refuses any but the reviewed digest. */
export class PluginSources {
  readonly github: GitHubLookups
  #needs: Needs
  #stores: SourceStores
  /** Taken before the store's package lock. */
  #adding = new KeyedQueue()

  constructor(needs: Needs) {
    this.#needs = needs
    this.github = new GitHubLookups(needs.fetch)
    this.#stores = {
      services: needs.services,
      origins: new PluginOriginStore(join(needs.directory, 'origins.json')),
      declined: new DeclinedVersionStore(join(needs.directory, 'declined-updates.json')),
    }
  }

  async inspect(source: PluginSource, locale?: string): Promise<PluginSourcePreview> {
    return this.#read(await this.#fetcher(source, locale), (checked) => this.#preview(checked, locale))
  }

  async install(source: PluginSource, digest: string, locale?: string): Promise<PluginIndexEntry> {
    return this.#read(await this.#fetcher(source, locale), (checked) => this.#add(checked, digest))
  }

  inspectFile(bytes: Uint8Array, locale?: string): Promise<PluginSourcePreview> {
    return this.#read(fromUpload(bytes), (checked) => this.#preview(checked, locale))
  }

  installFile(bytes: Uint8Array, digest: string): Promise<PluginIndexEntry> {
    return this.#read(fromUpload(bytes), (checked) => this.#add(checked, digest))
  }

  origin(id: string, version: string): Promise<PluginOrigin | undefined> {
    return this.#stores.origins.get({ id, version })
  }

  /** Records that the person removed this version. */
  async decline(id: string, version: string): Promise<void> {
    await this.#stores.declined.add({ id, version }, await this.origin(id, version))
  }

  /** Installs a market version if it needs nothing from the person; else `undefined`. */
  async updateQuietly(id: string, version: string): Promise<PluginIndexEntry | undefined> {
    const vouched = await this.#needs.market.vouchedRelease(id, version)
    if (!vouched || (await this.#stores.declined.covers({ id, version }, vouched.origin))) return undefined
    return this.#read(fromRelease(vouched, this.#needs.fetch), ({ entry }) =>
      this.#queued(() => updateQuietlyFrom(this.#stores, { entry, origin: vouched.origin })),
    )
  }

  /** Takes the indexed package's folder. `mayUpdate`: the installed copy is an earlier seed that the person kept. */
  installPreinstalled(
    entry: PluginIndexEntry,
    origin: PluginOrigin,
    { before, mayUpdate = false }: { before?: () => void; mayUpdate?: boolean } = {},
  ): Promise<PluginIndexEntry | undefined> {
    return this.#queued(async () => {
      await this.#needs.services.ready()
      return installSeed(this.#stores, { entry, origin, before, mayUpdate })
    })
  }

  /** By plugin id. */
  async developmentFolders(): Promise<Map<string, string>> {
    const { services, origins } = this.#stores
    await services.ready()
    const folders = new Map<string, string>()
    for (const entry of services.index.entries()) {
      const origin = await origins.get(entry)
      if (origin?.type === 'development') folders.set(entry.id, origin.folder)
    }
    return folders
  }

  /**
   * Adds a plugin's development folder again, and says whether the package changed. Nobody reviews it, and a pulled
   * commit may ask for anything, so it is allowed nothing new and no switch changes.
   */
  async refreshDevelopment(id: string): Promise<boolean> {
    const path = (await this.developmentFolders()).get(id)
    if (path === undefined) throw new PluginSourceError(`${id} isn't in development.`)
    return this.#read(fromFolder({ type: 'directory', path, development: true }), async (checked) => {
      const { entry } = checked
      if (entry.id !== id)
        throw new PluginSourceError(
          `The folder now holds ${entry.id}, not ${id}. Uninstall ${id} to develop another plugin.`,
        )
      const before = async () => {
        if ((await this.developmentFolders()).get(id) !== path)
          throw new PluginSourceError(`${id} isn't in development from ${path} anymore.`)
        await this.#join(checked)
      }
      return this.#queued(async () => {
        if (this.#installedCopy(entry)) return false
        await this.#needs.services.installation.installManaged(entry, { consent: false, before })
        return true
      })
    })
  }

  async #fetcher(source: PluginSource, locale: string | undefined): Promise<Fetcher> {
    if (source.type === 'directory') return fromFolder(source)
    if (source.type === 'github') return fromGitHub(source, this.github)
    const { id, version } = source
    const vouched = await this.#needs.market.release(id, version, locale).catch((cause: unknown) => {
      throw cause instanceof PluginMarketError ? new PluginSourceError(cause.message, { cause }) : cause
    })
    if (!vouched) throw new PluginSourceError(`${id} ${version} isn't on the plugin market any more.`)
    return fromRelease(vouched, this.#needs.fetch)
  }

  async #read<Result>(fetcher: Fetcher, work: (checked: CheckedPackage) => Promise<Result>) {
    await this.#needs.services.ready()
    return withPackage(fetcher, work)
  }

  async #preview(checked: CheckedPackage, locale: string | undefined): Promise<PluginSourcePreview> {
    await this.#assertCanJoin(checked)
    const { index, grants } = this.#needs.services
    const { entry, source, origin } = checked
    const { id, manifest } = entry
    const text = localizer(entry, interfaceLocale(locale))
    const installedVersions = index.versions(id).map(({ version }) => version)
    return {
      ...(source && { source }),
      digest: entry.digest,
      id,
      version: entry.version,
      displayName: text(manifest.displayName),
      description: text(manifest.description),
      appWide: isAppWidePlugin(manifest),
      ...(manifest.activation && { activation: manifest.activation }),
      asks: capabilityGrants(manifest),
      adds: pluginAdds(entry, text),
      settings: manifest.configuration !== undefined,
      installedVersions,
      ...(installedVersions.length > 0 && { newAsks: grants.missing(entry) }),
      ...(origin && { origin }),
    }
  }

  async #add(checked: CheckedPackage, digest: string) {
    const { services, declined } = this.#stores
    const { entry, origin } = checked
    if (entry.digest !== digest)
      throw new PluginSourceError('This package changed after you reviewed it. Review it again.')
    return this.#queued(async () => {
      const installed = this.#installedCopy(entry)
      if (installed) {
        await this.#assertCanJoin(checked)
        // A refresh installed this without allowing what it asks for. Now the person has reviewed that.
        if (origin?.type === 'development' && services.grants.missing(entry).length > 0)
          await services.consent(entry.id, capabilityGrants(entry.manifest))
        return installed
      }
      const added = await services.installation.installAdded(entry, () => this.#join(checked), origin)
      await declined.forgetDeclinedUpTo(entry, origin).catch(() => {}) // only holds back an automatic update
      return added
    })
  }

  /** Runs under the package lock, just before the package is placed. */
  async #join(checked: CheckedPackage) {
    const { services, origins } = this.#stores
    const { entry, origin } = checked
    await this.#assertCanJoin(checked)
    if (services.index.get(entry.id)) return origins.record(entry, origin)

    const earlier = await origins.all(entry.id)
    const keepsData = earlier.length > 0 && earlier.every((other) => isSameSource(other, origin))
    if (!keepsData) await services.installation.forgetKeptData(entry.id)
    await origins.startOver(entry, origin)
  }

  async #assertCanJoin({ entry, origin }: CheckedPackage) {
    const { services, origins } = this.#stores
    const { id, version } = entry
    await origins.all(id) // a damaged file refuses the review already, not only the add
    // A development folder keeps changing, so equal contents prove nothing and it may replace its own version.
    const isFixed = origin?.type !== 'development'
    if (isFixed && this.#installedCopy(entry)) return

    for (const installed of services.index.versions(id)) {
      const from = await origins.get(installed)
      if (isSameSource(from, origin)) continue
      throw new PluginSourceError(
        `${id} is already installed from ${sourceName(from)}. Its approvals and settings stay with that source, so uninstall it first to add it from here.`,
      )
    }
    if (isFixed && services.index.get(id, version))
      throw new PluginSourceError(
        `Version ${version} of ${id} is already installed with different contents. A new release needs a new version.`,
      )
  }

  #installedCopy({ id, version, digest }: PluginIndexEntry) {
    const installed = this.#needs.services.index.get(id, version)
    return installed?.digest === digest ? installed : undefined
  }

  #queued<Result>(change: () => Promise<Result>) {
    return this.#adding.run('adding', change)
  }
}
