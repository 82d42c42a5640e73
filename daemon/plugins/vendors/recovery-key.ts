import { networkCovers } from '#shared/plugins/manifest/mcp-servers.ts'
import { Model3DGenerationError } from '../../media/media-error.ts'
import { model3DPlugin } from '../../media/migration/model3d-references.ts'
import type { AuthorizeRecovery } from '../../media/migration/task-recovery.ts'
import { offeredProviders, providerKey, type MediaPlugins } from '../media/provider-items.ts'

interface Needs {
  plugins: MediaPlugins
  isEnabled: (provider: string) => boolean
  /** Whether the vendor's plugin is still the reviewed one. */
  isReviewed: (pluginId: string) => Promise<boolean>
}

/** The key of the plugin that a 3D vendor has moved to, for the tasks of its built-in connection. */
export function recoveryKey({ plugins, isEnabled, isReviewed }: Needs): AuthorizeRecovery {
  return async ({ references: { source, target } }, url) => {
    const unavailable = () =>
      new Model3DGenerationError(
        'Enable the reviewed 3D plugin and configure its original API key to resume this task',
        409,
      )
    if (!isEnabled(target) || !(await isReviewed(model3DPlugin(source)))) throw unavailable()
    const item = (await offeredProviders(plugins)).find(({ id }) => id === target)
    if (item && url && !networkCovers(item.entry.manifest.capabilities?.network, url))
      throw new Model3DGenerationError(
        'The native 3D recovery address is not on an approved plugin host',
        409,
      )
    const key = item && providerKey(plugins, item)
    if (!key) throw unavailable()
    return key
  }
}
