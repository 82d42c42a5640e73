/*
 * Runs the daemon's media providers over a single made-up plugin, with its adapter written to a
 * temporary folder and its network replaced by a function. The plugin list and the key are looked
 * up in a shared `state` at each call, so a test can switch the plugin off or take its key away
 * between calls. Requests and log lines collect in arrays that the test holds as well.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ManifestProviderMedia } from '#shared/plugins/manifest/media-schema.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { createPluginMediaProviders } from '../../../daemon/plugins/media/index.ts'
import { pluginManifest } from '../../plugins/plugin-folders.ts'
import { temporaryFolder } from '../temporary-folder.ts'

/**
 * Contains the entry's id "acme/kit" and the provider's id "main" from below, so they have to
 * change together.
 */
export const PROVIDER = 'plugin.acme.kit.main'

interface Options {
  media: Omit<ManifestProviderMedia, 'adapter'>
  /** The text of the adapter module's default export. */
  adapter: string
  /** The vendor. */
  answer?: (url: string, init: RequestInit) => Response | Promise<Response>
  /**
   * Left out, a new temporary folder is used. Pass the `dataDirectory` of an earlier start to work
   * on the same data again.
   */
  dataDirectory?: string
}

/** The media providers over one plugin, "acme/kit", without a service. `state` can be changed meanwhile. */
export async function startMediaPlugin({ media, adapter, answer, dataDirectory }: Options) {
  const root = await temporaryFolder()
  await writeFile(join(root, 'adapter.js'), `export default ${adapter}`)
  const provider = { id: 'main', title: 'Acme', apiKey: 'key', media: { ...media, adapter: './adapter.js' } }
  const manifest = pluginManifest({
    capabilities: { network: ['api.acme.test'] },
    configuration: { key: { type: 'secret', title: 'Key' } },
    contributes: { providers: [provider] },
  })
  const entry = { id: 'acme/kit', root, digest: 'd1', manifest, strings: {} } as unknown as PluginIndexEntry
  const state = { key: 'acme/key+0123456789' as string | undefined, isOn: true, entry }
  const requests: string[] = []
  const log: string[] = []
  const directory = dataDirectory ?? (await temporaryFolder())
  const providers = createPluginMediaProviders({
    plugins: {
      everyProject: async () => (state.isOn ? [state.entry] : []),
      values: { secret: () => state.key, view: () => ({}) },
    },
    dataDirectory: directory,
    request: async (input, init = {}) => {
      const { method, url } = new Request(input, { method: init.method })
      requests.push(`${method} ${new URL(url).pathname}`)
      return (await answer?.(url, init)) ?? new Response(null, { status: 404 })
    },
    log: { info: (_fields: object, line: string) => void log.push(line) } as never,
    mediaTools: { withMediaTask: (run) => run(), composeGif: () => Promise.reject(new Error('No FFmpeg')) },
  })
  // `item` keeps the first entry, even when a test puts another into `state.entry`.
  return {
    providers,
    state,
    requests,
    log,
    dataDirectory: directory,
    item: { id: PROVIDER, entry, provider, media: provider.media },
  }
}
