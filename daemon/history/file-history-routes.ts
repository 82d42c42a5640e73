import Type from 'typebox'
import type { HttpServer } from '../core/http/http-server.ts'
import { alwaysRefusedAs } from '../core/http/refused-as.ts'
import { FILE_HISTORY_AUTO_CLEAR_DAYS, type FileHistorySettingsStore } from './file-history-settings.ts'
import type { HistoryUpkeep } from './history-upkeep.ts'

const FileHistory = Type.Object(
  { autoClearDays: Type.Enum([...FILE_HISTORY_AUTO_CLEAR_DAYS]) },
  { additionalProperties: false },
)

export function fileHistoryRoutes(
  server: HttpServer,
  store: FileHistorySettingsStore,
  upkeep: HistoryUpkeep,
) {
  server.get('/settings/file-history', () => store.get())
  server.put('/settings/file-history', { schema: { body: FileHistory } }, async ({ body }) => {
    const settings = await store.set(body.autoClearDays).catch(alwaysRefusedAs(409))
    if (settings.autoClearDays > 0) void upkeep.pruneAll(0)
    return settings
  })
}
