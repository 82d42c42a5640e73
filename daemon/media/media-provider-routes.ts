import { AnimationQuery, VoiceQuery } from '#shared/media/providers-api.ts'
import { ModelRef } from '#shared/models/model-ref.ts'
import { clientSignal } from '../core/http/client-signal.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { route } from '../core/http/route.ts'
import type { ProviderAudio } from './audio/audio-generation.ts'
import type { ProviderModels3D } from './model3d/provider-models3d.ts'

interface Services {
  audio: Pick<ProviderAudio, 'voices'>
  models3D: Pick<ProviderModels3D, 'operationModels' | 'animations' | 'balance'>
}

/** What the canvas and the settings ask of single media providers. */
export function mediaProviderRoutes(server: HttpServer, { audio, models3D }: Services) {
  route(server, 'GET /audio-providers/:provider/voices', { query: VoiceQuery }, ({ params, query }, reply) =>
    audio.voices(params.provider, query, clientSignal(reply)),
  )
  route(server, 'GET /model3d-operations', () => models3D.operationModels())
  route(server, 'GET /model3d-animations', { query: AnimationQuery }, ({ query }, reply) => {
    const { provider, id, rigModel, rigType } = query
    if (!provider !== !id) throw new RequestError(400, 'Specify provider and model ID together')
    const model = provider && id ? { provider, id } : undefined
    return models3D.animations(clientSignal(reply), model, { rigModel, rigType })
  })
  route(server, 'GET /model3d-balance', { query: ModelRef }, ({ query }, reply) =>
    models3D.balance(query, clientSignal(reply)),
  )
}
