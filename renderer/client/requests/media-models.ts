import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { DEFAULT_MODEL_PATHS } from '#shared/media/api.ts'
import type { Model3DRig } from '#shared/media/model3d-catalog.ts'
import type { VoiceQuery } from '#shared/media/providers-api.ts'
import type { DoubaoSample } from '#shared/media/vendors-api.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { apiRequest } from '../api-request.ts'
import { request, requestBytes } from '../request.ts'
import { json, route } from '../route.ts'
import { changingModels } from './models.ts'

export function getImageModelCatalog() {
  return request('GET /image-models/catalog', { query: { locale: currentLanguage } })
}

export function getVideoModelCatalog() {
  return request('GET /video-models/catalog')
}

export function getAudioModelCatalog() {
  return request('GET /audio-models/catalog')
}

export function getModel3DCatalog() {
  return request('GET /model3d-models/catalog')
}

/** Without a model the choice is automatic. */
export function setDefaultMediaModel(usage: MediaModelUsage, model?: ModelRef): Promise<void> {
  const path = DEFAULT_MODEL_PATHS[usage]
  return changingModels(model ? request(`PUT ${path}`, { body: model }) : request(`DELETE ${path}`))
}

/** The kinds of media that the agent doesn't generate. */
export async function getMediaModelsOff(): Promise<MediaModelUsage[]> {
  return (await request('GET /media-models/off')).usages
}

/** Choosing a default, or the automatic one, turns it on again. */
export function turnMediaUsageOff(usage: MediaModelUsage): Promise<void> {
  return changingModels(request(`PUT /media-models/${usage}/off`))
}

/** A project's own choices. A usage without one follows the application's. */
export function saveProjectGenerationModels(
  projectId: string,
  models: Partial<Record<MediaModelUsage, ModelRef>>,
  offUsages: readonly MediaModelUsage[] = [],
) {
  const body = { ...models, ...Object.fromEntries(offUsages.map((usage) => [usage, 'off' as const])) }
  return request('PUT /projects/:projectId/settings/generation-models', { params: { projectId }, body })
}

/** What a rigged 3D model can be made to do. */
export function listModel3DAnimations(model?: ModelRef, { rigModel, rigType }: Model3DRig = {}) {
  return request('GET /model3d-animations', {
    query: { provider: model?.provider, id: model?.id, rigModel, rigType },
  })
}

export function listModel3DOperations() {
  return request('GET /model3d-operations')
}

export function getModel3DBalance({ provider, id }: ModelRef) {
  return request('GET /model3d-balance', { query: { provider, id } })
}

export function getPluginMediaModels(providerId: string, kind: PluginMediaKind): Promise<unknown> {
  return apiRequest(pluginModels(providerId, kind))
}

/** Asks the vendor for its models. */
export function listPluginMediaModels(providerId: string, kind: PluginMediaKind): Promise<unknown> {
  return apiRequest(`${pluginModels(providerId, kind)}/list`, { method: 'POST' })
}

export function savePluginMediaModel(
  providerId: string,
  kind: PluginMediaKind,
  ids: readonly string[],
  shown: boolean,
): Promise<unknown> {
  return changingModels(apiRequest(pluginModels(providerId, kind), json('PUT', { ids, shown })))
}

export function createPlugin3DDefinition(providerId: string, definition: object): Promise<unknown> {
  return changingModels(apiRequest(`${pluginModels(providerId, '3d')}/definitions`, json('POST', definition)))
}

/** `reset` takes back the changes of a model that the plugin brings. */
export function deletePlugin3DDefinition(
  providerId: string,
  modelId: string,
  revision: unknown,
  reset = false,
): Promise<unknown> {
  const path = pluginModels(providerId, '3d') + route`/definitions/${modelId}`
  return changingModels(apiRequest(path, json('DELETE', { revision, reset })))
}

export function saveSeedanceKey(providerId: string, apiKey: string) {
  return changingModels(
    request('PUT /settings/models/providers/:providerId/seedance-key', {
      params: { providerId },
      body: { apiKey },
    }),
  )
}

export function saveMinimaxKey(providerId: string, apiKey: string) {
  return changingModels(
    request('PUT /settings/models/providers/:providerId/minimax-key', {
      params: { providerId },
      body: { apiKey },
    }),
  )
}

export function getDoubaoSpeechSettings() {
  return request('GET /settings/models/providers/volcengine-tts')
}

export function saveDoubaoSpeechKey(apiKey: string) {
  return changingModels(request('PUT /settings/models/providers/volcengine-tts', { body: { apiKey } }))
}

/** Without a voice the default one speaks. */
export function saveDoubaoSpeechSettings(voiceId?: string) {
  return request('PUT /settings/models/providers/volcengine-tts', {
    body: { defaultVoiceId: voiceId ?? null },
  })
}

/** Speaks a sample, which the vendor bills. */
export function previewDoubaoSpeechVoice(sample: DoubaoSample): Promise<Blob> {
  return requestBytes('POST /settings/models/providers/volcengine-tts/preview', { body: sample })
}

export function saveElevenLabsSettings(apiKey: string) {
  return changingModels(request('PUT /settings/models/providers/elevenlabs', { body: { apiKey } }))
}

export function deleteElevenLabsCredential(): Promise<void> {
  return changingModels(request('DELETE /settings/models/providers/elevenlabs/credential'))
}

export function listAudioProviderVoices(provider: string, { search, pageToken }: VoiceQuery = {}) {
  const query = { search: search?.trim() || undefined, pageToken }
  return request('GET /audio-providers/:provider/voices', { params: { provider }, query })
}

function pluginModels(providerId: string, kind: PluginMediaKind) {
  return route`/plugin-media-providers/${providerId}/models/${kind}`
}
