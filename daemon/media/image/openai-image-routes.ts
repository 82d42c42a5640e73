import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import type { OpenAIImageConnection } from './openai-image-connection.ts'

/** The bodies have no schema: the connection's own rules word each refusal for the person. */
export function openAIImageRoutes(server: HttpServer, connection: OpenAIImageConnection) {
  route(server, 'GET /settings/models/providers/openai/images', () => connection.get())
  route(server, 'PUT /settings/models/providers/openai/images', ({ body }) =>
    connection.update(body).catch(refusedAs(400)),
  )
  route(server, 'DELETE /settings/models/providers/openai/images', () => connection.disable())
  route(server, 'POST /settings/models/providers/openai/images/discover', ({ body }) =>
    connection.discover(body).catch(refusedAs(400)),
  )
}
