/*
 * Registers the HTTP routes behind the provider settings and hands each request to one of the
 * services passed in. The handlers are thin: they pick path parameters and body apart, turn some
 * rejections into status codes, and hold plugin providers back from removal, login and logout.
 * Sign-in spans several requests: the login route answers with an operation id, and the event
 * stream, the answers and the cancel route all use that id afterwards.
 */
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale, type InterfaceLocale } from '#shared/core/interface-locale.ts'
import {
  ModelVisibility,
  ProviderEndpoint,
  ProviderSwitch,
  ProviderTransport,
  SignInAnswer,
  SignInRequest,
} from '#shared/models/api.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { ModelAuthEvent } from '#shared/models/sign-in.ts'
import { RequestError } from '../core/http/error-reply.ts'
import { streamCursor, type EventStreams } from '../core/http/event-stream.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { refusedAs } from '../core/http/refused-as.ts'
import { route } from '../core/http/route.ts'
import type { ModelAuthManager } from './model-auth.ts'
import type { ProviderConnections } from './provider-connections.ts'
import type { ProviderModels } from './provider-models.ts'
import { MODEL_CATALOG_REFRESH_ERROR } from './runtime/model-catalog-refresh.ts'
import type { ModelEndpointSettingsStore } from './runtime/model-endpoint-settings.ts'

/** A plugin's provider is set up and removed with the plugin. */
export const PLUGIN_PROVIDER_ERROR = "This provider comes from a plugin. Set it up on the plugin's page."

/** Two thousand models with all that is known of them. */
const MAX_PROVIDER_BYTES = 8 * 1024 * 1024
/**
 * Passed whole to each group of routes, because refusePluginProvider reads isPluginProvider from
 * it while the groups take out just the services they call.
 */
interface Services {
  providerSummaries: (locale?: InterfaceLocale) => Promise<ProviderSummary[]>
  connections: ProviderConnections
  providerModels: ProviderModels
  openAIEndpoint: ModelEndpointSettingsStore
  modelAuth: ModelAuthManager
  streams: EventStreams
  recheckCodexImages: () => Promise<ProviderSummary>
  isPluginProvider: (provider: string) => boolean
}

/** What the provider settings show and change. */
export function providerRoutes(server: HttpServer, services: Services) {
  connectionRoutes(server, services)
  providerModelRoutes(server, services)
  signInRoutes(server, services)
}

function connectionRoutes(server: HttpServer, services: Services) {
  const { connections, openAIEndpoint, providerSummaries } = services

  // Named like the route option so that it can be passed in shorthand. It is given only to the two
  // routes that write a whole custom provider: 8 * 1024 * 1024 is 8,388,608 bytes, which leaves
  // about 4 KB for each of two thousand models.
  const bodyLimit = MAX_PROVIDER_BYTES

  route(server, 'GET /settings/providers', { query: LocaleQuery }, ({ query }) =>
    providerSummaries(interfaceLocale(query.locale)),
  )
  route(
    server,
    'PATCH /settings/models/providers/:providerId/enabled',
    { body: ProviderSwitch },
    ({ params, body }) => connections.setEnabled(params.providerId, body.enabled),
  )
  route(server, 'DELETE /settings/models/providers/:providerId', ({ params }) => {
    // The check has to come before the removal, since it stops the request by throwing.
    refusePluginProvider(services, params.providerId)
    return connections.remove(params.providerId)
  })
  route(server, 'GET /settings/models/providers/:providerId/transport', ({ params }) =>
    connections.responsesTransport(params.providerId),
  )
  route(
    server,
    'PUT /settings/models/providers/:providerId/transport',
    { body: ProviderTransport },
    ({ params, body }) =>
      connections.setResponsesTransport(params.providerId, body.mode).catch(refusedAs(400)),
  )
  route(server, 'POST /settings/models/providers/codex-cli/images/recheck', () =>
    services.recheckCodexImages(),
  )
  route(server, 'GET /settings/models/providers/openai/endpoint', () => openAIEndpoint.get())
  route(server, 'PUT /settings/models/providers/openai/endpoint', { body: ProviderEndpoint }, ({ body }) =>
    connections.setOpenAIEndpoint(body.baseUrl).catch(refusedAs(400)),
  )

  // No body schema is named here, nor on the custom provider writes below, so the body goes on to
  // connections without a shape declared by the route.
  route(server, 'POST /settings/models/providers/discover', ({ body }) =>
    connections.discover(body).catch(refusedAs(400)),
  )
  route(server, 'POST /settings/models/providers/custom', { bodyLimit, status: 201 }, ({ body }) =>
    connections.createCustomProvider(body).catch(refusedAs(400)),
  )
  route(server, 'GET /settings/models/providers/:providerId/custom', ({ params }) =>
    connections.customProvider(params.providerId),
  )
  route(server, 'PUT /settings/models/providers/:providerId/custom', { bodyLimit }, ({ params, body }) =>
    connections.updateCustomProvider(params.providerId, body).catch(refusedAs(400)),
  )
  route(server, 'DELETE /settings/models/providers/:providerId/custom', ({ params }) =>
    connections.removeCustomProvider(params.providerId),
  )
}

function providerModelRoutes(server: HttpServer, services: Services) {
  const { providerModels } = services

  route(server, 'GET /settings/models/providers/:providerId/models', ({ params }) =>
    providerModels.list(params.providerId),
  )
  route(server, 'POST /settings/models/providers/:providerId/models/refresh', ({ params }) =>
    providerModels.refresh(params.providerId).catch((cause: unknown) => {
      // A RequestError already carries its own status and passes through unchanged. Any other
      // failure becomes a 503 with one fixed message, and the original error is kept as its cause.
      throw cause instanceof RequestError
        ? cause
        : new RequestError(503, MODEL_CATALOG_REFRESH_ERROR, {}, { cause })
    }),
  )
  route(
    server,
    'PUT /settings/models/providers/:providerId/models/visibility',
    { body: ModelVisibility },
    ({ params, body }) =>
      providerModels.setVisibility(params.providerId, body.ids, body.visible).catch(refusedAs(400)),
  )
  route(
    server,
    'POST /settings/models/providers/:providerId/models/custom',
    { status: 201 },
    ({ params, body }) => providerModels.add(params.providerId, body).catch(refusedAs(400)),
  )
  route(server, 'DELETE /settings/models/providers/:providerId/models/custom/:modelId', ({ params }) => {
    refusePluginProvider(services, params.providerId)
    return providerModels.remove(params.providerId, params.modelId).catch(refusedAs(400))
  })
  route(server, 'PUT /settings/models/providers/:providerId/models/:modelId', ({ params, body }) =>
    providerModels.edit3D(params.providerId, params.modelId, body).catch(refusedAs(400)),
  )
  route(server, 'DELETE /settings/models/providers/:providerId/models/:modelId/overrides', ({ params }) =>
    providerModels.resetOfficial3D(params.providerId, params.modelId),
  )
}

function signInRoutes(server: HttpServer, services: Services) {
  const { modelAuth, streams } = services

  // Answers 202 because the sign-in goes on after the reply. The client gets the operation id here
  // and follows progress through the events route.
  route(
    server,
    'POST /settings/models/providers/:providerId/login',
    { body: SignInRequest, status: 202 },
    async ({ params, body }) => {
      // Runs before start, so no operation is begun for a plugin's provider.
      refusePluginProvider(services, params.providerId)
      return { operationId: await modelAuth.start(params.providerId, body.method) }
    },
  )
  route(server, 'DELETE /settings/models/providers/:providerId/credential', ({ params }) => {
    refusePluginProvider(services, params.providerId)
    return modelAuth.logout(params.providerId)
  })
  route(
    server,
    'POST /settings/model-auth/:operationId/respond',
    { body: SignInAnswer },
    ({ params, body }) => {
      // The braces matter: the handler returns nothing, so whatever respond gives back is not sent
      // to the client.
      modelAuth.respond(params.operationId, body.promptId, body.value)
    },
  )
  route(server, 'DELETE /settings/model-auth/:operationId', ({ params }) => {
    modelAuth.cancel(params.operationId)
  })
  route(server, 'GET /settings/model-auth/:operationId/events', (request, reply) => {
    const { operationId } = request.params
    // Nothing is awaited between this read and the subscribe below, so no event can slip in
    // between the replayed ones and the live ones.
    const earlier = modelAuth.eventsSince(operationId, streamCursor(request))
    // Looks at the whole history, not at the replay alone. If events 1 to 3 exist, 3 is the last
    // one and a client returns with cursor 3, the replay is empty, yet the operation is over and
    // the stream must not be kept open.
    const isOver = isEnd(modelAuth.eventsSince(operationId, 0).at(-1))
    const stream = streams.open(request, reply)
    // Serves both replay and live events. The event id goes out with each one, which lets a
    // returning client say where it stopped.
    const send = (event: ModelAuthEvent) => {
      stream.send({ id: event.id, event: 'model-auth', data: event })
      if (isEnd(event)) stream.end()
    }
    earlier.forEach(send)
    // A finished operation is not subscribed to, as no further event would come to close the
    // stream.
    if (isOver) stream.end()
    else stream.keepOpen(modelAuth.subscribe(operationId, send))
  })
}

/**
 * No event at all counts as not over, which covers an operation that has not reported yet. A new
 * closing event type has to be added here, or its streams stay open.
 */
function isEnd(event: ModelAuthEvent | undefined) {
  return event?.type === 'completed' || event?.type === 'cancelled' || event?.type === 'error'
}

/**
 * Returns nothing and throws a 409 for a plugin's provider, so callers must run it before they
 * touch a service.
 */
function refusePluginProvider({ isPluginProvider }: Services, provider: string) {
  if (isPluginProvider(provider)) throw new RequestError(409, PLUGIN_PROVIDER_ERROR)
}
