import { AnimationQuery } from '#shared/media/providers-api.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ToolRunner } from './index.ts'

/** The moves that a provider and rig offer, chosen as an animation run chooses them. */
export function animationRoute(server: HttpServer, runner: Pick<ToolRunner, 'animationActions'>) {
  route(server, 'GET /model3d-animations', { query: AnimationQuery }, ({ query }, reply) => {
    const { provider, id, rigModel, rigType } = query
    if (!provider !== !id) throw new RequestError(400, 'Specify provider and model ID together')
    const model = provider && id ? { provider, id } : undefined
    return runner.animationActions(model, { rigModel, rigType }, clientSignal(reply))
  })
}
