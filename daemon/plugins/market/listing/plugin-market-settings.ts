/*
 * Holds the market's settings in memory, mirrored by one JSON file in the data directory. `load`
 * fills that state from disk, and the getters derive from it both what the market reads and what
 * the settings form shows. `set` turns the form's input into the stored shape, writes the file,
 * and only then replaces the state in memory. Input that breaks a rule is refused with a
 * `PluginMarketSettingsError` before anything is written. `load` has to finish before the first
 * `set`, because only `load` finds out that an existing file must not be overwritten.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import type { MarketSettingsInput } from '#shared/plugins/market/api.ts'
import { PLUGIN_MARKET_EXTRA_MAX, type MarketSettings } from '#shared/plugins/market/listing.ts'
import { PLUGIN_DOWNLOAD_SOURCES } from '#shared/plugins/plugin-sources.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { isMissing } from '../../../core/files/if-missing.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { isIndexUrl } from './market-source.ts'
import type { MarketDownloads, MarketSources } from './plugin-market.ts'

const ADDRESS_MAX_LENGTH = 500

/** A default is left out, so that it can change with the application. */
const Stored = Type.Object({
  version: Type.Literal(1),
  index: Type.Optional(Type.String()),
  extra: Type.Array(Type.String()),
  download: Type.Optional(Type.Enum(PLUGIN_DOWNLOAD_SOURCES)),
  proxy: Type.Optional(Type.String()),
})
type Stored = Type.Static<typeof Stored>
const checkStored = jsonCheck(Stored)

export class PluginMarketSettingsError extends Error {
  readonly statusCode = 400
}

/** The indexes that the person named, and where market plugins download from. */
export class PluginMarketSettingsStore {
  readonly defaultIndex: string | undefined
  #path: string
  #stored: Stored = { version: 1, extra: [] }
  #isUnreadable = false
  #saves = new KeyedQueue()

  constructor(dataDirectory: string, defaultIndex?: string) {
    this.#path = join(dataDirectory, 'plugin-market-sources.json')
    this.defaultIndex = defaultIndex
  }

  /** After a failure the defaults hold, and saving is refused until the next start. */
  async load(): Promise<void> {
    try {
      const { value } = checkStored(JSON.parse(await readFile(this.#path, 'utf8')))
      if (!value) throw new Error(`${this.#path} isn't a market settings file this version can read`)
      this.#stored = value
    } catch (error) {
      // No file yet is the normal first start: the defaults hold and saving stays allowed. Bad
      // JSON or a wrong shape goes on to the lines below.
      if (isMissing(error)) return
      this.#isUnreadable = true
      throw error
    }
  }

  get sources(): MarketSources {
    return { url: this.#stored.index ?? this.defaultIndex, extra: this.#stored.extra }
  }

  get downloads(): MarketDownloads {
    const { download = 'auto', proxy = '' } = this.#stored
    return { download, proxy }
  }

  get settings(): MarketSettings {
    const { url: index = '', extra = [] } = this.sources
    // `extra` is copied, so a caller that changes its list doesn't change the stored one.
    return { index, defaultIndex: this.defaultIndex ?? '', extra: [...extra], ...this.downloads }
  }

  /** Saves everything, or changes nothing. */
  set(input: MarketSettingsInput): Promise<MarketSettings> {
    return this.#saves.run(this.#path, async () => {
      if (this.#isUnreadable)
        refuse(`${this.#path} can't be read, so it isn't replaced. Move it away to start over.`)
      const stored = toStored(input, this.defaultIndex)
      await writeFileAtomic(this.#path, `${JSON.stringify(stored, null, 2)}\n`)
      // Comes after the write, so a failed write leaves the old settings in force.
      this.#stored = stored
      return this.settings
    })
  }
}

function toStored(input: MarketSettingsInput, defaultIndex: string | undefined): Stored {
  const main = input.index.trim() ? indexAddress(input.index.trim()) : defaultIndex
  const typed = input.extra.map((address) => address.trim()).filter(Boolean)
  // Duplicates are dropped after normalizing, so two spellings that differ only in the case of the
  // host count once towards the limit.
  const extra = [...new Set(typed.map(indexAddress))].filter((address) => address !== main)
  if (extra.length > PLUGIN_MARKET_EXTRA_MAX)
    refuse(`At most ${PLUGIN_MARKET_EXTRA_MAX} more indexes can be added`)

  const { prefix, problem } = proxyPrefix(input.proxy.trim())
  // The field shows only while "proxy" is chosen, so a hidden draft must not stop the save.
  if (problem && input.download === 'proxy') refuse(problem)
  // `JSON.stringify` omits the undefined fields, which is how a default stays out of the file. A
  // valid proxy is kept even while another source is chosen; an invalid draft is dropped.
  return {
    version: 1,
    index: main === defaultIndex ? undefined : main,
    extra,
    download: input.download === 'auto' ? undefined : input.download,
    proxy: prefix,
  }
}

function indexAddress(typed: string) {
  if (!isIndexUrl(typed)) refuse(`${typed} isn't an HTTPS address of an index.json`)
  const { href } = new URL(typed)
  // Measures the normalized address, which can be longer than the typed one: a space in the path
  // becomes `%20`, three characters for one.
  if (href.length > ADDRESS_MAX_LENGTH)
    refuse(`An index's address can be at most ${ADDRESS_MAX_LENGTH} characters`)
  return href
}

function proxyPrefix(typed: string): { prefix?: string; problem?: string } {
  if (!typed) return { problem: "Enter the proxy's address to download through it" }
  const url = URL.parse(typed)
  if (!url) return { problem: `${typed} isn't an HTTPS address` }
  // A sign-in, query or fragment is part of `href` but not of origin plus path, so any of them
  // makes the two differ.
  if (url.protocol !== 'https:' || url.href !== url.origin + url.pathname)
    return { problem: `${typed} isn't an HTTPS address without a sign-in or query` }
  // The market puts this directly before the GitHub address, so it must end in a slash. The added
  // slash counts: 500 characters without one become 501 and are refused.
  const prefix = url.href.endsWith('/') ? url.href : `${url.href}/`
  if (prefix.length <= ADDRESS_MAX_LENGTH) return { prefix }
  return { problem: `A proxy's address can be at most ${ADDRESS_MAX_LENGTH} characters` }
}

function refuse(message: string): never {
  throw new PluginMarketSettingsError(message)
}
