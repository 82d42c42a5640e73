import {
  ConnectionChange,
  ConnectionDefinition,
  ConnectionStep,
  ConnectionValues,
  NewConnection,
} from '#shared/mcp/api.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ConnectionService } from './connection-service.ts'

interface Services {
  connections: ConnectionService
  /** A session's servers are fixed when it starts, so every change lets the next message begin with new ones. */
  invalidateSessions: () => void
}

export function connectionRoutes(server: HttpServer, { connections, invalidateSessions }: Services) {
  const changing = async <Answer>(change: Promise<Answer>) => {
    const answer = await change
    invalidateSessions()
    return answer
  }

  route(server, 'GET /connections', () => connections.list())
  route(server, 'POST /connections', { body: NewConnection, status: 201 }, ({ body }) =>
    changing(connections.create(body)),
  )
  route(server, 'GET /connections/:id', ({ params }) => connections.read(params.id))
  route(server, 'PATCH /connections/:id', { body: ConnectionChange }, ({ params, body }) =>
    changing(connections.update(params.id, body)),
  )
  route(server, 'DELETE /connections/:id', ({ params }) => changing(connections.remove(params.id)))

  route(server, 'GET /connections/:id/definition', ({ params }) => ({
    definition: connections.editableDefinition(params.id),
  }))
  route(server, 'PUT /connections/:id/definition', { body: ConnectionDefinition }, ({ params, body }) =>
    changing(connections.setDefinition(params.id, body.definition)),
  )
  route(server, 'GET /connections/:id/configuration', ({ params }) => connections.configuration(params.id))
  route(server, 'PUT /connections/:id/configuration', { body: ConnectionValues }, ({ params, body }) =>
    changing(connections.saveConfiguration(params.id, body.values)),
  )

  const step = {
    body: ConnectionStep,
    preValidation: async (request: { body: unknown }) => void (request.body ??= {}),
  }
  route(server, 'POST /connections/:id/test', step, ({ params, body }) =>
    connections.probe(params.id, 'test', body.input),
  )
  route(server, 'POST /connections/:id/auth-start', step, ({ params, body }) =>
    connections.probe(params.id, 'auth-start', body.input),
  )
  route(server, 'POST /connections/:id/auth-complete', step, async ({ params, body }) => {
    const result = await connections.probe(params.id, 'auth-complete', body.input)
    if (!result.authorizationUrl) invalidateSessions()
    return result
  })
}
