/*
 * Keeps a JSON file of plugin versions that were removed, and answers whether a given version
 * falls under one of them. Entries are filed under keys derived from the plugin's id and origin,
 * so reading, adding and forgetting agree on where to look. Changes go through a queue under the
 * file's path, as a read, an edit in memory and an atomic write. A missing file counts as empty,
 * while a damaged one raises DeclinedUnreadableError.
 */
import { readFile } from 'node:fs/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import type { PluginOrigin } from '#shared/plugins/market/sources.ts'
import { BRIVALTO_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { isNewerPluginVersion, isPluginVersion } from '#shared/plugins/plugin-version.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { isMissing } from '../../../core/files/if-missing.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { sortedSet } from '../../runtime/store/grant-strings.ts'
import { publisherOf } from '../../runtime/store/installation.ts'
import type { VersionName } from '../listing/market-index.ts'

const DECLINED_VERSION = 1

/**
 * From a key of declinedKeys to the versions removed under it.
 */
type Declined = Map<string, string[]>

export class DeclinedUnreadableError extends Error {}

/** The versions that the person removed, so that no update brings one of them, or an older one, back by itself. */
export class DeclinedVersionStore {
  #path: string
  /**
   * A change reads the whole file and writes it back, so two overlapping ones could lose an entry
   * without the queue.
   */
  #changes = new KeyedQueue()

  constructor(path: string) {
    this.#path = path
  }

  async covers({ id, version }: VersionName, origin: PluginOrigin): Promise<boolean> {
    const declined = await this.#read()
    const removed = declinedKeys(id, origin).flatMap((key) => declined.get(key) ?? [])
    // Removing 1.4.0 covers 1.4.0 and 1.3.0, but not 1.5.0. One match is enough, so in effect the
    // highest removed version decides.
    return removed.some((other) => !isNewerPluginVersion(version, other))
  }

  async add({ id, version }: VersionName, origin: PluginOrigin | undefined): Promise<void> {
    // New entries go under the first key only. With no key there is nothing to record, and the
    // file isn't touched.
    const [key] = declinedKeys(id, origin)
    if (key)
      await this.#change((declined) => declined.set(key, sortedSet([...(declined.get(key) ?? []), version])))
  }

  async forgetDeclinedUpTo({ id, version }: VersionName, origin: PluginOrigin | undefined): Promise<void> {
    await this.#change((declined) => {
      // Goes through both keys, since an entry left under the older one would still count in
      // covers.
      for (const key of declinedKeys(id, origin)) {
        // Forgetting up to 1.3.0 turns 1.2.0 and 1.4.0 into 1.4.0 alone. A key whose list runs
        // empty is removed.
        const newer = declined.get(key)?.filter((other) => isNewerPluginVersion(other, version))
        if (newer?.length) declined.set(key, newer)
        else declined.delete(key)
      }
    })
  }

  #change(change: (declined: Declined) => unknown) {
    return this.#changes.run(this.#path, async () => {
      // An unreadable file throws here, before any write, so a change can't replace a damaged file
      // with a nearly empty one.
      const declined = await this.#read()
      const text = () =>
        `${JSON.stringify({ version: DECLINED_VERSION, plugins: Object.fromEntries(declined) }, null, 2)}\n`
      // Taken before the edit because `change` alters the map in place. Equal texts mean that
      // nothing changed, and the write is skipped.
      const before = text()
      change(declined)
      if (text() !== before) await writeFileAtomic(this.#path, text())
    })
  }

  /** Read each time, so that everything resumes as soon as a damaged file is mended. */
  async #read(): Promise<Declined> {
    const text = await readFile(this.#path, 'utf8').catch((cause: unknown) => {
      if (isMissing(cause)) return undefined
      throw new DeclinedUnreadableError(`${this.#path} can't be read: ${errorMessage(cause)}`, { cause })
    })
    if (text === undefined) return new Map()
    const file = parseJson(text)
    if (file === undefined) throw new DeclinedUnreadableError(`${this.#path} isn't valid JSON`)
    const { version, plugins } = asRecord(file)
    if (version !== DECLINED_VERSION || !isRecord(plugins))
      throw new DeclinedUnreadableError(`${this.#path} isn't a version-1 file this app can read`)
    // Values that aren't lists and strings that aren't versions are dropped without an error. They
    // stay in the file until the next real change rewrites it.
    return new Map(
      Object.entries(plugins).flatMap(([key, list]) =>
        Array.isArray(list) ? [[key, list.filter(isPluginVersion)] as const] : [],
      ),
    )
  }
}

/** Empty for a plugin that never updates by itself. */
function declinedKeys(id: string, origin: PluginOrigin | undefined): string[] {
  // An npm plugin is filed under its package name, a GitHub release under its plugin id. A GitHub
  // origin without a release gets no key, and neither does any other origin or none.
  if (origin?.type === 'npm') return [origin.package]
  if (origin?.type !== 'github' || !origin.release) return []
  // The second key is from when our own plugins came from npm. Legacy: before beta.5.11.
  return publisherOf(id) === BRIVALTO_PUBLISHER ? [id, `@${id}`] : [id]
}
