/*
 * Serves the question delay over HTTP, reading and changing it through the store, and tells the
 * caller's callback when the delay becomes zero.
 */
import { QuestionSettingsUpdate } from '#shared/core/api.ts'
import type { HttpServer } from '../http/http-server.ts'
import { alwaysRefusedAs } from '../http/refused-as.ts'
import { route } from '../http/route.ts'
import type { QuestionnaireSettingsStore } from './questionnaire-settings.ts'

export function questionnaireRoutes(
  server: HttpServer,
  store: QuestionnaireSettingsStore,
  holdQuestionnaires: () => void,
) {
  route(server, 'GET /settings/questions', () => store.get())
  route(server, 'PUT /settings/questions', { body: QuestionSettingsUpdate }, async ({ body }) => {
    const settings = await store.set(body.delaySeconds).catch(alwaysRefusedAs(409))
    // Zero means no automatic answers; this is reached only after the new delay was written.
    if (settings.delaySeconds === 0) holdQuestionnaires()
    return settings
  })
}
