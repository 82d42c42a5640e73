import { join } from 'node:path'
import { sniffImageType } from '#shared/core/image-type.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { ownEntry } from '#shared/core/record.ts'
import { PLUGIN_SCREENSHOT_MAX_BYTES } from '#shared/plugins/manifest/index.ts'
import { PLUGIN_MARKET_EXTRA_MAX, type MarketListing } from '#shared/plugins/market/listing.ts'
import type { GitHubOrigin } from '#shared/plugins/market/sources.ts'
import { PLUGIN_ICON_MEDIA_TYPES } from '#shared/plugins/plugin-icon.ts'
import { PLUGIN_ICON_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { pluginDownloadOrder, type PluginDownloadSource } from '#shared/plugins/plugin-sources.ts'
import { imageOf, validatePluginIconImage, type PluginImage } from '../../packages/plugin-icons.ts'
import { PluginReleaseError, verifyReleaseSignature, type Release } from '../releases/plugin-releases.ts'
import type { ReleaseKeys } from '../releases/release-keys.ts'
import { avatarAccount, avatarAddress } from '../sources/github.ts'
import { blockedVersions, listedPlugins } from './listed-plugins.ts'
import {
  blockReason,
  isMarketIndex,
  listedVersion,
  rejectionReasons,
  type InstallableVersion,
  type MarketIndex,
} from './market-index.ts'
import {
  indexCopyFile,
  indexImage,
  isIndexUrl,
  MarketSource,
  readFromMarket,
  REFRESH_MS,
} from './market-source.ts'

const AVATAR_MAX_BYTES = 256 * 1024
/** The icons of one screen of cards, and the screenshots of a few plugins. */
const IMAGE_CACHE_LIMIT = 128

export class PluginMarketError extends Error {
  readonly statusCode = 400
}

/** A version whose signature has been checked. */
export interface MarketRelease {
  release: Release
  /** In the order to try. */
  urls: string[]
  origin: GitHubOrigin
}

export interface MarketSources {
  /** The main index. Without one the market is off. */
  url?: string
  extra?: readonly string[]
}

export interface MarketDownloads {
  download: PluginDownloadSource
  proxy: string
}

interface PluginMarketOptions extends MarketSources {
  /** For the copies of the indexes. */
  directory: string
  keys: () => ReleaseKeys
  fetch: typeof fetch
  now?: () => number
  timeZone?: string
}

/** The indexes decide what is offered or blocked, the main one first. Only a signature decides what is genuine. */
export class PluginMarket {
  #options: PluginMarketOptions
  #now: () => number
  #sources: MarketSource<MarketIndex>[] = []
  #images = new Map<string, Promise<PluginImage>>()
  #downloads: MarketDownloads = { download: 'auto', proxy: '' }

  constructor(options: PluginMarketOptions) {
    this.#options = options
    this.#now = options.now ?? Date.now
    // The copy's former name. Legacy: before beta.5.8.
    this.setSources(options, join(options.directory, 'market-index.json'))
  }

  /** An address that stays keeps what was read from it. */
  setSources({ url: main, extra = [] }: MarketSources, legacy?: string) {
    const { directory, fetch } = this.#options
    const read = (url: string, maxBytes: number) => readFromMarket(fetch, url, { maxBytes })
    const create = (url: string) =>
      new MarketSource({
        url,
        file: indexCopyFile(directory, url),
        network: { read, now: this.#now },
        legacy: url === main ? legacy : undefined,
        valid: isMarketIndex,
      })
    const further = extra.filter(isIndexUrl).slice(0, PLUGIN_MARKET_EXTRA_MAX)
    const urls = new Set(main && isIndexUrl(main) ? [main, ...further] : [])
    this.#sources = Array.from(urls, (url) => this.#sources.find((old) => old.url === url) ?? create(url))
    this.#images.clear()
  }

  setDownload(settings: MarketDownloads) {
    this.#downloads = settings
  }

  /** Shows the last copy at once while a due read runs. Never fails. */
  async listing(locale?: string): Promise<MarketListing> {
    if (this.#sources.length === 0) return { status: 'off', plugins: [], blocked: [] }
    const read = await Promise.all(
      this.#sources.map(async (source) => ({ source, index: await source.current() })),
    )
    const indexes = read.flatMap(({ source: { url }, index }, place) =>
      index ? [{ url, index, main: place === 0 }] : [],
    )
    const sources = read.map(({ source: { url, stale }, index }) => {
      if (!index) return { url, status: 'unavailable' as const }
      return { url, status: stale ? ('stale' as const) : ('ready' as const) }
    })
    return {
      status: sources[0]!.status,
      plugins: listedPlugins(indexes, interfaceLocale(locale), this.#now()),
      blocked: indexes.flatMap(({ index }) => blockedVersions(index)),
      sources,
    }
  }

  /** Waits for the reads that are due. Right after a start, `listing` would show the previous run's copy. */
  async catchUp(): Promise<void> {
    await Promise.all(this.#sources.map((source) => source.fresh(REFRESH_MS)))
  }

  /** Only a file that the index at `from`, or the main one, names in this role. */
  async image(file: string, role: 'icon' | 'screenshot', from?: string): Promise<PluginImage | undefined> {
    const source = from === undefined ? this.#sources[0] : this.#sources.find(({ url }) => url === from)
    const index = await source?.current()
    const url = source && indexImage(source.url, file)
    const isNamed = index?.versions.some(({ plugin }) =>
      role === 'icon' ? plugin?.icon === file : plugin?.screenshots?.some(({ path }) => path === file),
    )
    if (!url || !isNamed) return undefined
    if (role === 'screenshot')
      return this.#image(`screenshot:${url}`, { url, maxBytes: PLUGIN_SCREENSHOT_MAX_BYTES }, rasterImage)

    const type = ownEntry(PLUGIN_ICON_MEDIA_TYPES, file.split('.').at(-1)!.toLowerCase())
    if (!type) return undefined
    const check = (bytes: Buffer) => validatePluginIconImage(bytes, type)
    return this.#image(`icon:${url}`, { url, maxBytes: PLUGIN_ICON_MAX_BYTES }, check)
  }

  /** Only of a GitHub account that the main index names. */
  async avatar(id: string): Promise<PluginImage | undefined> {
    const index = await this.#sources[0]?.current()
    const isNamed = Object.values(index?.repositories ?? {}).some(
      ({ avatar }) => avatarAccount(avatar) === id,
    )
    if (!isNamed) return undefined
    return this.#image(`avatar:${id}`, { url: avatarAddress(id), maxBytes: AVATAR_MAX_BYTES }, rasterImage)
  }

  /** The first index that offers or refuses the version decides. */
  async release(id: string, version: string, locale?: string): Promise<MarketRelease | undefined> {
    for (const [place, source] of this.#sources.entries()) {
      const main = place === 0
      const index = await source.current()
      if (!index && main) return undefined // it may have blocked what a further index offers
      if (!index) continue

      const reasons = rejectionReasons(index, { id, version })
      const block = blockReason(reasons)
      if (block !== undefined) throw new PluginMarketError(`${id} ${version} was blocked: ${block}`)
      if (reasons) throw new PluginMarketError(`${id} ${version} can't be added: ${reasons[0]}`)
      const entry = listedVersion(index, { id, version }, main)
      if (entry) return this.#vouch(entry, locale)
    }
    return undefined
  }

  /** For an install that nobody is asked about: every index was read just now, and none objects. */
  async vouchedRelease(id: string, version: string): Promise<MarketRelease | undefined> {
    const indexes = await Promise.all(
      this.#sources.map(async (source) => ((await source.fresh()) ? source.current() : undefined)),
    )
    if (!indexes.every((index) => index !== undefined)) return undefined
    for (const index of indexes) {
      const reason = rejectionReasons(index, { id, version })?.[0]?.replace(/^blocked: /, 'blocked, ')
      if (reason !== undefined) throw new PluginMarketError(`${id} ${version} can't be added: ${reason}`)
    }
    const entry = indexes[0] && listedVersion(indexes[0], { id, version }, true)
    return entry && this.#vouch(entry)
  }

  #vouch(entry: InstallableVersion, language?: string): MarketRelease {
    const { id, version, url, size, sha256, key, signature } = entry.release
    const release = { id, version, url, size, sha256, key, signature }
    try {
      verifyReleaseSignature(release, this.#options.keys())
    } catch (cause) {
      if (!(cause instanceof PluginReleaseError)) throw cause
      throw new PluginMarketError(`${cause.message}, so it can't be added.`, { cause })
    }
    const { github = '', repository, commit, tag } = entry
    const { download, proxy } = this.#downloads
    const { timeZone = new Intl.DateTimeFormat().resolvedOptions().timeZone } = this.#options
    const addresses = { mirror: url, github, proxy: proxy + github }
    const order = pluginDownloadOrder(download, { isOnGitHub: github !== '', language, timeZone })
    return {
      release,
      urls: order.map((from) => addresses[from]),
      origin: { type: 'github', repository, commit, release: tag },
    }
  }

  /** Files are named by their contents, so one read serves the whole run. */
  #image(
    key: string,
    { url, maxBytes }: { url: string; maxBytes: number },
    check: (bytes: Buffer) => PluginImage | Promise<PluginImage>,
  ) {
    const cached = this.#images.get(key)
    if (cached) return cached
    const read = readFromMarket(this.#options.fetch, url, { maxBytes, redirect: 'error' }).then(check)
    this.#images.set(key, read)
    read.catch(() => this.#images.get(key) === read && this.#images.delete(key))
    if (this.#images.size > IMAGE_CACHE_LIMIT) this.#images.delete(this.#images.keys().next().value!)
    return read
  }
}

function rasterImage(bytes: Buffer): PluginImage {
  const mediaType = sniffImageType(bytes)
  if (!mediaType) throw new Error("The image isn't a PNG, JPEG or WebP")
  return imageOf(bytes, mediaType)
}
