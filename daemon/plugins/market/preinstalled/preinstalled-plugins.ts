import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import Type from 'typebox'
import { errorMessage } from '#shared/core/error-message.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { ownEntry } from '#shared/core/record.ts'
import {
  isPreparedPluginIndex,
  throughSources,
  type PreparedPlugin,
} from '#shared/plugins/market/preinstalled-plugins.ts'
import type { PluginOrigin } from '#shared/plugins/market/sources.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { readJson } from '../../../core/files/read-json.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { matchesPluginPackageDigest } from '../../packages/index.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import { managedFolder } from '../../runtime/store/package-folders.ts'
import type { PluginSources } from '../sources/plugin-sources.ts'
import { verifyArtifact, withSeed } from './seed-archive.ts'

/** Plugins that we no longer bring along, by lock-file id. Legacy: before beta.5.6. */
const RETIRED = new Map([['98d626d2-8e51-42a9-adfe-a3a1e19372c9', 'brivalto/img2threejs']])

const Receipt = Type.Object({
  seededReleaseId: Type.String(),
  /** Once true, it stays true. */
  removed: Type.Boolean(),
  version: Type.Optional(Type.String()),
  /** The digest of the installed package. */
  digest: Type.Optional(Type.String()),
  artifactSha256: Type.Optional(Type.String()),
})
type Receipt = Type.Static<typeof Receipt>

const State = Type.Object({ version: Type.Literal(1), plugins: Type.Record(Type.String(), Receipt) })
type State = Type.Static<typeof State>
const checkState = jsonCheck(State)

type Sources = Pick<PluginSources, 'installPreinstalled' | 'origin'>

/** Installs the plugins that the application brings along, and leaves alone what the person removed or replaced. */
export class PreinstalledPluginManager {
  #directory: string | undefined
  #receiptsPath: string
  #plugins: PreparedPlugin[] = []
  #state: State = { version: 1, plugins: {} }
  /** Why the lock file or the receipts can't be used. Then nothing is seeded and nothing is written. */
  #problem: string | undefined
  /** Lock-file ids, also where the receipt couldn't be written. */
  #removedNow = new Set<string>()
  #loading: Promise<void> | undefined
  #writes = new KeyedQueue()

  constructor(directory: string | undefined, dataDirectory: string) {
    this.#directory = directory
    this.#receiptsPath = join(dataDirectory, 'plugins', 'preinstalled-plugins.json')
  }

  /** Never fails: a missing file holds nothing, and `seed` reports a damaged one. */
  load(): Promise<void> {
    return (this.#loading ??= this.#read().catch((error: unknown) => {
      this.#problem = `Could not load the preinstalled plugins: ${errorMessage(error)}`
    }))
  }

  /** The ids that a copy in the application's own plugins folder gives way to, also after a removal. */
  async bundledReplacements(): Promise<Set<string>> {
    await this.load()
    return new Set(this.#plugins.filter(throughSources).map(({ id }) => id))
  }

  /** Returns what went wrong, as sentences. A plugin that failed is tried again at the next start. */
  async seed(services: PluginServices, sources: Sources): Promise<string[]> {
    await this.load()
    if (this.#problem) return [this.#problem]
    const isListed = (pluginId: string) => this.#plugins.some((plugin) => plugin.pluginId === pluginId)
    const retired = [...RETIRED].filter(([key]) => this.#receipt(key)?.removed === false && !isListed(key))
    if (this.#plugins.length === 0 && retired.length === 0) return [] // the start needn't wait for the plugins
    try {
      await services.ready()
    } catch (error) {
      return [`Could not load plugins to install the preinstalled ones: ${errorMessage(error)}`]
    }

    const problems: string[] = []
    const report = (what: string) => (error: unknown) => problems.push(`${what}: ${errorMessage(error)}`)
    for (const [key, id] of retired)
      await this.#retire(key, id, services).catch(
        report(`Could not remove retired preinstalled Plugin ${id}`),
      )
    for (const plugin of this.#plugins) {
      if (this.#isRemoved(plugin.pluginId)) continue
      const seeding = throughSources(plugin)
        ? this.#seedThroughSources(plugin, services, sources)
        : this.#seedDirectly(plugin, services)
      await seeding.catch(report(`Could not install preinstalled Plugin ${plugin.id}`))
    }
    return problems
  }

  /** The lock file's origin, if this is the package that the application brought along. Call `load` first. */
  origin(id: string, version: string, digest: string): PluginOrigin | undefined {
    const plugin = this.#plugins.find((other) => other.id === id && other.version === version)
    if (!plugin || !throughSources(plugin)) return plugin?.origin
    const receipt = this.#receipt(plugin.pluginId)
    const isSeed = receipt?.removed === false && receipt.version === version && receipt.digest === digest
    return isSeed ? plugin.origin : undefined
  }

  /** Takes the lock file's id for the plugin. */
  async wasRemoved(pluginId: string): Promise<boolean> {
    await this.load()
    return this.#receipt(pluginId)?.removed ?? false
  }

  /** Keeps the plugin from being seeded again. */
  async markRemoved(id: string): Promise<void> {
    await this.load()
    const plugin = this.#plugins.find((other) => other.id === id)
    if (!plugin || this.#problem) return
    this.#removedNow.add(plugin.pluginId)
    await this.#write(plugin.pluginId, { seededReleaseId: plugin.releaseId, removed: true })
  }

  async #read() {
    const lock = this.#directory && (await readJson(join(this.#directory, 'index.json')))
    if (lock !== undefined) {
      if (!isPreparedPluginIndex(lock)) throw new Error('Invalid preinstalled Plugin index')
      this.#plugins = lock.plugins
    }
    const receipts = await readJson(this.#receiptsPath)
    if (receipts === undefined) return
    const { value } = checkState(receipts)
    if (!value) throw new Error('Invalid preinstalled Plugin state')
    this.#state = value
  }

  async #retire(pluginId: string, id: string, { installation }: PluginServices) {
    const { version, seededReleaseId } = this.#receipt(pluginId)!
    if (version) await installation.uninstall(id, version)
    await this.#write(pluginId, { seededReleaseId, removed: true })
  }

  /** An older kind of seed, which has no recorded origin and is tracked by its version alone. */
  async #seedDirectly(plugin: PreparedPlugin, { index, installation }: PluginServices) {
    const { pluginId, id, version, releaseId } = plugin
    const receipt = this.#receipt(pluginId)
    const seeded = receipt?.version ?? version
    if (index.versions(id).some((installed) => installed.version !== seeded)) {
      // The person has a version of their own.
      if (receipt?.version) await installation.uninstall(id, receipt.version)
      return
    }
    const isPinnedAnew = receipt?.seededReleaseId !== releaseId
    if (isPinnedAnew || !index.get(id, version))
      await withSeed(plugin, await this.#artifact(plugin), (seed) => installation.installManaged(seed))
    if (isPinnedAnew || receipt.version !== version)
      await this.#write(pluginId, { seededReleaseId: releaseId, version, removed: false })
  }

  async #seedThroughSources(plugin: PreparedPlugin, services: PluginServices, sources: Sources) {
    const { pluginId, version, releaseId, artifactSha256, origin } = plugin
    const artifact = await this.#artifact(plugin)
    const receipt = this.#receipt(pluginId)
    const isInstalled = receipt && (await matchesInstalledSeed(plugin, receipt, { services, sources }))
    if (isInstalled && receipt.artifactSha256 === artifactSha256) return

    const before = () => {
      if (this.#isRemoved(pluginId)) throw new Error('Preinstalled plugin was removed')
    }
    await withSeed(plugin, artifact, async (seed) => {
      const installed = await sources.installPreinstalled(seed, origin, {
        before,
        mayUpdate: receipt?.removed === false,
      })
      const { digest } = seed
      if (installed || (isInstalled && digest === receipt.digest))
        await this.#write(pluginId, {
          seededReleaseId: releaseId,
          version,
          digest,
          artifactSha256,
          removed: false,
        })
    })
  }

  async #artifact(plugin: PreparedPlugin) {
    const path = join(this.#directory!, plugin.artifactFile)
    await verifyArtifact(plugin, path)
    return path
  }

  #receipt(pluginId: string) {
    return ownEntry(this.#state.plugins, pluginId)
  }

  #isRemoved(pluginId: string) {
    return this.#removedNow.has(pluginId) || this.#receipt(pluginId)?.removed === true
  }

  #write(pluginId: string, fields: Receipt) {
    return this.#writes.run(this.#receiptsPath, async () => {
      const removed = fields.removed || this.#isRemoved(pluginId)
      const receipt = { ...this.#receipt(pluginId), ...fields, removed }
      const state = { ...this.#state, plugins: { ...this.#state.plugins, [pluginId]: receipt } }
      await writeFileAtomic(this.#receiptsPath, `${JSON.stringify(state, null, 2)}\n`)
      this.#state = state
    })
  }
}

async function matchesInstalledSeed(
  plugin: PreparedPlugin,
  { seededReleaseId, version, digest }: Receipt,
  { services, sources }: { services: PluginServices; sources: Sources },
) {
  if (!digest || version !== plugin.version || seededReleaseId !== plugin.releaseId) return false
  const installed = services.index.get(plugin.id, version)
  if (installed?.digest !== digest || installed.root !== managedFolder(services.packagesDirectory, plugin))
    return false
  const origin = await sources.origin(plugin.id, version).catch(() => undefined)
  return isDeepStrictEqual(origin, plugin.origin) && matchesPluginPackageDigest(installed.root, digest)
}
