import { readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord, isRecord } from '#shared/core/record.ts'
import { PLUGIN_HOST_API_VERSION } from '#shared/plugins/manifest/index.ts'
import type { PluginIndexEntry, PluginPackageResult } from '#shared/plugins/plugin-package.ts'
import { comparePluginVersions } from '#shared/plugins/plugin-version.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { indexPluginPackage, matchesPluginPackageDigest } from './index.ts'

export const PLUGIN_INDEX_SCHEMA_VERSION = 2

interface PluginVersion {
  id: string
  version: string
}

/**
 * What every installed package offers, worked out when it is added, so that a start reads one file. Changes run one at
 * a time and are on disk before readers see them. Versions of one plugin may stand side by side.
 */
export class PluginIndex {
  readonly path: string
  #packagesDirectory: string
  #entries: readonly PluginIndexEntry[] = []
  #queue = new KeyedQueue()
  /** While set, nothing is written: the file may still list plugins that this object knows nothing of. */
  #readFailure?: unknown

  /** A damaged file is rebuilt from `packagesDirectory`, which holds packages as "publisher/name/version". */
  constructor(path: string, packagesDirectory = join(dirname(path), 'packages')) {
    this.path = path
    this.#packagesDirectory = packagesDirectory
  }

  /** By id, the newest version of each first. */
  entries(): readonly PluginIndexEntry[] {
    return this.#entries
  }

  /** Newest first. */
  versions(id: string): PluginIndexEntry[] {
    return this.#entries.filter((entry) => entry.id === id)
  }

  /** Without a version, the newest. */
  get(id: string, version?: string): PluginIndexEntry | undefined {
    return this.#entries.find((entry) => entry.id === id && (!version || entry.version === version))
  }

  /** Fails when the file exists but can't be read, and leaves it as it is. */
  load(): Promise<void> {
    return this.#queued(async () => {
      this.#entries = []
      const text = await this.#read()
      if (text === undefined) return

      const { schema, api, entries } = asRecord(parseJson(text))
      const isCurrent = schema === PLUGIN_INDEX_SCHEMA_VERSION && api === PLUGIN_HOST_API_VERSION
      if (isCurrent && Array.isArray(entries) && entries.every(isEntry)) {
        this.#entries = ordered(entries)
        return
      }
      // Written by another version, or damaged: the packages are read again.
      const stored = asList(entries).map((entry) => asRecord(entry).root)
      const roots = stored.filter((root) => typeof root === 'string')
      const isDamaged = isCurrent || !Array.isArray(entries) || roots.length < stored.length
      const found = isDamaged ? await managedFolders(this.#packagesDirectory) : []
      this.#entries = ordered(await validEntries(new Set([...found, ...roots])))
      await this.#commit(this.#entries)
    })
  }

  /** An invalid package changes nothing. With `replace`, the plugin's other versions are forgotten. */
  add(folder: string, { replace = false } = {}): Promise<PluginPackageResult> {
    return this.#queued(async () => {
      const result = await indexPluginPackage(folder)
      if (!result.ok) return result
      const kept = this.#entries.filter(({ id }) => !replace || id !== result.entry.id)
      await this.#commit([...kept, result.entry])
      return result
    })
  }

  /** Without a version, every version. */
  remove(id: string, version?: string): Promise<void> {
    return this.#queued(() => this.#forget(version ? [{ id, version }] : this.versions(id)))
  }

  removeVersions(versions: readonly PluginVersion[]): Promise<void> {
    return this.#queued(() => this.#forget(versions))
  }

  /** Whether the entry's folder still holds a valid package of that id and version. If not, the entry goes. */
  verify(id: string, version: string): Promise<boolean> {
    return this.#queued(async () => {
      const entry = this.versions(id).find((each) => each.version === version)
      if (!entry) return false
      if (await matchesPluginPackageDigest(entry.root, entry.digest)) return true

      const [changed] = await validEntries([entry.root])
      const isSamePlugin = changed !== undefined && keyOf(changed) === keyOf(entry)
      await (isSamePlugin ? this.#commit([...this.#entries, changed]) : this.#forget([entry]))
      return isSamePlugin
    })
  }

  #queued<T>(change: () => Promise<T>) {
    return this.#queue.run(this.path, change)
  }

  #read() {
    this.#readFailure = undefined
    return readFile(this.path, 'utf8')
      .catch(ifMissing(undefined))
      .catch((error: unknown) => {
        this.#readFailure = error
        throw error
      })
  }

  async #forget(versions: readonly PluginVersion[]) {
    const keys = new Set(versions.map(keyOf))
    const kept = this.#entries.filter((entry) => !keys.has(keyOf(entry)))
    if (kept.length < this.#entries.length) await this.#commit(kept)
  }

  async #commit(next: readonly PluginIndexEntry[]) {
    if (this.#readFailure) throw this.#readFailure
    const entries = ordered(next)
    const file = { schema: PLUGIN_INDEX_SCHEMA_VERSION, api: PLUGIN_HOST_API_VERSION, entries }
    await writeFileAtomic(this.path, `${JSON.stringify(file)}\n`)
    this.#entries = entries
  }
}

function keyOf({ id, version }: PluginVersion) {
  return `${id}@${version}`
}

/** Of two entries with the same id and version, the later takes the earlier one's place. */
function ordered(entries: readonly PluginIndexEntry[]) {
  return [...new Map(entries.map((entry) => [keyOf(entry), entry])).values()].sort(
    (a, b) => a.id.localeCompare(b.id) || comparePluginVersions(b.version, a.version),
  )
}

/** Only the outline: validating each manifest again would cost the start what the index is there to save. */
function isEntry(value: unknown): value is PluginIndexEntry {
  const { id, version, root, digest, manifest, strings, skills, toolSchemas } = asRecord(value)
  return (
    [id, version, root, digest].every((field) => typeof field === 'string') &&
    [manifest, strings, toolSchemas].every(isRecord) &&
    Array.isArray(skills)
  )
}

/** Leaves out the packages that are invalid, gone or unreadable. */
async function validEntries(roots: Iterable<string>) {
  const results = await Promise.allSettled(Array.from(roots, (root) => indexPluginPackage(root)))
  return results.flatMap((result) =>
    result.status === 'fulfilled' && result.value.ok ? [result.value.entry] : [],
  )
}

/** The folders three levels down. Hidden ones belong to an install that is under way or was cut short. */
async function managedFolders(folder: string, levels = 3): Promise<string[]> {
  if (levels === 0) return [folder]
  const children = await readdir(folder, { withFileTypes: true }).catch(ifMissing([]))
  const below = children
    .filter((child) => child.isDirectory() && !child.name.startsWith('.'))
    .map((child) => managedFolders(join(folder, child.name), levels - 1))
  return (await Promise.all(below)).flat()
}
