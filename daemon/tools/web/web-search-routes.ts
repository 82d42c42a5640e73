import { WebSearchSettingsUpdate } from '#shared/agent/api.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import type { WebSearchSettingsStore } from './web-search-settings.ts'

interface Services {
  webSearchSettings: WebSearchSettingsStore
  /** Lets every conversation's next turn begin with the tools that it may use now. */
  invalidateSessions: () => void
}

/** How the agent searches the web. */
export function webSearchRoutes(server: HttpServer, { webSearchSettings, invalidateSessions }: Services) {
  route(server, 'GET /settings/web-search', () => webSearchSettings.get())
  route(server, 'PUT /settings/web-search', { body: WebSearchSettingsUpdate }, async ({ body }) => {
    const settings = await webSearchSettings.update(body).catch(alwaysRefusedAs(400))
    invalidateSessions()
    return settings
  })
}
