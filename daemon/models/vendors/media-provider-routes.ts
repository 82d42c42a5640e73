/*
 * Registers the HTTP routes for cloud 3D results, voices, animations and 3D balances, each only
 * when its service is passed in. Requests are checked against a schema, handed to the service and
 * answered through one wrapper, which turns an error with a status code into a reply with its
 * message.
 */
import type { FastifyReply } from 'fastify'
import Type from 'typebox'
import { ModelRef } from '#shared/models/model-ref.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'

/**
 * Also gives the type of the page that the audio service receives, so the check and the type
 * change together.
 */
const VoiceQuery = Type.Object({
  search: Type.Optional(Type.String({ maxLength: 200 })),
  pageToken: Type.Optional(Type.String({ minLength: 1, maxLength: 2000 })),
})
const AnimationQuery = Type.Object({
  provider: Type.Optional(Type.String()),
  id: Type.Optional(Type.String()),
  rigModel: Type.Optional(Type.String()),
  rigType: Type.Optional(Type.String()),
})

interface Services {
  cloudModels?: { result(jobId: string): Promise<Uint8Array> }
  audio?: { voices(provider: string, page: Type.Static<typeof VoiceQuery>): Promise<unknown> }
  animations?: { actions(model: ModelRef | undefined, rig: Rig): Promise<unknown> }
  models3D?: { balance(model: ModelRef): Promise<unknown> }
}

interface Rig {
  rigModel?: string
  rigType?: string
}

/** What the canvas and the settings ask of single media providers. */
export function mediaProviderRoutes(server: HttpServer, services: Services) {
  const { cloudModels, audio, animations, models3D } = services
  if (cloudModels) {
    server.get(
      '/cloud/jobs/:id/result',
      { schema: { params: Type.Object({ id: Type.String() }) } },
      ({ params }, reply) =>
        withVendorStatus(reply, async () => {
          const bytes = await cloudModels.result(params.id)
          return reply.type('model/gltf-binary').send(Buffer.from(bytes))
        }),
    )
  }
  if (audio) {
    const schema = { params: Type.Object({ provider: Type.String() }), querystring: VoiceQuery }
    server.get('/audio-providers/:provider/voices', { schema }, ({ params, query }, reply) =>
      withVendorStatus(reply, () => audio.voices(params.provider, query)),
    )
  }
  if (animations) {
    server.get('/model3d-animations', { schema: { querystring: AnimationQuery } }, ({ query }, reply) => {
      // What is left after the model's two fields describes the rig.
      const { provider, id, ...rig } = query
      // Absent and empty count alike. Only a provider without an ID, or the reverse, makes the two
      // sides differ and fails with 400; with neither, the request goes on without a model.
      if (!provider !== !id) throw new RequestError(400, 'Specify provider and model ID together')
      const model = provider && id ? { provider, id } : undefined
      return withVendorStatus(reply, () => animations.actions(model, rig))
    })
  }
  if (models3D) {
    server.get('/model3d-balance', { schema: { querystring: ModelRef } }, ({ query }, reply) =>
      withVendorStatus(reply, () => models3D.balance(query)),
    )
  }
}

/** A vendor that is down answers 503 with its sentence, which the frame would keep to itself. */
async function withVendorStatus(reply: FastifyReply, work: () => Promise<unknown>) {
  try {
    // The `await` is needed: a bare returned promise would reject outside this `try`, and the
    // status would not be handled here.
    return await work()
  } catch (error) {
    const { statusCode, message } = error as Error & { statusCode?: number }
    // An error without a code, or with 0, goes on to the server's own error handling.
    if (!statusCode) throw error
    // An error with 503 and the message "Busy" becomes a 503 reply with "Busy" in its `error`
    // field.
    return reply.code(statusCode).send({ error: message })
  }
}
