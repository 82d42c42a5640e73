/*
 * Lets a plugin's page read and write its stored values over HTTP, one key at a time. Both routes
 * first find the page, then pass its project and plugin to the storage with the key from the path.
 */
import { PluginStorageBody, PluginStorageParams } from '#shared/plugins/pages/files-api.ts'
import { PLUGIN_UI_STORAGE_MAX_BYTES } from '#shared/plugins/pages/protocol.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import type { PageLookup, PageParams } from '../page-lookup.ts'
import type { PluginPageStorage } from './page-storage.ts'

export function storageRoutes(server: HttpServer, pages: PageLookup, storage: PluginPageStorage) {
  // Runs before storage is touched, so an unknown page gets a 404 and stores nothing.
  async function pagePlugin(params: PageParams) {
    const page = await pages.find(params)
    if (!page) throw new RequestError(404, 'No such plugin page in this project')
    return page
  }

  route(server, 'GET /projects/:projectId/plugin-storage/:publisher/:name/:key', async ({ params }) => {
    const { project, plugin } = await pagePlugin(params)
    return { value: await storage.get(project, plugin, params.key) }
  })
  // The extra 1024 bytes leave room for the JSON around the value.
  route(
    server,
    'PUT /projects/:projectId/plugin-storage/:publisher/:name/:key',
    { params: PluginStorageParams, body: PluginStorageBody, bodyLimit: PLUGIN_UI_STORAGE_MAX_BYTES + 1024 },
    async ({ params, body }) => {
      const { project, plugin } = await pagePlugin(params)
      await storage.set(project, plugin, params.key, body.value)
    },
  )
}
