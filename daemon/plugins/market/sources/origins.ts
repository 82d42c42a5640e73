import { readFile } from 'node:fs/promises'
import { isRecord } from '#shared/core/record.ts'
import type { NpmOrigin, PluginOrigin } from '#shared/plugins/market/sources.ts'
import { PLUGIN_NPM_REGISTRIES, releaseJoins } from '#shared/plugins/plugin-sources.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import type { VersionName } from '../listing/market-index.ts'

/** By "<id>@<version>". */
type Origins = ReadonlyMap<string, PluginOrigin>

/**
 * Where each version came from. An origin outlives the uninstall, to tell whose kept data the plugin's folder holds.
 * Changes come only from the adding queue, so they never overlap. A damaged file fails every call and is left alone.
 */
export class PluginOriginStore {
  #path: string
  #origins: Promise<Origins> | undefined

  constructor(path: string) {
    this.#path = path
  }

  async get({ id, version }: VersionName): Promise<PluginOrigin | undefined> {
    return (await this.#read()).get(`${id}@${version}`)
  }

  /** Also of the versions that are no longer installed. */
  async all(id: string): Promise<PluginOrigin[]> {
    return [...(await this.#read())].filter(([key]) => key.startsWith(`${id}@`)).map(([, origin]) => origin)
  }

  async record({ id, version }: VersionName, origin: PluginOrigin | undefined): Promise<void> {
    const origins = new Map(await this.#read())
    origins.delete(`${id}@${version}`)
    if (origin) origins.set(`${id}@${version}`, origin)
    await this.#write(origins)
  }

  /** Like `record`, and drops the plugin's other origins in the same write. */
  async startOver({ id, version }: VersionName, origin: PluginOrigin | undefined): Promise<void> {
    const origins = new Map([...(await this.#read())].filter(([key]) => !key.startsWith(`${id}@`)))
    if (origin) origins.set(`${id}@${version}`, origin)
    await this.#write(origins)
  }

  #read() {
    return (this.#origins ??= readOrigins(this.#path).catch((error: unknown) => {
      this.#origins = undefined
      throw error
    }))
  }

  async #write(origins: Origins) {
    const text = (from: Origins) => `${JSON.stringify(Object.fromEntries(from), null, 2)}\n`
    if (text(origins) === text(await this.#read())) return // every save in a development folder comes here
    await writeFileAtomic(this.#path, text(origins))
    this.#origins = Promise.resolve(origins)
  }
}

async function readOrigins(path: string): Promise<Origins> {
  const value: unknown = JSON.parse(await readFile(path, 'utf8').catch(ifMissing('{}')))
  if (!isRecord(value)) throw new Error('Invalid plugin origins; file left unchanged')
  return new Map(Object.entries(value as Record<string, PluginOrigin>))
}

/** Approvals, settings and data belong to a plugin's id, so only the same source may continue it. */
export function isSameSource(a: PluginOrigin | undefined, b: PluginOrigin | undefined): boolean {
  if (!a || !b) return false
  if (a.type === 'npm' && b.type === 'npm')
    return a.package.split('/')[0] === b.package.split('/')[0] && registryOf(a) === registryOf(b)
  if (a.type === 'development' && b.type === 'development') return a.folder === b.folder
  if (a.type === 'github' && b.type === 'npm') return isSameSource(b, a)
  return b.type === 'github' && (a.type === 'github' || Boolean(b.release)) && releaseJoins(a, b.repository)
}

export function sourceName(origin: PluginOrigin | undefined): string {
  switch (origin?.type) {
    case 'npm': {
      const registry = registryOf(origin)
      return `${registry === 'npmjs' ? 'npm' : (URL.parse(registry)?.host ?? registry)} (${origin.package})`
    }
    case 'github':
      return `GitHub (${origin.repository})`
    case 'development':
      return `the folder ${origin.folder}, in development`
    default:
      return 'another package on this computer'
  }
}

function registryOf({ registry }: NpmOrigin) {
  return PLUGIN_NPM_REGISTRIES.some((known) => known === registry) ? 'npmjs' : registry
}
