import { VoiceQuery } from '#shared/media/providers-api.ts'
import { ModelRef } from '#shared/models/model-ref-schema.ts'
import { clientSignal } from '../core/http/client-signal.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { route } from '../core/http/route.ts'
import type { ProviderAudio } from './audio/audio-generation.ts'
import type { ProviderModels3D } from './model3d/provider-models3d.ts'

interface Services {
  audio: Pick<ProviderAudio, 'voices'>
  models3D: Pick<ProviderModels3D, 'operationModels' | 'balance'>
}

/** What the canvas and the settings ask of single media providers. */
export function mediaProviderRoutes(server: HttpServer, { audio, models3D }: Services) {
  route(server, 'GET /audio-providers/:provider/voices', { query: VoiceQuery }, ({ params, query }, reply) =>
    audio.voices(params.provider, query, clientSignal(reply)),
  )
  route(server, 'GET /model3d-operations', () => models3D.operationModels())
  route(server, 'GET /model3d-balance', { query: ModelRef }, ({ query }, reply) =>
    models3D.balance(query, clientSignal(reply)),
  )
}
