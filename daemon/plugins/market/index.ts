/*
 * Wires up the plugin market: its indexes, installs, updates, preinstalled plugins and plugins in
 * development, all on top of the given PluginServices. The market, the sources and the detached
 * releases share one abortable `request`, so a single abort ends their downloads. Settings and
 * keys start with defaults and are replaced by `load`, after which the market works with the
 * stored values. `startUpdates` and `startDevelopment` begin background work that `close` waits
 * for or ends.
 */
import { join } from 'node:path'
import type { FastifyBaseLogger } from 'fastify'
import type { MarketSettingsInput } from '#shared/plugins/market/api.ts'
import type { PluginProvenance, PluginSource } from '#shared/plugins/market/sources.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { PLUGIN_INDEX_URL } from './listing/market-index.ts'
import { PluginMarketSettingsStore } from './listing/plugin-market-settings.ts'
import { PluginMarket } from './listing/plugin-market.ts'
import { marketRoutes } from './market-routes.ts'
import { PluginDevelopment } from './plugin-development.ts'
import { PreinstalledPluginManager } from './preinstalled/preinstalled-plugins.ts'
import { DetachedReleases } from './releases/detached-releases.ts'
import { MARKET_RELEASE_KEYS, readMarketKeys } from './releases/release-keys.ts'
import { DeclinedUnreadableError } from './sources/declined-versions.ts'
import { PluginSources } from './sources/plugin-sources.ts'
import { PluginUpdates } from './sources/plugin-updates.ts'
import { isManaged } from './sources/unasked-installs.ts'

export interface MarketOptions {
  dataDirectory: string
  /** In place of the build's default main index; empty for none. */
  indexUrl: string | undefined
  preinstalledDirectory: string | undefined
  /** Applies the network settings. */
  request: typeof fetch
}

interface Needs extends MarketOptions {
  services: PluginServices
  log: Pick<FastifyBaseLogger, 'info' | 'warn'>
}

export type MarketServices = ReturnType<typeof createMarketServices>

export function createMarketServices(needs: Needs) {
  // The default applies only when `indexUrl` is undefined. An empty one stays as it is, which is
  // how a caller turns the main index off.
  const { services, dataDirectory, log, indexUrl = PLUGIN_INDEX_URL } = needs
  const warn = (message: string) => (err: unknown) => log.warn({ err }, message)
  const directory = join(dataDirectory, 'plugin-store')
  const closing = new AbortController()
  // Joins the caller's signal with the closing one, so either can end the download and a timeout
  // set by the caller still works. After closing, the joined signal is already aborted and new
  // requests fail at once.
  const request: typeof fetch = (url, init) => {
    const signal = AbortSignal.any(init?.signal ? [init.signal, closing.signal] : [closing.signal])
    return needs.request(url, { ...init, signal })
  }
  // Replaced when `load` has read the full set. The functions that return it read the variable on
  // each call, since passing the value itself would pin the market to the first set.
  let keys = MARKET_RELEASE_KEYS
  let updating: Promise<void> | undefined

  const preinstalled = new PreinstalledPluginManager(needs.preinstalledDirectory, dataDirectory)
  const settings = new PluginMarketSettingsStore(dataDirectory, indexUrl || undefined)
  const market = new PluginMarket({ url: indexUrl, directory, keys: () => keys, fetch: request })
  const sources = new PluginSources({ services, directory, market, fetch: request })
  const updates = new PluginUpdates({ services, sources, market })
  const development = new PluginDevelopment(services, sources)
  // Trusts no key: the market's signature stands for a version only together with its index, which can block it.
  const releases = new DetachedReleases({ services, keys: {}, fetch: request })

  // Only a change without a folder can add or remove installed plugins for everyone, so changes in
  // one project do not restart the sync.
  services.onChange((folder) => folder === undefined && void development.sync().catch(() => {}))

  function applySettings() {
    market.setSources(settings.sources)
    market.setDownload(settings.downloads)
  }

  async function saveSettings(input: MarketSettingsInput) {
    // Saved before it is applied, so a failed write leaves the market on its former settings.
    const saved = await settings.set(input)
    applySettings()
    // An earlier check may rest on sources that have just been replaced.
    updates.forgetCheck()
    return saved
  }

  async function install(source: PluginSource, digest: string, locale?: string) {
    const entry = await sources.install(source, digest, locale)
    // Runs only once the install has succeeded, for files as well as for sources, so that updates
    // learn of each added entry.
    await updates.onAdded(entry)
    // An install from a folder under development resumes the watch on it, which other sources do
    // not need.
    if (source.type === 'directory' && source.development) await development.watchAgain(entry.id)
    return entry
  }

  async function installFile(bytes: Uint8Array, digest: string) {
    const entry = await sources.installFile(bytes, digest)
    await updates.onAdded(entry)
    return entry
  }

  async function updateQuietly() {
    const updated = await updates.updateQuietly((plugin, err) =>
      log.warn({ err, plugin }, 'Could not update a plugin by itself'),
    )
    const plugins = updated.map(({ id, version }) => `${id}@${version}`)
    if (plugins.length > 0) log.info({ plugins }, 'Updated plugins that ask for nothing new')
  }

  return {
    /** Ends with the service's downloads. */
    request,
    market,
    sources,
    updates,
    development,
    preinstalled,
    saveSettings,
    install,
    installFile,
    /** The build's and the person's, once loaded. */
    keys: () => keys,

    /** Reads only local files, and never fails. */
    async load() {
      // The first two reads turn their own failures into warnings and keep the defaults.
      // `preinstalled.load` has no such handler here, so it must not reject if this method is
      // never to fail.
      await Promise.all([
        settings.load().then(applySettings, warn("Could not load the plugin market's sources")),
        readMarketKeys(dataDirectory).then(
          (all) => (keys = all),
          warn("Could not load the plugin market's keys"),
        ),
        preinstalled.load(),
      ])
    },

    async seed() {
      for (const problem of await preinstalled.seed(services, sources)) log.warn(problem)
    },

    /** In the background, so a market that never answers adds nothing to the start. */
    startUpdates() {
      // The stored promise has its errors handled already, so `close` can await it without a
      // handler. It is undefined if updates never started, which is fine there too.
      updating = updateQuietly().catch(warn('Could not update the plugins'))
    },

    /** The folders may have changed while the application was closed. */
    startDevelopment() {
      development.sync({ refresh: true }).catch(warn('Could not watch the plugins in development'))
    },

    /** A request that waits for a slow download would keep the server from closing. */
    stopDownloads: () => closing.abort(),

    async close() {
      // Aborts before waiting, because an update in the middle of a slow download would otherwise
      // hold up the shutdown.
      closing.abort()
      await Promise.all([development.close(), updating])
    },

    forStore: {
      async provenance(entry: PluginIndexEntry): Promise<PluginProvenance> {
        const { id, version, digest } = entry
        const seeded = isManaged(services, entry) ? preinstalled.origin(id, version, digest) : undefined
        // The origin recorded at an install wins. What is known from preinstalling serves only
        // when there is no record.
        const origin = (await sources.origin(id, version)) ?? seeded
        const developmentError = origin?.type === 'development' ? development.error(id) : undefined
        // `seeded && true` gives true or undefined, so the origin itself does not end up in the
        // flag.
        return { preinstalled: seeded && true, origin, developmentError }
      },
      decline: (id: string, version: string) =>
        sources.decline(id, version).catch((err: unknown) => {
          // Only an unreadable record of declined versions is tolerated, with a warning, so that
          // the removal can go on. Other errors still reach the caller.
          if (!(err instanceof DeclinedUnreadableError)) throw err
          log.warn({ err, plugin: id }, 'Could not record a removed plugin version')
        }),
      markRemoved: (id: string) => preinstalled.markRemoved(id),
    },

    routes(server: HttpServer) {
      // Hides the outer `services`: inside this method the name means the market's parts, not
      // PluginServices.
      const services = { market, sources, updates, releases, saveSettings, install, installFile }
      marketRoutes(server, { ...services, settings: () => settings.settings })
    },
  }
}
