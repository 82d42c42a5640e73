/*
 * Serves the Skills market from a signed index: what it lists, the pictures it shows and the
 * archives it installs. Each public method first asks the source for the current index, then
 * narrows it to the entries that pass the release check, so listing, versions, pictures and
 * downloads agree on what exists. That check is kept with the index it belongs to and runs again
 * when the source returns another one. Bytes fetched afterwards are compared with a SHA-256
 * digest, from the signed release for an archive and from the file name for a picture.
 */
import { createHash } from 'node:crypto'
import { basename } from 'node:path/posix'
import { setImmediate } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import type { MarketSkill, SkillMarketListing } from '#shared/skills/api.ts'
import { SKILL_ARCHIVE_MAX_BYTES } from '#shared/skills/skill-files.ts'
import {
  indexCopyFile,
  indexImage,
  isIndexUrl,
  MarketSource,
  readFromMarket,
} from '../../plugins/market/listing/market-source.ts'
import type { ReleaseKeys } from '../../plugins/market/releases/release-keys.ts'
import type { SkillDownload } from '../installing/fetched-skills.ts'
import { isSkillIndex, type IndexedSkill, type SkillIndex } from './skill-index.ts'
import { verifySkillRelease, type SkillRelease } from './skill-releases.ts'

const DOWNLOAD_TIMEOUT_MS = 5 * 60_000
const ASSET_MAX_BYTES = 20 * 1024 * 1024
const ASSET_CACHE_LIMIT = 128
/** Larger ones are read again each time. */
const ASSET_CACHE_MAX_BYTES = 1024 * 1024

const CHECKED_AT_ONCE = 50

export class SkillMarketError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 400, options?: ErrorOptions) {
    super(message, options)
    this.statusCode = statusCode
  }
}

interface SkillMarketOptions {
  /** Empty or no index's address: the market is off. */
  url: string
  /** For the copy of the index. */
  directory: string
  /**
   * A function, so that the keys are looked up during the check and not fixed at construction.
   */
  keys: () => ReleaseKeys
  fetch: typeof fetch
  now?: () => number
}

export interface MarketAsset {
  bytes: Buffer
  contentType: string
}

/** The index only lists: a Skill is shown and installed when its release is signed, and from the index's own host. */
export class SkillMarket {
  #options: SkillMarketOptions
  #source: MarketSource<SkillIndex> | undefined
  /**
   * Kept together, so that a result is never used for another index.
   */
  #checked: { index: SkillIndex; skills: Promise<IndexedSkill[]> } | undefined
  /**
   * By the file name in the index. Holds promises, so a read still under way can be shared too.
   */
  #assets = new Map<string, Promise<Buffer>>()

  constructor(options: SkillMarketOptions) {
    this.#options = options
    const { url, directory, now = Date.now } = options
    // With no source, the listing says "off", there are no versions or assets, and a download is
    // refused.
    if (!isIndexUrl(url)) return
    this.#source = new MarketSource({
      url,
      file: indexCopyFile(directory, url),
      network: { read: (address, maxBytes) => readFromMarket(options.fetch, address, { maxBytes }), now },
      valid: isSkillIndex,
    })
  }

  /** Names are in the language asked for. Never fails. */
  async listing(locale?: unknown): Promise<SkillMarketListing> {
    const empty = { categories: [], collections: [], skills: [] }
    if (!this.#source) return { status: 'off', ...empty }
    const index = await this.#source.current()
    if (!index) return { status: 'unavailable', ...empty }

    const installable = await this.#installable(index)
    const language = interfaceLocale(locale)
    const covers = new Map(index.collections.flatMap(({ id, cover }) => (cover ? [[id, cover]] : [])))
    const skills = installable.map((skill): MarketSkill => {
      const { name, description, categories, collection, projectTypes, links, scripts, size, release } = skill
      return definedOnly<MarketSkill>({
        name,
        description,
        categories,
        collection,
        projectTypes,
        links: links?.length ? links : undefined,
        cover: this.#assetName(skill.cover ?? (collection && covers.get(collection))),
        motion: this.#assetName(skill.motion),
        scripts,
        size,
        version: release.version,
      })
    })
    // Collections name only the Skills that passed the check, and one left with none is dropped.
    const listed = new Set(skills.map(({ name }) => name))
    return {
      status: 'ok',
      ...(this.#source.stale && { stale: true }),
      categories: index.categories.map(({ id, name }) => ({
        id,
        name: ownEntry(name, language) ?? ownEntry(name, 'en') ?? id,
      })),
      collections: index.collections
        .map(({ id, title, description, cover, skills: names }) =>
          definedOnly({
            id,
            title,
            description,
            cover: this.#assetName(cover),
            skills: names.filter((name) => listed.has(name)),
          }),
        )
        .filter(({ skills: names }) => names.length > 0),
      skills,
    }
  }

  /** The newest version of each Skill by name. */
  async versions(): Promise<Map<string, string>> {
    const index = await this.#source?.current()
    const skills = index ? await this.#installable(index) : []
    return new Map(skills.map(({ name, release }) => [name, release.version]))
  }

  /** Only a picture or preview that a listed Skill or collection shows. */
  async asset(file: string): Promise<MarketAsset | undefined> {
    const index = await this.#source?.current()
    const url = index && this.#assetUrl(file)
    // The name comes from the caller, so it must appear in the index before anything is fetched.
    if (!url || !(await this.#isShown(index, file))) return undefined
    // The file name is the digest of its contents: 64 hex digits and an extension. Any other name
    // counts as absent, since its bytes couldn't be checked.
    const [, digest] = /^([0-9a-f]{64})\.[a-z0-9]+$/.exec(basename(file)) ?? []
    const info = mediaFileInfo(file)
    if (!digest || (info?.mediaType !== 'image' && info?.mediaType !== 'video')) return undefined
    return { bytes: await this.#readAsset(file, { url, digest }), contentType: info.contentType }
  }

  /** The Skill and, unless `alone`, those that it links to, without the ones to `skip`. All of them, or a failure. */
  async download(
    name: string,
    { skip = new Set(), alone = false }: { skip?: ReadonlySet<string>; alone?: boolean } = {},
  ): Promise<SkillDownload[]> {
    if (!this.#source) throw new SkillMarketError('The Skills market is off.', 409)
    const index = await this.#source.current()
    if (!index)
      throw withCode(
        'market_unreachable',
        new SkillMarketError("The Skills market can't be reached right now.", 503),
      )
    const skills = new Map((await this.#installable(index)).map((skill) => [skill.name, skill]))
    if (!skills.has(name)) throw new SkillMarketError(`The Skills market has no Skill named ${name}.`, 404)

    const wanted: SkillRelease[] = []
    const visited = new Set([name])
    // A Set also visits what is added during the loop, and each name once. If a links to b, and b
    // to c and a, the visits are a, b, c, and the circle ends there.
    for (const visiting of visited) {
      const skill = skills.get(visiting)
      if (!skill)
        throw new SkillMarketError(
          `${name} needs ${visiting}, which the Skills market doesn't offer right now.`,
          502,
        )
      // The Skill asked for is wanted even when `skip` has it, as when it is being replaced.
      if (visiting === name || !skip.has(visiting)) wanted.push(skill.release)
      // Also those of a Skill that is there already: one that it needs may be missing.
      if (!alone) for (const link of skill.links ?? []) visited.add(link)
    }
    // One failed download rejects the whole call, so the caller never gets a partial set.
    return Promise.all(wanted.map((release) => this.#downloadRelease(release)))
  }

  /** Any other entry counts as absent. Checked once for each index. */
  #installable(index: SkillIndex): Promise<IndexedSkill[]> {
    // Compared by identity. The promise is stored before it settles, so calls at the same time
    // share one check.
    if (this.#checked?.index !== index) this.#checked = { index, skills: this.#check(index) }
    return this.#checked.skills
  }

  async #check(index: SkillIndex) {
    const { url, keys } = this.#options
    const { origin } = new URL(url)
    const skills: IndexedSkill[] = []
    for (const [position, skill] of index.skills.entries()) {
      const { name, release } = skill
      // The signed message covers name, version and digest but not the address, so the host is
      // compared here. The release must also carry the name of its own entry, or a valid release
      // could be listed under another Skill's name.
      const isOwn = release.name === name && URL.parse(release.url)?.origin === origin
      if (isOwn && release.size <= SKILL_ARCHIVE_MAX_BYTES && verifySkillRelease(release, keys()))
        skills.push(skill)
      // Gives other work a turn at positions 0, 50, 100 and so on.
      if (position % CHECKED_AT_ONCE === 0) await setImmediate() // thousands of signatures take half a second
    }
    return skills
  }

  async #isShown(index: SkillIndex, file: string) {
    const skills = await this.#installable(index)
    if (skills.some(({ cover, motion }) => cover === file || motion === file)) return true
    const names = new Set(skills.map(({ name }) => name))
    // A collection's cover counts only while at least one of its Skills is installable, as in the
    // listing.
    return index.collections.some(
      ({ cover, skills: members }) => cover === file && members.some((name) => names.has(name)),
    )
  }

  #assetName(file: string | undefined) {
    return file && this.#assetUrl(file) ? file : undefined
  }

  #assetUrl(file: string) {
    // Only media files under `assets/` have an address; for others the listing leaves the picture
    // out.
    return file.startsWith('assets/') && mediaFileInfo(file) ? indexImage(this.#options.url, file) : undefined
  }

  /** Requests at the same time share one read. */
  #readAsset(file: string, { url, digest }: { url: string; digest: string }) {
    const cached = this.#assets.get(file)
    if (cached) return cached
    const read = readFromMarket(this.#options.fetch, url, {
      maxBytes: ASSET_MAX_BYTES,
      redirect: 'error',
    }).then((bytes) => {
      if (sha256(bytes) !== digest) throw new Error("The picture doesn't match its name")
      return bytes
    })
    this.#assets.set(file, read)
    // Removes the entry only if it is still this read: it may have been dropped and replaced by a
    // newer one meanwhile.
    const forget = () => this.#assets.get(file) === read && this.#assets.delete(file)
    // Failed reads are forgotten so that the next request tries again. Passing `forget` as the
    // second handler also keeps this side chain from rejecting unhandled; callers still see the
    // failure through `read`.
    read.then((bytes) => bytes.length > ASSET_CACHE_MAX_BYTES && forget(), forget)
    // A Map keeps the order of insertion, so the 129th entry pushes out the oldest one, however
    // recently it was used.
    if (this.#assets.size > ASSET_CACHE_LIMIT) this.#assets.delete(this.#assets.keys().next().value!)
    return read
  }

  async #downloadRelease({ name, version, url, size, sha256: digest }: SkillRelease): Promise<SkillDownload> {
    const archive = await readFromMarket(this.#options.fetch, url, {
      maxBytes: size,
      redirect: 'error',
      timeoutMs: DOWNLOAD_TIMEOUT_MS,
    }).catch((cause: unknown) => {
      throw new SkillMarketError(`${name} couldn't be downloaded (${errorMessage(cause)}).`, 502, { cause })
    })
    // A shorter archive passes the limit above, so the exact length is compared as well as the
    // digest.
    if (archive.length !== size || sha256(archive) !== digest)
      throw new SkillMarketError(`${name} didn't download as the market signed it.`, 502)
    return { name, version, archive, host: new URL(url).host }
  }
}

function sha256(bytes: Buffer) {
  return createHash('sha256').update(bytes).digest('hex')
}
