import { CloudSession } from '#shared/media/providers-api.ts'
import { clientSignal } from '../../../core/http/client-signal.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import type { CloudModelsClient } from './index.ts'

/** In local debug mode the account is a made-up one, which the cloud never hears of. */
export function cloudRoutes(
  server: HttpServer,
  { cloud, localDebug }: { cloud: CloudModelsClient; localDebug: boolean },
) {
  route(server, 'PUT /cloud/session', { body: CloudSession }, ({ body }) => {
    void cloud.setSession(localDebug ? null : body) // the verification can take tens of seconds
  })
  route(server, 'GET /cloud/quotas', () => cloud.quotas())
  route(server, 'GET /cloud/jobs', () => cloud.jobs())
  route(server, 'GET /cloud/jobs/:id/result', async ({ params }, reply) => {
    const model = await cloud.result(params.id, clientSignal(reply))
    return reply.type('model/gltf-binary').send(model)
  })
}
