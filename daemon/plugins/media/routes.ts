import type { PluginMediaKind } from '#shared/plugins/manifest/index.ts'
import {
  MediaModelsParams,
  Model3DEdit,
  Model3DRemoval,
  ShownModels,
} from '#shared/plugins/media-models-api.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { PluginMediaModels } from './models/index.ts'
import { removeModel3D, saveModel3D } from './models/model3d-editor.ts'

/** The models of one plugin's provider, for Settings. */
export function pluginMediaModelRoutes(server: HttpServer, models: PluginMediaModels) {
  const params = MediaModelsParams
  route(server, 'GET /plugin-media-providers/:providerId/models/:kind', { params }, ({ params }) =>
    models.listModels(params.providerId, params.kind as PluginMediaKind),
  )
  route(server, 'POST /plugin-media-providers/:providerId/models/:kind/list', { params }, ({ params }) =>
    models.listModels(params.providerId, params.kind as PluginMediaKind, { refresh: true }),
  )
  route(
    server,
    'PUT /plugin-media-providers/:providerId/models/:kind',
    { params, body: ShownModels },
    ({ params, body }) =>
      models.setModelsShown(params.providerId, params.kind as PluginMediaKind, body.ids, body.shown),
  )
  route(
    server,
    'POST /plugin-media-providers/:providerId/models/3d/definitions',
    { body: Model3DEdit },
    ({ params, body }) => saveModel3D(models, params.providerId, body),
  )
  route(
    server,
    'DELETE /plugin-media-providers/:providerId/models/3d/definitions/:modelId',
    { body: Model3DRemoval },
    ({ params, body }) => removeModel3D(models, params.providerId, params.modelId, body),
  )
}
