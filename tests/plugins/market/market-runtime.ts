/*
 * Wires the market's services to a plugin runtime and scripted hosts for tests, and builds the
 * plugin sources they install from. The hosts and the data folder are set up once per call and
 * shared by every start, so a test can start again and find what an earlier start stored.
 */
import { onTestFinished } from 'vitest'
import type { PluginSource } from '#shared/plugins/market/sources.ts'
import { createMarketServices, type MarketOptions } from '../../../daemon/plugins/market/index.ts'
import { pluginRuntime } from '../plugin-runtime.ts'
import { INDEX_URL, startPluginHosts } from './plugin-hosts.ts'

/** The market's services in this process, trusting and reading the test's own market. */
export async function marketRuntime() {
  const runtime = await pluginRuntime()
  const { dataDirectory } = runtime
  const hosts = await startPluginHosts(runtime.root)
  onTestFinished(() => hosts[Symbol.asyncDispose]())
  await hosts.trust(dataDirectory)
  const warnings: string[] = []
  // Keeps the last argument of each warning as text, for tests to compare.
  const log = { info() {}, warn: (...parts: unknown[]) => void warnings.push(String(parts.at(-1))) }

  /** Another start on the same data folder. */
  async function start(options: Partial<MarketOptions> = {}) {
    const services = runtime.open()
    // The options are spread after these, so a test can replace any of them.
    const defaults = { indexUrl: INDEX_URL, preinstalledDirectory: undefined, request: hosts.request }
    const market = createMarketServices({ services, log, dataDirectory, ...defaults, ...options })
    onTestFinished(() => market.close())
    await market.load()
    return {
      ...market,
      services,
      installed: () => services.index.entries().map(({ id, version }) => `${id}@${version}`),
      // Installing takes the digest from the preview, which ties it to exactly what was inspected.
      add: async (source: PluginSource) => {
        const preview = await market.sources.inspect(source)
        return market.install(preview.source!, preview.digest)
      },
    }
  }
  return { ...runtime, hosts, warnings, start }
}

export const fromMarket = (version = '1.0.0', id = 'acme/kit') => ({ type: 'market', id, version }) as const
export const fromFolder = (path: string) => ({ type: 'directory', path }) as const
export const inDevelopment = (path: string) => ({ type: 'directory', path, development: true }) as const
