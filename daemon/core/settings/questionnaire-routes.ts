import Type from 'typebox'
import type { HttpServer } from '../http/http-server.ts'
import { alwaysRefusedAs } from '../http/refused-as.ts'
import { QUESTION_DELAYS, type QuestionnaireSettingsStore } from './questionnaire-settings.ts'

const Questions = Type.Object(
  { delaySeconds: Type.Enum([...QUESTION_DELAYS]) },
  { additionalProperties: false },
)

export function questionnaireRoutes(
  server: HttpServer,
  store: QuestionnaireSettingsStore,
  holdQuestionnaires: () => void,
) {
  server.get('/settings/questions', () => store.get())
  server.put('/settings/questions', { schema: { body: Questions } }, async ({ body }) => {
    const settings = await store.set(body.delaySeconds).catch(alwaysRefusedAs(409))
    if (settings.delaySeconds === 0) holdQuestionnaires()
    return settings
  })
}
