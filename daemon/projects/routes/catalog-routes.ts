import type { FastifyBaseLogger } from 'fastify'
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { LocationUpdate } from '#shared/projects/api.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import { ExampleError } from '../examples/index.ts'
import { availableProjectTypes } from '../project-types/index.ts'
import type { NewProjectServices } from '../requests/new-project.ts'
import { sendWebp } from './image-routes.ts'

/** What a new project can start from, and where it goes. */
export function catalogRoutes(server: HttpServer, { projects, examples, pluginTypes }: NewProjectServices) {
  const location = () => ({
    ...(projects.location !== undefined && { location: projects.location }),
    storage: projects.storage,
  })
  route(server, 'GET /settings/project-location', location)
  route(server, 'PUT /settings/project-location', { body: LocationUpdate }, async ({ body }) => {
    await projects.setLocation(body.location ?? undefined)
    return location()
  })

  route(server, 'GET /project-types', { query: LocaleQuery }, ({ query }) =>
    availableProjectTypes(pluginTypes, interfaceLocale(query.locale)),
  )

  route(server, 'GET /examples', () => examples.list())
  route(server, 'POST /examples/:exampleId/play', async ({ params, log }) => ({
    url: await examples.playUrl(params.exampleId).catch(logExampleFailure(log)),
  }))
  route(server, 'GET /examples/:exampleId/cover', async ({ params }, reply) => {
    const cover = await examples.cover(params.exampleId)
    if (!cover) throw new RequestError(404, 'Example not found')
    return sendWebp(reply, cover)
  })
}

/** For a promise's `catch`: logs why an example could not be prepared, and rethrows. */
export function logExampleFailure(log: FastifyBaseLogger) {
  return (error: unknown): never => {
    if (error instanceof ExampleError) log.warn({ err: error }, 'Could not prepare example')
    throw error
  }
}
