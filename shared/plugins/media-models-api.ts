import Type from 'typebox'
import { PLUGIN_MEDIA_KINDS, type PluginMediaKind } from './manifest/index.ts'
import type { PluginModel3D } from './manifest/media-schema.ts'

/** A 3D model that the person edited or added. */
export interface SavedModel3DDefinition {
  /** A model of its own. Otherwise it is an edit, which keeps the capabilities of the model that it edits. */
  custom: boolean
  model: PluginModel3D
}

/** One model of a plugin's media provider, as Settings lists it. */
export interface MediaModelListRow {
  id: string
  name: string
  description?: string
  /** The plugin declares it itself. */
  default: boolean
  /** The pickers offer it. */
  shown: boolean
  /** These three only where models can be edited. */
  definition?: PluginModel3D
  custom?: boolean
  edited?: boolean
}

export interface MediaModelList {
  kind: PluginMediaKind
  /** The vendor can be asked for more models. */
  discoverable: boolean
  /** Only where models can be edited. Every edit names the revision that it started from. */
  editor?: { revision: string; templates: PluginModel3D[] }
  /** When the vendor was last asked, as ISO time. */
  listedAt?: string
  /** Listed models that were left out, because the plugin described them incompletely. */
  skipped?: number
  models: MediaModelListRow[]
}

const Revision = Type.String({ pattern: '^[0-9a-f]{64}$' })
const ModelId = Type.String({ minLength: 1, maxLength: 200 })
const strict = { additionalProperties: false }

export const MediaModelsParams = Type.Object({
  providerId: Type.String({ maxLength: 300 }),
  kind: Type.Enum([...PLUGIN_MEDIA_KINDS]),
})

export const ShownModels = Type.Object(
  { ids: Type.Array(ModelId, { minItems: 1, maxItems: 2000 }), shown: Type.Boolean() },
  strict,
)
export type ShownModels = Type.Static<typeof ShownModels>

export const Model3DEdit = Type.Object(
  {
    revision: Revision,
    /** For a new model: the plugin's model that it starts as. */
    templateId: Type.Optional(ModelId),
    /** The fields to change; the service checks the whole definition. */
    model: Type.Unsafe<Partial<PluginModel3D>>({
      type: 'object',
      required: ['id', 'operations', 'polycount'],
      maxProperties: 10,
    }),
  },
  strict,
)
export type Model3DEdit = Type.Static<typeof Model3DEdit>

export const Model3DRemoval = Type.Object(
  {
    revision: Revision,
    /** Takes back the person's edit of a model that the plugin brings. */
    reset: Type.Optional(Type.Boolean()),
  },
  strict,
)
export type Model3DRemoval = Type.Static<typeof Model3DRemoval>

export interface PluginMediaModelsApi {
  'GET /plugin-media-providers/:providerId/models/:kind': { answer: MediaModelList }
  /** Asks the vendor for its models first. */
  'POST /plugin-media-providers/:providerId/models/:kind/list': { answer: MediaModelList }
  'PUT /plugin-media-providers/:providerId/models/:kind': { body: ShownModels; answer: MediaModelList }
  'POST /plugin-media-providers/:providerId/models/3d/definitions': {
    body: Model3DEdit
    answer: MediaModelList
  }
  'DELETE /plugin-media-providers/:providerId/models/3d/definitions/:modelId': {
    body: Model3DRemoval
    answer: MediaModelList
  }
}
