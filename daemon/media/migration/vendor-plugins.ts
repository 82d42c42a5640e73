import { MODEL3D_PROTOCOLS } from '#shared/media/model3d/model3d-operations.ts'
import { MEDIA_VENDOR_IDS, MEDIA_VENDORS, type MovedProvider } from './media-vendors.ts'
import { model3DPlugin, model3DTarget } from './model3d-references.ts'

/** The official plugin of a built-in vendor, and what becomes of its providers. */
export interface VendorPlugin {
  plugin: string
  providers: readonly MovedProvider[]
}

export const VENDOR_PLUGINS: readonly VendorPlugin[] = [
  ...MEDIA_VENDOR_IDS.map((id) => MEDIA_VENDORS[id]),
  ...MODEL3D_PROTOCOLS.map((id) => ({
    plugin: model3DPlugin(id),
    providers: [{ source: id, target: model3DTarget(id), field: 'apiKey' }],
  })),
]
