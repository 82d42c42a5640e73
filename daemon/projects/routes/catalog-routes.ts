import Type from 'typebox'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { ExampleStore } from '../examples/index.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { availableProjectTypes, type PluginProjectTypes } from '../project-types/index.ts'
import { sendWebp } from './image-routes.ts'

interface Services {
  projects: ProjectManager
  examples: ExampleStore
  pluginTypes?: PluginProjectTypes
}

const Location = Type.Object(
  { location: Type.Union([Type.String({ minLength: 1, maxLength: 4096 }), Type.Null()]) },
  { additionalProperties: false },
)
const exampleParams = Type.Object({ exampleId: Type.String() })
const LocaleQuery = Type.Object({ locale: Type.Optional(Type.Unknown()) })

/** What a new project can start from, and where it goes. */
export function catalogRoutes(server: HttpServer, { projects, examples, pluginTypes }: Services) {
  const location = () => ({
    ...(projects.location !== undefined && { location: projects.location }),
    storage: projects.storage,
  })
  server.get('/settings/project-location', async () => location())
  server.put('/settings/project-location', { schema: { body: Location } }, async ({ body }) => {
    await projects.setLocation(body.location ?? undefined)
    return location()
  })

  server.get('/project-types', { schema: { querystring: LocaleQuery } }, ({ query }) =>
    availableProjectTypes(pluginTypes, interfaceLocale(query.locale)),
  )

  server.get('/examples', async () => examples.list())
  server.post('/examples/:exampleId/play', { schema: { params: exampleParams } }, async ({ params }) => ({
    url: await examples.playUrl(params.exampleId),
  }))
  server.get(
    '/examples/:exampleId/cover',
    { schema: { params: exampleParams } },
    async ({ params }, reply) => {
      const cover = await examples.cover(params.exampleId)
      if (!cover) throw new RequestError(404, 'Example not found')
      return sendWebp(reply, cover)
    },
  )
}
