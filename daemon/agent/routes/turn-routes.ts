import { TurnRequest } from '#shared/agent/turn-request.ts'
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { MessageIntake } from '../message-intake/index.ts'
import { findConversation, type LookupServices } from './lookups.ts'

/** Images are sent inline in the body. */
const MAX_MESSAGE_BYTES = 256 * 1024 * 1024

export function turnRoutes(server: HttpServer, services: LookupServices & { intake: MessageIntake }) {
  route(
    server,
    'POST /projects/:projectId/conversations/:conversationId/turns',
    { query: LocaleQuery, body: TurnRequest, bodyLimit: MAX_MESSAGE_BYTES, status: 202 },
    async ({ params, query, body }) => {
      const { project, conversation } = await findConversation(services, params)
      return services.intake.receive(project, conversation, body, interfaceLocale(query.locale))
    },
  )
}
