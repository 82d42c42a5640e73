/*
 * Calls the server's routes for media models: catalogs, default choices, project choices, the
 * models of plugin providers, vendor keys and voices. Reads hand back the promise of the request
 * as it is. Writes that change which models can be used go through `changingModels`, which
 * notifies the pickers after the server has accepted and passes the answer on; a failed request
 * rejects without a notification. Saving a project's choices or the default speech voice notifies
 * nobody.
 */
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { DEFAULT_MODEL_PATHS } from '#shared/media/api.ts'
import type { Model3DRig } from '#shared/media/model3d/model3d-catalog.ts'
import type { VoiceQuery } from '#shared/media/providers-api.ts'
import type { DoubaoSample } from '#shared/media/vendors-api.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import type { Model3DEdit } from '#shared/plugins/media-models-api.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { request, requestBytes } from '../request.ts'
import { changingModels } from './models.ts'

/**
 * The one catalog of the four here that is asked for in a language. The language is read at each
 * call, so a catalog already fetched stays in the one it was asked in.
 */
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
  // One path per usage serves both cases: PUT stores the model, DELETE removes the stored choice,
  // which leaves it automatic.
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
  // The off entries are spread last, so a usage found in both arguments ends up off: models { a, b
  // } with offUsages ['b'] send a's reference and 'off' for b.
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

/**
 * Picks the two fields out of the model, so that others the object may carry stay out of the
 * query.
 */
export function getModel3DBalance({ provider, id }: ModelRef) {
  return request('GET /model3d-balance', { query: { provider, id } })
}

/** The models of a plugin's provider, and which of them are on. */
export function getPluginMediaModels(providerId: string, kind: PluginMediaKind) {
  return request('GET /plugin-media-providers/:providerId/models/:kind', { params: { providerId, kind } })
}

/** Asks the vendor for its models. */
export function listPluginMediaModels(providerId: string, kind: PluginMediaKind) {
  // Only fetches the list, so no picker is notified; `savePluginMediaModel` does that when models
  // are turned on or off.
  return request('POST /plugin-media-providers/:providerId/models/:kind/list', {
    params: { providerId, kind },
  })
}

export function savePluginMediaModel(
  providerId: string,
  kind: PluginMediaKind,
  ids: string[],
  shown: boolean,
) {
  // One `shown` goes for all the ids, so turning some on and others off takes two calls, and each
  // notifies the pickers.
  return changingModels(
    request('PUT /plugin-media-providers/:providerId/models/:kind', {
      params: { providerId, kind },
      body: { ids, shown },
    }),
  )
}

export function createPlugin3DDefinition(providerId: string, body: Model3DEdit) {
  return changingModels(
    request('POST /plugin-media-providers/:providerId/models/3d/definitions', {
      params: { providerId },
      body,
    }),
  )
}

/** `reset` takes back the changes of a model that the plugin brings. */
export function deletePlugin3DDefinition(
  providerId: string,
  modelId: string,
  revision: string,
  reset = false,
) {
  // The revision and `reset` travel in the body of the DELETE. `reset` is false unless the caller
  // asks for it.
  return changingModels(
    request('DELETE /plugin-media-providers/:providerId/models/3d/definitions/:modelId', {
      params: { providerId, modelId },
      body: { revision, reset },
    }),
  )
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
  // The key shares its route with the default voice of `saveDoubaoSpeechSettings`. Each sends just
  // its own field.
  return changingModels(request('PUT /settings/models/providers/volcengine-tts', { body: { apiKey } }))
}

/** Without a voice the default one speaks. */
export function saveDoubaoSpeechSettings(voiceId?: string) {
  // Null states outright that no voice is chosen, as an undefined field would be dropped from a
  // JSON body.
  return request('PUT /settings/models/providers/volcengine-tts', {
    body: { defaultVoiceId: voiceId ?? null },
  })
}

/** Speaks a sample, which the vendor bills. */
export function previewDoubaoSpeechVoice(sample: DoubaoSample): Promise<Blob> {
  // The answer is sound rather than JSON, hence `requestBytes`.
  return requestBytes('POST /settings/models/providers/volcengine-tts/preview', { body: sample })
}

export function saveElevenLabsSettings(apiKey: string) {
  return changingModels(request('PUT /settings/models/providers/elevenlabs', { body: { apiKey } }))
}

export function deleteElevenLabsCredential(): Promise<void> {
  return changingModels(request('DELETE /settings/models/providers/elevenlabs/credential'))
}

export function listAudioProviderVoices(provider: string, { search, pageToken }: VoiceQuery = {}) {
  // Blank searches count as none: '  ' trims to '' and becomes undefined, while ' anna ' is sent
  // as 'anna'.
  const query = { search: search?.trim() || undefined, pageToken }
  return request('GET /audio-providers/:provider/voices', { params: { provider }, query })
}
