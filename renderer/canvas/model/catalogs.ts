import type { PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { AudioCatalog } from '#shared/media/audio/audio-catalog.ts'
import type { ImageCatalog } from '#shared/media/image-models.ts'
import type { Model3DCatalog, Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import type { VideoCatalog } from '#shared/media/video-models.ts'
import type { ModelCatalogSnapshot } from '../../widgets/models/model-catalog-store.ts'

/** What nodes can generate with. Each `defaultModel` is the effective one: the project's choice, else the catalog's. */
export interface CanvasCatalogs {
  image: ImageCatalog
  video: VideoCatalog
  audio: AudioCatalog
  model3D: Model3DCatalog
  /** For retexturing, remeshing and animating. */
  model3DOperations: Model3DCatalogEntry[]
  text: ModelCatalogSnapshot
  pluginNodes: PluginCanvasNode[]
}
