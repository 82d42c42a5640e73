import Type from 'typebox'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { withErrorReplies } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { MessageIntake } from '../message-intake/index.ts'
import { TurnRequest } from '../message-intake/turn-request.ts'
import { ConversationParams, findConversation, type LookupServices } from './lookups.ts'

/** Images travel inside the message. */
const MAX_MESSAGE_BYTES = 256 * 1024 * 1024

export function turnRoutes(server: HttpServer, services: LookupServices & { intake: MessageIntake }) {
  withErrorReplies(server, (scope) => {
    scope.post(
      '/projects/:projectId/conversations/:conversationId/turns',
      {
        bodyLimit: MAX_MESSAGE_BYTES,
        schema: {
          params: ConversationParams,
          querystring: Type.Object({ locale: Type.Optional(Type.Unknown()) }),
          body: TurnRequest,
        },
      },
      async ({ params, query, body }, reply) => {
        const { project, conversation } = await findConversation(services, params)
        const locale = interfaceLocale(query.locale)
        return reply.code(202).send(await services.intake.receive(project, conversation, body, locale))
      },
    )
  })
}
