/*
 * Serves the file history settings over HTTP: a GET reads them, and a PUT stores a new age and
 * answers with what was saved. An age above zero also sets off a prune of the projects.
 */
import { FileHistoryUpdate } from '#shared/history/api.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { alwaysRefusedAs } from '../core/http/refused-as.ts'
import { route } from '../core/http/route.ts'
import { type FileHistorySettingsStore } from './file-history-settings.ts'
import type { HistoryUpkeep } from './history-upkeep.ts'

export function fileHistoryRoutes(
  server: HttpServer,
  store: FileHistorySettingsStore,
  upkeep: HistoryUpkeep,
) {
  route(server, 'GET /settings/file-history', () => store.get())
  route(server, 'PUT /settings/file-history', { body: FileHistoryUpdate }, async ({ body }) => {
    const settings = await store.set(body.autoClearDays).catch(alwaysRefusedAs(409))
    // Passes 0 in place of the default interval of one day. The answer doesn't wait for the
    // pruning.
    if (settings.autoClearDays > 0) void upkeep.pruneAll(0)
    return settings
  })
}
