/*
 * Reads and changes the settings of model providers: keys, model lists, custom endpoints,
 * transport, image models and sign-ins. Requests that alter providers or their models are passed
 * through `changingModels`, while reading and discovering go out directly. A sign-in is a
 * conversation: starting it gives an operation id, and answering its prompts or cancelling it
 * needs that id.
 */
import type { ResponsesTransportMode } from '#shared/core/contracts.ts'
import type { OpenAIImageDiscovery, OpenAIImageInput } from '#shared/media/openai-images.ts'
import type { SingleKeyVendor } from '#shared/media/vendors-api.ts'
import type { ModelDefinition, ModelDiscoveryRequest } from '#shared/models/api.ts'
import type { CustomProviderInput } from '#shared/models/custom-provider.ts'
import type { SignInMethod } from '#shared/models/sign-in.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { request } from '../request.ts'
import { changingModels } from './models.ts'

export function listProviderSettings() {
  return request('GET /settings/providers', { query: { locale: currentLanguage } })
}

export function setProviderEnabled(providerId: string, enabled: boolean) {
  // `changingModels` receives a request that is already under way, so it can act on the outcome
  // but can't hold the request back. The other calls here that use it work the same way.
  return changingModels(
    request('PATCH /settings/models/providers/:providerId/enabled', {
      params: { providerId },
      body: { enabled },
    }),
  )
}

/**
 * The id is written into the route itself and isn't filled in as a parameter, which is why its
 * type is narrower than the plain string that the other functions take.
 */
export function saveProviderKey(providerId: SingleKeyVendor, apiKey: string) {
  return changingModels(request(`PUT /settings/models/providers/${providerId}`, { body: { apiKey } }))
}

export function deleteProvider(providerId: string) {
  return changingModels(request('DELETE /settings/models/providers/:providerId', { params: { providerId } }))
}

export function listProviderModels(providerId: string) {
  return request('GET /settings/models/providers/:providerId/models', { params: { providerId } })
}

/**
 * Unlike `listProviderModels`, this may change the list, so it is a POST and counts as a change of
 * models.
 */
export function refreshProviderModels(providerId: string) {
  return changingModels(
    request('POST /settings/models/providers/:providerId/models/refresh', { params: { providerId } }),
  )
}

/**
 * One value of `visible` applies to all the ids given, so showing some models and hiding others
 * takes two calls. The list is copied because the caller's is read-only.
 */
export function setProviderModelVisibility(providerId: string, ids: readonly string[], visible: boolean) {
  return changingModels(
    request('PUT /settings/models/providers/:providerId/models/visibility', {
      params: { providerId },
      body: { ids: [...ids], visible },
    }),
  )
}

export function createCustomModel(providerId: string, model: ModelDefinition) {
  return changingModels(
    request('POST /settings/models/providers/:providerId/models/custom', {
      params: { providerId },
      body: model,
    }),
  )
}

/**
 * The model's id goes into the path as well as the body. Both come from the same object, so they
 * can't disagree, but a changed id would address another model.
 */
export function saveModelOverrides(providerId: string, model: ModelDefinition) {
  return changingModels(
    request('PUT /settings/models/providers/:providerId/models/:modelId', {
      params: { providerId, modelId: model.id },
      body: model,
    }),
  )
}

/** Resets the model to the provider's own settings. */
export function deleteModelOverrides(providerId: string, modelId: string) {
  return changingModels(
    request('DELETE /settings/models/providers/:providerId/models/:modelId/overrides', {
      params: { providerId, modelId },
    }),
  )
}

/**
 * Removes a model that was added by hand. Its route has "custom" before the id, while
 * `deleteModelOverrides` has "overrides" after it and leaves the model itself in place.
 */
export function deleteCustomModel(providerId: string, modelId: string) {
  return changingModels(
    request('DELETE /settings/models/providers/:providerId/models/custom/:modelId', {
      params: { providerId, modelId },
    }),
  )
}

export function getCustomProvider(providerId: string) {
  return request('GET /settings/models/providers/:providerId/custom', { params: { providerId } })
}

/** Asks an endpoint that isn't saved yet for its models. */
export function discoverCustomProviderModels(endpoint: ModelDiscoveryRequest, signal?: AbortSignal) {
  // Sends the endpoint's details in the body, as there is no provider id to name it by. Nothing is
  // saved, so `changingModels` isn't involved.
  return request('POST /settings/models/providers/discover', { body: endpoint, signal })
}

/** Without an id a new provider is made. */
export function saveCustomProvider(settings: CustomProviderInput, providerId?: string) {
  // An empty id counts as none, so it leads to a new provider and not to a path with an empty
  // segment. Both branches send the same settings and both count as a change of models.
  return changingModels(
    providerId
      ? request('PUT /settings/models/providers/:providerId/custom', {
          params: { providerId },
          body: settings,
        })
      : request('POST /settings/models/providers/custom', { body: settings }),
  )
}

/** How requests reach a provider with the Responses interface. */
export function getResponsesTransport(providerId: string) {
  return request('GET /settings/models/providers/:providerId/transport', { params: { providerId } })
}

/**
 * Changes only how requests travel, not which models there are, so it goes out without
 * `changingModels`.
 */
export function setResponsesTransport(providerId: string, mode: ResponsesTransportMode) {
  return request('PUT /settings/models/providers/:providerId/transport', {
    params: { providerId },
    body: { mode },
  })
}

export function getOpenAIEndpoint() {
  return request('GET /settings/models/providers/openai/endpoint')
}

export function setOpenAIEndpoint(baseUrl: string) {
  return request('PUT /settings/models/providers/openai/endpoint', { body: { baseUrl } })
}

export function getOpenAIImageSettings() {
  return request('GET /settings/models/providers/openai/images')
}

export function setOpenAIImageSettings(body: OpenAIImageInput) {
  return changingModels(request('PUT /settings/models/providers/openai/images', { body }))
}

/**
 * Asks which image models there are without storing the answer. `setOpenAIImageSettings` is the
 * call that saves.
 */
export function discoverOpenAIImageModels(body: OpenAIImageDiscovery, signal?: AbortSignal) {
  return request('POST /settings/models/providers/openai/images/discover', { body, signal })
}

export function deleteOpenAIImageSettings() {
  return changingModels(request('DELETE /settings/models/providers/openai/images'))
}

/** Begins a sign-in. Follow it by the id that comes back. */
export async function startProviderLogin(providerId: string, method: SignInMethod) {
  // Only the id is passed on. The sign-in isn't finished when this returns, so the models aren't
  // treated as changed yet.
  const { operationId } = await request('POST /settings/models/providers/:providerId/login', {
    params: { providerId },
    body: { method },
  })
  return operationId
}

/**
 * The operation is named in the path and the question in the body, since one sign-in may ask
 * several things. `promptId` ties the value to the prompt that it answers.
 */
export function respondProviderLogin(operationId: string, promptId: string, value: string) {
  return request('POST /settings/model-auth/:operationId/respond', {
    params: { operationId },
    body: { promptId, value },
  })
}

/**
 * Takes the operation's id and not the provider's, so it ends this one sign-in and leaves the
 * provider's settings to `deleteProvider`.
 */
export function cancelProviderLogin(operationId: string) {
  return request('DELETE /settings/model-auth/:operationId', { params: { operationId } })
}
