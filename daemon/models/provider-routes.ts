import Type from 'typebox'
import { RESPONSES_TRANSPORT_MODES } from '#shared/core/contracts.ts'
import { interfaceLocale, type InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { ModelAuthEvent } from '#shared/models/sign-in.ts'
import { RequestError, withErrorReplies } from '../core/http/error-reply.ts'
import { streamCursor, type EventStreams } from '../core/http/event-stream.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { refusedAs } from '../core/http/refused-as.ts'
import type { ModelAuthManager } from './model-auth.ts'
import type { ProviderConnections } from './provider-connections.ts'
import type { ProviderModels } from './provider-models.ts'
import { MODEL_CATALOG_REFRESH_ERROR } from './runtime/model-catalog-refresh.ts'
import type { ModelEndpointSettingsStore } from './runtime/model-endpoint-settings.ts'

/** A plugin's provider is set up and removed with the plugin. */
export const PLUGIN_PROVIDER_ERROR = "This provider comes from a plugin. Set it up on the plugin's page."

const ROOT = '/settings/models/providers'
/** Two thousand models with all that is known of them. */
const MAX_PROVIDER_BYTES = 8 * 1024 * 1024
const closed = { additionalProperties: false }
const Provider = Type.Object({ providerId: Type.String() })
const ProviderModel = Type.Object({ providerId: Type.String(), modelId: Type.String() })
const Operation = Type.Object({ operationId: Type.String() })
const EnabledSwitch = Type.Object({ enabled: Type.Boolean() }, closed)
const Transport = Type.Object({ mode: Type.Enum([...RESPONSES_TRANSPORT_MODES]) }, closed)
const Endpoint = Type.Object({ baseUrl: Type.String({ minLength: 1, maxLength: 2000 }) }, closed)
const SignIn = Type.Object({ method: Type.Enum(['api_key', 'oauth']) }, closed)
const SignInAnswer = Type.Object(
  { promptId: Type.String({ minLength: 1, maxLength: 100 }), value: Type.String({ maxLength: 100_000 }) },
  closed,
)
const Visibility = Type.Object(
  {
    ids: Type.Array(Type.String({ minLength: 1, maxLength: 200 }), { minItems: 1, maxItems: 10_000 }),
    visible: Type.Boolean(),
  },
  closed,
)

interface Services {
  providerSummaries: (locale?: InterfaceLocale) => Promise<ProviderSummary[]>
  connections: ProviderConnections
  providerModels: ProviderModels
  openAIEndpoint: ModelEndpointSettingsStore
  modelAuth: ModelAuthManager
  streams: EventStreams
  isPluginProvider?: (provider: string) => boolean
}

/** What the provider settings show and change. */
export function providerRoutes(server: HttpServer, services: Services) {
  withErrorReplies(server, (scope) => {
    connectionRoutes(scope, services)
    providerModelRoutes(scope, services)
    signInRoutes(scope, services)
  })
}

function connectionRoutes(server: HttpServer, services: Services) {
  const { connections, openAIEndpoint, providerSummaries } = services

  server.get(
    '/settings/providers',
    { schema: { querystring: Type.Object({ locale: Type.Optional(Type.String()) }) } },
    ({ query }) => providerSummaries(interfaceLocale(query.locale)),
  )
  server.patch(
    `${ROOT}/:providerId/enabled`,
    { schema: { params: Provider, body: EnabledSwitch } },
    ({ params, body }) => connections.setEnabled(params.providerId, body.enabled),
  )
  server.post(`${ROOT}/discover`, ({ body }) => connections.discover(body).catch(refusedAs(400)))
  const bodyLimit = MAX_PROVIDER_BYTES
  server.post(`${ROOT}/custom`, { bodyLimit }, async ({ body }, reply) =>
    reply.code(201).send(await connections.createCustomProvider(body).catch(refusedAs(400))),
  )
  server.get(`${ROOT}/:providerId/custom`, { schema: { params: Provider } }, ({ params }) =>
    connections.customProvider(params.providerId),
  )
  server.put(`${ROOT}/:providerId/custom`, { bodyLimit, schema: { params: Provider } }, ({ params, body }) =>
    connections.updateCustomProvider(params.providerId, body).catch(refusedAs(400)),
  )
  server.delete(`${ROOT}/:providerId/custom`, { schema: { params: Provider } }, async ({ params }, reply) => {
    await connections.removeCustomProvider(params.providerId)
    return reply.code(204).send()
  })
  server.delete(`${ROOT}/:providerId`, { schema: { params: Provider } }, async ({ params }, reply) => {
    refusePluginProvider(services, params.providerId)
    await connections.remove(params.providerId)
    return reply.code(204).send()
  })
  server.get(`${ROOT}/openai/endpoint`, async () => openAIEndpoint.get())
  server.put(`${ROOT}/openai/endpoint`, { schema: { body: Endpoint } }, ({ body }) =>
    connections.setOpenAIEndpoint(body.baseUrl).catch(refusedAs(400)),
  )
  server.get(`${ROOT}/:providerId/transport`, { schema: { params: Provider } }, ({ params }) =>
    connections.responsesTransport(params.providerId),
  )
  server.put(
    `${ROOT}/:providerId/transport`,
    { schema: { params: Provider, body: Transport } },
    ({ params, body }) =>
      connections.setResponsesTransport(params.providerId, body.mode).catch(refusedAs(400)),
  )
}

function providerModelRoutes(server: HttpServer, services: Services) {
  const { providerModels } = services
  const models = `${ROOT}/:providerId/models`

  server.get(models, { schema: { params: Provider } }, ({ params }) => providerModels.list(params.providerId))
  server.post(`${models}/refresh`, { schema: { params: Provider } }, async ({ params }, reply) => {
    try {
      return await providerModels.refresh(params.providerId)
    } catch (error) {
      if (error instanceof RequestError) throw error
      return reply.code(503).send({ error: MODEL_CATALOG_REFRESH_ERROR })
    }
  })
  server.put(`${models}/visibility`, { schema: { params: Provider, body: Visibility } }, ({ params, body }) =>
    providerModels.setVisibility(params.providerId, body.ids, body.visible).catch(refusedAs(400)),
  )
  server.post(`${models}/custom`, { schema: { params: Provider } }, async ({ params, body }, reply) =>
    reply.code(201).send(await providerModels.add(params.providerId, body).catch(refusedAs(400))),
  )
  server.put(`${models}/:modelId`, { schema: { params: ProviderModel } }, ({ params, body }) =>
    providerModels.edit3D(params.providerId, params.modelId, body).catch(refusedAs(400)),
  )
  server.delete(`${models}/:modelId/overrides`, { schema: { params: ProviderModel } }, ({ params }) =>
    providerModels.resetOfficial3D(params.providerId, params.modelId),
  )
  server.delete(`${models}/custom/:modelId`, { schema: { params: ProviderModel } }, async ({ params }) => {
    refusePluginProvider(services, params.providerId)
    return providerModels.remove(params.providerId, params.modelId).catch(refusedAs(400))
  })
}

function signInRoutes(server: HttpServer, services: Services) {
  const { modelAuth, streams } = services
  const operation = '/settings/model-auth/:operationId'

  server.post(
    `${ROOT}/:providerId/login`,
    { schema: { params: Provider, body: SignIn } },
    async ({ params, body }, reply) => {
      refusePluginProvider(services, params.providerId)
      return reply.code(202).send({ operationId: await modelAuth.start(params.providerId, body.method) })
    },
  )
  server.delete(
    `${ROOT}/:providerId/credential`,
    { schema: { params: Provider } },
    async ({ params }, reply) => {
      refusePluginProvider(services, params.providerId)
      await modelAuth.logout(params.providerId)
      return reply.code(204).send()
    },
  )
  server.post(
    `${operation}/respond`,
    { schema: { params: Operation, body: SignInAnswer } },
    async ({ params, body }, reply) => {
      modelAuth.respond(params.operationId, body.promptId, body.value)
      return reply.code(204).send()
    },
  )
  server.delete(operation, { schema: { params: Operation } }, async ({ params }, reply) => {
    modelAuth.cancel(params.operationId)
    return reply.code(204).send()
  })
  server.get(`${operation}/events`, { schema: { params: Operation } }, async (request, reply) => {
    const { operationId } = request.params
    const earlier = modelAuth.eventsSince(operationId, streamCursor(request))
    const isOver = isEnd(modelAuth.eventsSince(operationId, 0).at(-1))
    const stream = streams.open(request, reply)
    const send = (event: ModelAuthEvent) => {
      stream.send({ id: event.id, event: 'model-auth', data: event })
      if (isEnd(event)) stream.end()
    }
    earlier.forEach(send)
    if (isOver) stream.end()
    else stream.keepOpen(modelAuth.subscribe(operationId, send))
  })
}

function isEnd(event: ModelAuthEvent | undefined) {
  return event?.type === 'completed' || event?.type === 'cancelled' || event?.type === 'error'
}

function refusePluginProvider({ isPluginProvider }: Services, provider: string) {
  if (isPluginProvider?.(provider)) throw new RequestError(409, PLUGIN_PROVIDER_ERROR)
}
