import Type from 'typebox'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { alwaysRefusedAs } from '../../core/http/refused-as.ts'
import type { ModelCatalogRefresh } from '../runtime/model-catalog-refresh.ts'
import { findVendor, type VendorConnection } from './vendor-connections.ts'

const ROOT = '/settings/models/providers'
const closed = { additionalProperties: false }
const Provider = Type.Object({ providerId: Type.String() })
const ApiKey = Type.String({ minLength: 1, maxLength: 10_000 })
const KeyBody = Type.Object({ apiKey: ApiKey }, closed)
const VoiceId = Type.String({ minLength: 1, maxLength: 256, pattern: '^[A-Za-z0-9_-]+$' })
const DoubaoSettings = Type.Object(
  { apiKey: Type.Optional(ApiKey), defaultVoiceId: Type.Optional(Type.Union([VoiceId, Type.Null()])) },
  { ...closed, minProperties: 1 },
)
const DoubaoSample = Type.Object(
  {
    text: Type.String({ minLength: 1, maxLength: 500 }),
    model: Type.Optional(Type.Enum(['seed-tts-2.0', 'seed-audio-1.0'])),
    voiceId: Type.Optional(VoiceId),
    language: Type.Optional(Type.String({ minLength: 1, maxLength: 40 })),
    style: Type.Optional(Type.String({ minLength: 1, maxLength: 500 })),
    speed: Type.Optional(Type.Number({ minimum: -50, maximum: 100 })),
  },
  closed,
)
type DoubaoSample = Type.Static<typeof DoubaoSample>

interface Services {
  vendors: readonly VendorConnection[]
  isEnabled: (provider: string) => boolean
  catalogRefresh: Pick<ModelCatalogRefresh, 'invalidate'>
  doubao?: DoubaoVoice
  doubaoSpeech?: DoubaoSpeech
}

interface DoubaoVoice {
  get(): { configured: boolean; distinctKeys: boolean; defaultVoiceId?: string }
  update(apiKey: string): Promise<unknown>
  setDefaultVoice(id: string | null): Promise<unknown>
}

interface DoubaoSpeech {
  generate(request: Record<string, unknown>): Promise<{
    bytes: Uint8Array
    mediaType: string
    metadata?: { providerRequestId?: string }
  }>
}

/** The keys of media vendors that have a connection of their own. */
export function vendorRoutes(server: HttpServer, services: Services) {
  refuseRetiredProviders(server, services)
  for (const vendor of services.vendors.filter(({ kind }) => kind === '3d' || kind === 'elevenlabs'))
    ownKeyRoutes(server, vendor, services)
  regionKeyRoutes(server, 'seedance', 'Seedance provider not found', services)
  regionKeyRoutes(server, 'minimax', 'MiniMax provider not found', services)
  doubaoRoutes(server, services)
}

/** Also for routes that others register there: once a vendor is a plugin's, its old settings have no readers. */
function refuseRetiredProviders(server: HttpServer, { vendors }: Services) {
  server.addHook('preHandler', async (request, reply) => {
    const route = request.routeOptions.url
    if (!route?.startsWith(`${ROOT}/`)) return
    const { providerId } = request.params as { providerId?: string }
    const vendor = findVendor(vendors, providerId ?? route.slice(ROOT.length + 1).split('/')[0]!)
    if (vendor?.retired && !isRegion(vendor)) return reply.code(409).send({ error: vendor.retired })
  })
}

function isRegion({ kind }: VendorConnection) {
  return kind === 'seedance' || kind === 'minimax'
}

function ownKeyRoutes(
  server: HttpServer,
  { id, kind, keys }: VendorConnection,
  { catalogRefresh }: Services,
) {
  server.get(`${ROOT}/${id}`, async () => keys.get())
  server.put(`${ROOT}/${id}`, { schema: { body: KeyBody } }, async ({ body }) => {
    const state = await keys.update(body.apiKey).catch(alwaysRefusedAs(400))
    if (kind === 'elevenlabs') catalogRefresh.invalidate(id)
    return state
  })
  if (kind !== 'elevenlabs') return
  server.delete(`${ROOT}/${id}/credential`, async (_request, reply) => {
    await keys.clear()
    catalogRefresh.invalidate(id)
    return reply.code(204).send()
  })
}

function regionKeyRoutes(
  server: HttpServer,
  kind: 'seedance' | 'minimax',
  notFound: string,
  { vendors }: Services,
) {
  const path = `${ROOT}/:providerId/${kind}-key`
  const region = (id: string) => {
    const vendor = vendors.find((each) => each.kind === kind && each.id === id)
    if (!vendor) throw new RequestError(404, notFound)
    if (vendor.retired) throw new RequestError(409, vendor.retired)
    return vendor
  }
  server.put(path, { schema: { params: Provider, body: KeyBody } }, async ({ params, body }) =>
    region(params.providerId).keys.update(body.apiKey).catch(alwaysRefusedAs(400)),
  )
  server.delete(path, { schema: { params: Provider } }, async ({ params }, reply) => {
    await region(params.providerId).keys.clear()
    return reply.code(204).send()
  })
}

function doubaoRoutes(server: HttpServer, { doubao, doubaoSpeech, isEnabled }: Services) {
  const path = `${ROOT}/volcengine-tts`
  if (doubao) {
    server.get(path, async () => doubao.get())
    server.put(path, { schema: { body: DoubaoSettings } }, async ({ body }) => {
      if (body.apiKey !== undefined) await doubao.update(body.apiKey).catch(alwaysRefusedAs(400))
      if (body.defaultVoiceId !== undefined)
        await doubao.setDefaultVoice(body.defaultVoiceId).catch(alwaysRefusedAs(400))
      return doubao.get()
    })
  }
  if (doubaoSpeech) {
    server.post(`${path}/preview`, { schema: { body: DoubaoSample } }, async ({ body }, reply) => {
      if (!isEnabled('volcengine-tts')) throw new RequestError(409, 'Doubao Speech is disabled')
      const { bytes, mediaType, metadata } = await doubaoSpeech.generate(sampleRequest(body))
      reply.headers({ 'content-type': mediaType, 'cache-control': 'no-store' })
      if (metadata?.providerRequestId) reply.header('x-provider-request-id', metadata.providerRequestId)
      return reply.send(Buffer.from(bytes))
    })
  }
}

/** The vendor bills a sample, so it is as short as the model allows. */
function sampleRequest({ text, model = 'seed-tts-2.0', ...speech }: DoubaoSample) {
  const request = { model: { provider: 'volcengine-tts', id: model }, prompt: text }
  return model === 'seed-audio-1.0'
    ? { ...request, durationSeconds: 2, output: { format: 'mp3', sampleRate: 48_000 } }
    : { ...request, ...speech, output: { format: 'mp3', sampleRate: 24_000 } }
}
