import type { ResponsesTransportMode } from '#shared/core/contracts.ts'
import type { OpenAIImageDiscovery, OpenAIImageInput } from '#shared/media/openai-images.ts'
import type {
  CustomProviderInput,
  CustomProviderSettings,
  ModelDiscoveryResult,
} from '#shared/models/custom-provider.ts'
import type { ProviderModelsView, ProviderSummary } from '#shared/models/provider-views.ts'
import type { SignInMethod } from '#shared/models/sign-in.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { apiRequest } from '../api-request.ts'
import { request } from '../request.ts'
import { json, query, route } from '../route.ts'
import { changingModels } from './models.ts'

const ROOT = '/settings/models/providers'

export function listProviderSettings(): Promise<ProviderSummary[]> {
  return apiRequest(`/settings/providers${query({ locale: currentLanguage })}`)
}

export function setProviderEnabled(providerId: string, enabled: boolean): Promise<ProviderSummary> {
  return changingModels(apiRequest(`${provider(providerId)}/enabled`, json('PATCH', { enabled })))
}

export function saveProviderKey(providerId: string, apiKey: string): Promise<unknown> {
  return changingModels(apiRequest(provider(providerId), json('PUT', { apiKey })))
}

export function deleteProvider(providerId: string): Promise<void> {
  return changingModels(apiRequest(provider(providerId), { method: 'DELETE' }))
}

export function listProviderModels(providerId: string): Promise<ProviderModelsView> {
  return apiRequest(`${provider(providerId)}/models`)
}

export function refreshProviderModels(providerId: string): Promise<ProviderModelsView> {
  return changingModels(apiRequest(`${provider(providerId)}/models/refresh`, { method: 'POST' }))
}

export function setProviderModelVisibility(
  providerId: string,
  ids: readonly string[],
  visible: boolean,
): Promise<ProviderModelsView> {
  const path = `${provider(providerId)}/models/visibility`
  return changingModels(apiRequest(path, json('PUT', { ids, visible })))
}

export function createCustomModel(providerId: string, model: object): Promise<ProviderModelsView> {
  return changingModels(apiRequest(`${provider(providerId)}/models/custom`, json('POST', model)))
}

export function saveModelOverrides<Model extends { id: string }>(
  providerId: string,
  model: Model,
): Promise<ProviderModelsView> {
  const path = provider(providerId) + route`/models/${model.id}`
  return changingModels(apiRequest(path, json('PUT', model)))
}

/** Back to what the provider says of the model. */
export function deleteModelOverrides(providerId: string, modelId: string): Promise<ProviderModelsView> {
  const path = provider(providerId) + route`/models/${modelId}/overrides`
  return changingModels(apiRequest(path, { method: 'DELETE' }))
}

export function deleteCustomModel(providerId: string, modelId: string): Promise<ProviderModelsView> {
  const path = provider(providerId) + route`/models/custom/${modelId}`
  return changingModels(apiRequest(path, { method: 'DELETE' }))
}

export function getCustomProvider(providerId: string): Promise<CustomProviderSettings> {
  return apiRequest(`${provider(providerId)}/custom`)
}

/** Asks an endpoint that isn't saved yet for its models. */
export function discoverCustomProviderModels(
  request: object,
  signal?: AbortSignal,
): Promise<ModelDiscoveryResult> {
  return apiRequest(`${ROOT}/discover`, { ...json('POST', request), signal })
}

/** Without an id a new provider is made. */
export function saveCustomProvider(
  settings: CustomProviderInput,
  providerId?: string,
): Promise<CustomProviderSettings> {
  return changingModels(
    providerId
      ? apiRequest(`${provider(providerId)}/custom`, json('PUT', settings))
      : apiRequest(`${ROOT}/custom`, json('POST', settings)),
  )
}

/** How requests reach a provider with the Responses interface. */
export function getResponsesTransport(providerId: string): Promise<{ mode: ResponsesTransportMode }> {
  return apiRequest(`${provider(providerId)}/transport`)
}

export function setResponsesTransport(
  providerId: string,
  mode: ResponsesTransportMode,
): Promise<{ mode: ResponsesTransportMode }> {
  return apiRequest(`${provider(providerId)}/transport`, json('PUT', { mode }))
}

export function getOpenAIEndpoint(): Promise<{ baseUrl: string }> {
  return apiRequest(`${ROOT}/openai/endpoint`)
}

export function setOpenAIEndpoint(baseUrl: string): Promise<{ baseUrl: string }> {
  return apiRequest(`${ROOT}/openai/endpoint`, json('PUT', { baseUrl }))
}

export function getOpenAIImageSettings() {
  return request('GET /settings/models/providers/openai/images')
}

export function setOpenAIImageSettings(body: OpenAIImageInput) {
  return changingModels(request('PUT /settings/models/providers/openai/images', { body }))
}

export function discoverOpenAIImageModels(body: OpenAIImageDiscovery, signal?: AbortSignal) {
  return request('POST /settings/models/providers/openai/images/discover', { body, signal })
}

export function deleteOpenAIImageSettings() {
  return changingModels(request('DELETE /settings/models/providers/openai/images'))
}

/** Begins a sign-in. Follow it by the id that comes back. */
export async function startProviderLogin(providerId: string, method: SignInMethod): Promise<string> {
  const path = `${provider(providerId)}/login`
  return (await apiRequest<{ operationId: string }>(path, json('POST', { method }))).operationId
}

export function respondProviderLogin(operationId: string, promptId: string, value: string): Promise<void> {
  return apiRequest(route`/settings/model-auth/${operationId}/respond`, json('POST', { promptId, value }))
}

export function cancelProviderLogin(operationId: string): Promise<void> {
  return apiRequest(route`/settings/model-auth/${operationId}`, { method: 'DELETE' })
}

function provider(providerId: string) {
  return ROOT + route`/${providerId}`
}
