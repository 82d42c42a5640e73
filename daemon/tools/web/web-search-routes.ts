import Type from 'typebox'
import { withErrorReplies } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import type { WebSearchSettingsStore } from './web-search-settings.ts'

interface Services {
  webSearchSettings: WebSearchSettingsStore
  /** Lets every conversation's next turn begin with the tools that it may use now. */
  invalidateSessions: () => void
}

const closed = { additionalProperties: false }
/** Absent keeps the key, null removes it. */
const key = Type.Optional(Type.Union([Type.String({ maxLength: 10_000 }), Type.Null()]))
const text = (maxLength: number) => Type.String({ minLength: 1, maxLength })
const webSearchSettingsSchema = Type.Object(
  {
    enabled: Type.Boolean(),
    provider: Type.Enum(['auto', 'exa', 'parallel', 'custom']),
    fallback: Type.Boolean(),
    exaApiKey: key,
    parallelApiKey: key,
    custom: Type.Optional(
      Type.Object({ name: text(100), endpoint: text(2000), toolName: text(200), apiKey: key }, closed),
    ),
  },
  closed,
)

/** How the agent searches the web. */
export function webSearchRoutes(server: HttpServer, { webSearchSettings, invalidateSessions }: Services) {
  const path = '/settings/web-search'
  withErrorReplies(server, (scope) => {
    scope.get(path, async () => webSearchSettings.get())
    scope.put(path, { schema: { body: webSearchSettingsSchema } }, async ({ body }) => {
      const settings = await webSearchSettings.update(body).catch(alwaysRefusedAs(400))
      invalidateSessions()
      return settings
    })
  })
}
