import Type from 'typebox'
import type { Bytes } from '#shared/core/route-content.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { AudioVoicePage } from './audio/audio-catalog.ts'
import type { CloudQuotaSnapshot } from './model3d/cloud-models.ts'
import type { Model3DBalance, Model3DCatalogEntry } from './model3d/model3d-catalog.ts'
import type { AnimationAction } from './model3d/model3d-operations.ts'

/** `null` once the person has signed out. */
export const CloudSession = Type.Union([
  Type.Null(),
  Type.Object(
    {
      accessToken: Type.String({ minLength: 1, maxLength: 16_384 }),
      userId: Type.String({ minLength: 1, maxLength: 128 }),
    },
    { additionalProperties: false },
  ),
])
export type CloudSession = Type.Static<typeof CloudSession>

export const VoiceQuery = Type.Object(
  {
    search: Type.Optional(Type.String({ maxLength: 200 })),
    pageToken: Type.Optional(Type.String({ minLength: 1, maxLength: 2000 })),
  },
  { additionalProperties: false },
)
export type VoiceQuery = Type.Static<typeof VoiceQuery>

/** `provider` and `id` come together or not at all. */
export const AnimationQuery = Type.Object({
  provider: Type.Optional(Type.String()),
  id: Type.Optional(Type.String()),
  rigModel: Type.Optional(Type.String()),
  rigType: Type.Optional(Type.String()),
})

export const ModelThumbnailQuery = Type.Object({
  project: Type.Optional(Type.String()),
  path: Type.Optional(Type.String()),
  size: Type.Enum(['small', 'large']),
  /** The version of the model that a new picture was drawn from. */
  version: Type.Optional(Type.String({ pattern: '^[0-9a-f]{64}$' })),
})
export type ModelThumbnailQuery = Type.Static<typeof ModelThumbnailQuery>

export interface MediaProvidersApi {
  'GET /audio-providers/:provider/voices': { query: VoiceQuery; answer: AudioVoicePage }
  /** The connections that retexture, remesh or animate an existing model. */
  'GET /model3d-operations': { answer: Model3DCatalogEntry[] }
  'GET /model3d-animations': { query: Type.Static<typeof AnimationQuery>; answer: AnimationAction[] }
  'GET /model3d-balance': { query: ModelRef; answer: Model3DBalance }

  /** A PNG with the model's version as its `etag`, or the JSON `{ version }` when none is cached. */
  'GET /model-thumbnails': { query: ModelThumbnailQuery; answer: Bytes }
  'PUT /model-thumbnails': { query: ModelThumbnailQuery; body: Bytes }

  'PUT /cloud/session': { body: CloudSession }
  'GET /cloud/quotas': { answer: CloudQuotaSnapshot | null }
  /** The cloud's own list, passed on unchanged. */
  'GET /cloud/jobs': { answer: unknown }
  'GET /cloud/jobs/:id/result': { answer: Bytes }
}
