import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { MODEL3D_CONNECTION_ID, MODEL3D_PROTOCOLS } from '#shared/media/model3d/model3d-operations.ts'
import { MODEL_3D_PRESETS, type Native3DProvider } from '#shared/media/model3d/model3d-presets.ts'
import { VENDOR_API_ORIGINS } from '#shared/media/vendors.ts'
import { writeFileAtomic } from '../../../daemon/core/files/atomic-file.ts'
import { KeyProtection } from '../../../daemon/core/settings/key-protection.ts'
import {
  MEDIA_VENDOR_IDS,
  MEDIA_VENDORS,
  type MediaVendor,
} from '../../../daemon/media/migration/media-vendors.ts'
import { model3DPlugin } from '../../../daemon/media/migration/model3d-references.ts'
import { migrateMediaSettingsAtStartup } from '../../../daemon/media/migration/startup.ts'
import { indexPluginPackage } from '../../../daemon/plugins/packages/index.ts'
import { PluginIndex } from '../../../daemon/plugins/packages/plugin-index.ts'
import { capabilityGrants } from '../../../daemon/plugins/runtime/store/grant-strings.ts'
import { PluginGrants } from '../../../daemon/plugins/runtime/store/grants.ts'
import type { ReviewedRelease } from '../../../daemon/plugins/vendors/reviewed-releases.ts'
import { vendorPluginStores } from '../../../daemon/plugins/vendors/stores.ts'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { FILES } from './vendor-server/protocols.ts'

const VERSION = '1.0.0'
/** Also for the tasks of the built-in clients. */
const HOSTS = [...Object.values(VENDOR_API_ORIGINS), FILES].map((origin) => new URL(origin).host)
/** One white pixel. */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGP4DwABAQEAsTj2FAAAAABJRU5ErkJggg=='
/** Gives the same result for everything, and asks nobody. */
const ADAPTER = `const ready = { start: () => ({ outputs: [{ base64: '${PICTURE}' }] }), check: () => ({}) }
export default { image: ready, video: ready, audio: ready, '3d': ready }`

export interface VendorPluginFolder extends ReviewedRelease {
  folder: string
}

/** Stand-ins for the official plugins of all seven vendors, with exactly the models of the built-in tables. */
export async function makeVendorPlugins(folder: string): Promise<VendorPluginFolder[]> {
  const manifests = [
    ...MEDIA_VENDOR_IDS.map((id) => mediaManifest(MEDIA_VENDORS[id])),
    ...MODEL3D_PROTOCOLS.map(model3DManifest),
  ]
  return Promise.all(
    manifests.map(async (manifest) => {
      const { id } = manifest
      const name = `@brivalto/${id.split('/')[1]}`
      const source = await writePlugin(join(folder, id), {
        manifest,
        files: { 'adapter.js': ADAPTER, 'package.json': { name, version: VERSION } },
      })
      const indexed = await indexPluginPackage(source)
      if (!indexed.ok) throw new Error(JSON.stringify(indexed.issues))
      return { id, version: VERSION, package: name, digest: indexed.entry.digest, folder: source }
    }),
  )
}

/** Installs them as from npm, on in every project with all that they ask for. */
export async function installVendorPlugins(dataDirectory: string, plugins: readonly VendorPluginFolder[]) {
  const store = join(dataDirectory, 'plugin-store')
  const index = new PluginIndex(join(store, 'index.json'))
  const grants = new PluginGrants(join(store, 'grants.json'))
  const origins: Record<string, object> = {}
  for (const { id, version, package: name, folder } of plugins) {
    const root = join(store, 'packages', id, version)
    await cp(folder, root, { recursive: true })
    const added = await index.add(root)
    if (!added.ok) throw new Error(JSON.stringify(added.issues))
    await grants.consent(id, capabilityGrants(added.entry.manifest))
    await grants.setEveryProject(id, true)
    origins[`${id}@${version}`] = { type: 'npm', registry: 'npmjs', package: name, version }
  }
  await writeFileAtomic(join(store, 'origins.json'), JSON.stringify(origins))
}

function mediaManifest({ plugin, label, providers }: MediaVendor) {
  const own = providers.filter(({ field }) => field)
  const secrets = own.map(({ field }) => [field, { type: 'secret', title: 'API key' }])
  return manifestOf(plugin, {
    configuration: {
      ...Object.fromEntries(secrets),
      ...(label === 'Doubao' && { defaultVoiceId: { type: 'text', title: 'Voice' } }),
    },
    providers: own.map(({ target, field, imageModels = [], videoModels = [], audioModels = [] }) => ({
      id: target.split('.').at(-1),
      title: label,
      apiKey: field,
      media: {
        adapter: './adapter.js',
        ...section(
          'image',
          imageModels.map((id) => ({ id, resolutions: ['1K'], aspectRatios: ['1:1'] })),
        ),
        ...section(
          'video',
          videoModels.map((id) => ({ id, durations: [5], resolutions: ['720p'], aspectRatios: ['16:9'] })),
        ),
        ...section(
          'audio',
          audioModels.map(({ id, kinds }) => ({
            id,
            kinds,
            ...(kinds.length === 0 && { transcribes: true }),
          })),
        ),
      },
    })),
  })
}

function section(kind: string, models: object[]) {
  return models.length > 0 && { [kind]: { models } }
}

function model3DManifest(id: Native3DProvider) {
  const models = MODEL_3D_PRESETS[id].map(({ id: model, name, settings }) => ({
    id: model,
    title: name,
    operations: ['text', 'image'],
    optionProfile: id,
    polycount: settings.polycount,
    maxReferenceImages: settings.maxReferenceImages,
    texture: settings.supportsTexture,
    pbr: settings.supportsPbr,
    defaults: settings.defaults ?? { texture: settings.supportsTexture, pbr: false },
    ...(id === 'meshy' && {
      modelSettings: { imageOperation: settings.operation, modelType: settings.modelType },
    }),
  }))
  const operations = id === 'hyper3d' ? ['retexture'] : ['retexture', 'remesh', 'animate']
  const processing = { id: MODEL3D_CONNECTION_ID, operations, polycount: models[0]!.polycount }
  return manifestOf(model3DPlugin(id), {
    configuration: { apiKey: { type: 'secret', title: 'API key' } },
    providers: [
      {
        id,
        title: id,
        apiKey: 'apiKey',
        media: {
          adapter: './adapter.js',
          '3d': { editableModels: true, inputFiles: true, models, processing },
        },
      },
    ],
  })
}

function manifestOf(
  id: string,
  { configuration, providers }: { configuration: object; providers: object[] },
) {
  const capabilities = { network: HOSTS }
  return { id, version: VERSION, beta: true, capabilities, configuration, contributes: { providers } }
}

/** The start-up step on a folder of `installVendorPlugins`. The packages are checked once for all folders. */
export function moveInstalledVendors(dataDirectory: string) {
  const keyProtection = new KeyProtection(dataDirectory)
  const stores = vendorPluginStores({ dataDirectory, keyProtection, reviewedReleases: [] })
  return migrateMediaSettingsAtStartup({
    dataDirectory,
    keyProtection,
    safeMode: false,
    warn(message, error) {
      throw new Error(message, { cause: error })
    },
    plugins: {
      ...stores,
      check(id) {
        const checked = checks.get(id) ?? checkInstalled(dataDirectory, id)
        checks.set(id, checked)
        return checked
      },
    },
  })
}

const checks = new Map<string, ReturnType<typeof checkInstalled>>()

async function checkInstalled(dataDirectory: string, id: string) {
  const found = await indexPluginPackage(join(dataDirectory, 'plugin-store', 'packages', id, VERSION))
  if (!found.ok) throw new Error(JSON.stringify(found.issues))
  const { manifest, version, digest } = found.entry
  return { manifest, release: { id, version, digest } }
}
