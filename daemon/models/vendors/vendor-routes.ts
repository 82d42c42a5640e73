/*
 * Registers the HTTP routes that read, store and clear media vendors' API keys, and hands the work
 * to the key stores. A hook is added first and answers 409 for a retired vendor before its handler
 * runs. Vendors that come in regions are let past it, because their routes look up the connection
 * themselves and must tell a wrong kind (404) from a retired one (409). A key that a store rejects
 * is answered with 400.
 */
import { MODEL3D_PROTOCOLS } from '#shared/media/model3d/model3d-operations.ts'
import { DoubaoSpeechUpdate, VendorKey } from '#shared/media/vendors-api.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import type { ModelCatalogRefresh } from '../runtime/model-catalog-refresh.ts'
import type { VendorKeyStores } from './keys/index.ts'
import { findVendor, type VendorConnection } from './vendor-connections.ts'

const ROOT = '/settings/models/providers'

interface Services {
  vendors: readonly VendorConnection[]
  vendorKeys: VendorKeyStores
  catalogRefresh: Pick<ModelCatalogRefresh, 'invalidate'>
}

/** The keys of media vendors that have a connection of their own. */
export function vendorRoutes(server: HttpServer, services: Services) {
  refuseRetiredProviders(server, services)
  model3DKeyRoutes(server, services)
  regionKeyRoutes(server, 'seedance', 'Seedance provider not found', services)
  regionKeyRoutes(server, 'minimax', 'MiniMax provider not found', services)
  doubaoRoutes(server, services)
  elevenLabsRoutes(server, services)
}

/**
 * Also guards routes that others register in this scope: a vendor that became a plugin no longer reads its old
 * settings.
 */
function refuseRetiredProviders(server: HttpServer, { vendors }: Services) {
  server.addHook('preHandler', async (request, reply) => {
    // The registered pattern, not the requested address, so a parameter still reads as :providerId
    // here and its value has to come from the params.
    const path = request.routeOptions.url
    if (!path?.startsWith(`${ROOT}/`)) return
    const { providerId } = request.params as { providerId?: string }
    // Routes with a fixed address have no providerId, so the first segment after ROOT stands in:
    // elevenlabs/credential gives elevenlabs.
    const vendor = findVendor(vendors, providerId ?? path.slice(ROOT.length + 1).split('/')[0]!)
    // Returning the sent reply ends the request, so the handler never touches the key.
    if (vendor?.retired && !isRegion(vendor)) return reply.code(409).send({ error: vendor.retired })
  })
}

function isRegion({ kind }: VendorConnection) {
  return kind === 'seedance' || kind === 'minimax'
}

function model3DKeyRoutes(server: HttpServer, { vendorKeys }: Services) {
  for (const id of MODEL3D_PROTOCOLS) {
    route(server, `GET ${ROOT}/${id}`, () => vendorKeys[id].get())
    route(server, `PUT ${ROOT}/${id}`, { body: VendorKey }, ({ body }) =>
      vendorKeys[id].update(body.apiKey).catch(alwaysRefusedAs(400)),
    )
  }
}

function regionKeyRoutes(
  server: HttpServer,
  kind: 'seedance' | 'minimax',
  notFound: string,
  { vendors }: Services,
) {
  const path = `${ROOT}/:providerId/${kind}-key` as const
  const region = (id: string) => {
    const vendor = vendors.find((each) => each.kind === kind && each.id === id)
    // Kind and id must both match, so a known vendor under another kind's path is also a 404.
    if (!vendor) throw new RequestError(404, notFound)
    if (vendor.retired) throw new RequestError(409, vendor.retired)
    return vendor
  }
  // region throws before update is called, so its 404 or 409 doesn't pass through the catch that
  // answers 400.
  route(server, `PUT ${path}`, { body: VendorKey }, ({ params, body }) =>
    region(params.providerId).keys.update(body.apiKey).catch(alwaysRefusedAs(400)),
  )
  route(server, `DELETE ${path}`, async ({ params }) => {
    await region(params.providerId).keys.clear()
  })
}

function doubaoRoutes(server: HttpServer, { vendorKeys: { doubao } }: Services) {
  route(server, `GET ${ROOT}/volcengine-tts`, () => doubao.get())
  route(server, `PUT ${ROOT}/volcengine-tts`, { body: DoubaoSpeechUpdate }, async ({ body }) => {
    // Both fields are optional and an absent one is left as it is. The key goes first, so a
    // rejected key ends the request before the voice is changed.
    if (body.apiKey !== undefined) await doubao.update(body.apiKey).catch(alwaysRefusedAs(400))
    if (body.defaultVoiceId !== undefined)
      await doubao.setDefaultVoice(body.defaultVoiceId).catch(alwaysRefusedAs(400))
    // Read again after the writes, so the reply covers both.
    return doubao.get()
  })
}

function elevenLabsRoutes(server: HttpServer, { vendorKeys: { elevenlabs }, catalogRefresh }: Services) {
  route(server, `GET ${ROOT}/elevenlabs`, () => elevenlabs.get())
  route(server, `PUT ${ROOT}/elevenlabs`, { body: VendorKey }, async ({ body }) => {
    const state = await elevenlabs.update(body.apiKey).catch(alwaysRefusedAs(400))
    // Comes after the awaited update, so a rejected key leaves the catalog as it was.
    catalogRefresh.invalidate('elevenlabs')
    return state
  })
  route(server, `DELETE ${ROOT}/elevenlabs/credential`, async () => {
    await elevenlabs.clear()
    catalogRefresh.invalidate('elevenlabs')
  })
}
