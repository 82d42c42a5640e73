import type { ListedPlugin } from '#shared/plugins/market/listing.ts'
import type { GitHubOrigin, PluginOrigin, PluginUpdate } from '#shared/plugins/market/sources.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { releaseJoins } from '#shared/plugins/plugin-sources.ts'
import { isNewerPluginVersion } from '#shared/plugins/plugin-version.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import { newestVersions } from '../../runtime/project/resolve.ts'
import type { PluginMarket } from '../listing/plugin-market.ts'
import { repositoryPage } from './github.ts'
import type { PluginSources } from './plugin-sources.ts'

const PLUGIN_UPDATE_CHECK_REUSE_MS = 5 * 60_000
/** GitHub answers few requests an hour without a sign-in, and adding plugins needs some of them. */
const GITHUB_CHECK_MS = 6 * 60 * 60_000

interface Needs {
  services: Pick<PluginServices, 'ready' | 'index'>
  sources: PluginSources
  market: PluginMarket
  now?: () => number
}

/** Looks for newer versions where each plugin came from. */
export class PluginUpdates {
  #needs: Needs
  #now: () => number
  #check: { startedAt: number; updates: Promise<PluginUpdate[]> } | undefined
  #refChecks = new Map<string, { startedAt: number; commit: string }>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#now = needs.now ?? Date.now
  }

  /** One check serves the start and every Plugins page for a while. A failed one finds nothing. */
  updates(): Promise<PluginUpdate[]> {
    const now = this.#now()
    if (!this.#check || now - this.#check.startedAt >= PLUGIN_UPDATE_CHECK_REUSE_MS)
      this.#check = { startedAt: now, updates: this.#find().catch(() => []) }
    return this.#check.updates
  }

  forgetCheck() {
    this.#check = undefined
  }

  /** After an add. What is remembered of its branch may be older than what was added, and would pass for an update. */
  async onAdded({ id, version }: PluginIndexEntry): Promise<void> {
    const origin = await this.#needs.sources.origin(id, version)
    const key = origin?.type === 'github' && !origin.release && refKey(origin)
    if (key && this.#refChecks.get(key)?.commit !== origin.commit) this.#refChecks.delete(key)
    this.forgetCheck()
  }

  /** Installs the updates that need nothing from the person, and returns them. The others stay in the list. */
  async updateQuietly(onError: (id: string, cause: unknown) => void): Promise<PluginIndexEntry[]> {
    const updated: PluginIndexEntry[] = []
    for (const { id, source } of await this.updates()) {
      if (source.type !== 'market') continue
      const entry = await this.#needs.sources
        .updateQuietly(id, source.version)
        .catch((cause: unknown) => onError(id, cause))
      if (entry) updated.push(entry)
    }
    if (updated.length > 0) this.forgetCheck()
    return updated
  }

  async #find() {
    const { services, sources, market } = this.#needs
    await services.ready()
    let listing: Promise<ListedPlugin[]> | undefined // read only if some plugin came from the market
    const listed = () => (listing ??= market.catchUp().then(async () => (await market.listing()).plugins))

    const checks = newestVersions(services.index).map(async (entry) => {
      const origin = await sources.origin(entry.id, entry.version)
      if (!origin || origin.type === 'development') return undefined
      const check =
        origin.type === 'github' && !origin.release
          ? this.#newCommit(entry.id, origin)
          : this.#newRelease(entry, origin, await listed())
      return check.catch(() => undefined) // offline, rate-limited or refused: the next check tries again
    })
    return (await Promise.all(checks)).filter((update) => update !== undefined)
  }

  async #newRelease(
    { id, version: installed }: PluginIndexEntry,
    origin: PluginOrigin,
    plugins: ListedPlugin[],
  ): Promise<PluginUpdate | undefined> {
    const listed = plugins.find((plugin) => plugin.id === id)
    if (!listed || !releaseJoins(origin, listed.repository.replace(repositoryPage(''), ''))) return undefined
    const { version, needsApp } = listed
    if (!isNewerPluginVersion(version, installed) || needsApp === version) return undefined
    const isOffered = await this.#needs.market.release(id, version)
    return isOffered && { id, version, source: { type: 'market', id, version } }
  }

  async #newCommit(id: string, origin: GitHubOrigin): Promise<PluginUpdate | undefined> {
    const { repository, ref } = origin
    const key = refKey(origin)
    const startedAt = this.#now()
    let check = this.#refChecks.get(key)
    if (!check || startedAt - check.startedAt >= GITHUB_CHECK_MS) {
      const commit = await this.#needs.sources.github.gitHubCommit(repository, ref)
      if (!commit) return undefined
      this.#refChecks.set(key, (check = { startedAt, commit }))
    }
    const { commit } = check
    if (commit === origin.commit) return undefined
    return { id, commit, source: { type: 'github', url: repositoryPage(repository, ref), commit } }
  }
}

function refKey({ repository, ref = '' }: GitHubOrigin) {
  return `${repository.toLowerCase()}@${ref}`
}
