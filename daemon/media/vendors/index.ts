import { DOUBAO_SPEECH_PROVIDER_ID } from '#shared/media/audio/audio.ts'
import type { Native3DProvider } from '#shared/media/model3d/model3d-presets.ts'
import {
  ELEVENLABS_PROVIDER_ID,
  MINIMAX_PROVIDER_IDS,
  MINIMAX_PROVIDERS,
  SEEDANCE_PROVIDERS,
} from '#shared/media/vendors.ts'
import { SEEDANCE_PROVIDER_IDS, type VideoCatalogModel } from '#shared/media/video-models.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { VendorKeyStores } from '../../models/vendors/keys/index.ts'
import { SEEDREAM, type SeedreamVendor } from '../image/image-sources.ts'
import type { Model3DVendors } from '../model3d/provider-models3d.ts'
import type { CustomSeedance, VideoVendor } from '../video/provider-videos.ts'
import { doubaoSampleRoute } from './audio/doubao-sample-route.ts'
import { DoubaoSpeechProvider } from './audio/doubao-speech-provider.ts'
import { ElevenLabsAudioProvider } from './audio/elevenlabs-provider.ts'
import { Hyper3DProvider } from './model3d/hyper3d-provider.ts'
import { MeshyProvider } from './model3d/meshy-provider.ts'
import { TripoProvider } from './model3d/tripo-provider.ts'
import { SEEDREAM_BASE_URL, seedreamModels } from './seedream-models.ts'
import { seedreamGenerator } from './seedream-provider.ts'
import { MINIMAX, minimaxModels } from './video/minimax.ts'
import { SEEDANCE, seedanceModels } from './video/seedance.ts'
import { runVideoTask, type VideoProtocol } from './video/video-task.ts'

export const MODEL3D_CLIENTS = { meshy: MeshyProvider, tripo: TripoProvider, hyper3d: Hyper3DProvider }

interface Needs {
  keys: VendorKeyStores
  request: typeof fetch
  isEnabled: (provider: string) => boolean
  /** The refusal of a vendor that has moved to its plugin. */
  retired: (provider: string) => string | undefined
  /** In place of each vendor's own interval. */
  pollIntervalMs?: number
}

interface VideoRegion {
  id: string
  name: string
  baseUrl: string
  key: () => string | undefined
  models: () => VideoCatalogModel[]
}

/** The built-in clients, as the four catalogs take them. Keys and switches are read anew on every call. */
export function createVendorClients(needs: Needs) {
  const { keys, request, isEnabled, retired, pollIntervalMs } = needs
  const doubao = new DoubaoSpeechProvider({
    key: (service) => keys.doubao.key(service),
    defaultVoiceId: () => keys.doubao.defaultVoiceId(),
    enabled: () => isEnabled(DOUBAO_SPEECH_PROVIDER_ID),
    request,
  })
  const elevenLabs = new ElevenLabsAudioProvider({
    key: () => keys.elevenlabs.key(),
    enabled: () => isEnabled(ELEVENLABS_PROVIDER_ID),
    request,
  })
  const customSeedance: CustomSeedance = (connection, model, input, signal, journal) =>
    runVideoTask({ protocol: SEEDANCE, connection, request, pollIntervalMs, signal, journal }, model, input)

  return {
    seedream: seedreamVendor(needs),
    videos: videoVendors(needs),
    customSeedance,
    models3D: model3DVendors(needs),
    audio: [doubao, elevenLabs].filter(({ id }) => !retired(id)),
    routes: (server: HttpServer) => doubaoSampleRoute(server, doubao),
  }
}

function seedreamVendor({ keys, request, retired, pollIntervalMs }: Needs): SeedreamVendor {
  return {
    retired: retired(SEEDREAM.provider),
    models: seedreamModels,
    generate: seedreamGenerator({ request, retryMs: pollIntervalMs }),
    async source() {
      const apiKey = keys.seedance.key('volcengine-ark')
      return apiKey ? { baseUrl: SEEDREAM_BASE_URL, apiKey } : undefined
    },
  }
}

function videoVendors({ keys, request, retired, pollIntervalMs }: Needs): VideoVendor[] {
  const vendor = (protocol: VideoProtocol, { id, name, baseUrl, key, models }: VideoRegion): VideoVendor => ({
    id,
    name,
    retired: retired(id),
    models,
    isConfigured: () => key() !== undefined,
    generate(model, input, signal, journal) {
      const connection = { name, baseUrl, apiKey: key() ?? '' }
      return runVideoTask({ protocol, connection, request, pollIntervalMs, signal, journal }, model, input)
    },
  })
  return [
    ...SEEDANCE_PROVIDER_IDS.map((id) =>
      vendor(SEEDANCE, {
        id,
        ...SEEDANCE_PROVIDERS[id],
        key: () => keys.seedance.key(id),
        models: () => seedanceModels(id),
      }),
    ),
    ...MINIMAX_PROVIDER_IDS.map((id) =>
      vendor(MINIMAX, {
        id,
        ...MINIMAX_PROVIDERS[id],
        key: () => keys.minimax.key(id),
        models: () => minimaxModels(id),
      }),
    ),
  ]
}

function model3DVendors({ keys, request, isEnabled, pollIntervalMs }: Needs): Model3DVendors {
  const native = (id: Native3DProvider) =>
    new MODEL3D_CLIENTS[id]({
      apiKey: () => keys[id].key(),
      request,
      pollIntervalMs,
      isEnabled: () => isEnabled(id),
    })
  // One client each for the life of the service, since Meshy's remembers the rigs that it paid for.
  const clients = { meshy: native('meshy'), tripo: native('tripo'), hyper3d: native('hyper3d') }
  return {
    native: (id) => ({ generator: clients[id], configured: keys[id].get().configured }),
    custom: (protocol, connection, isEnabled) =>
      new MODEL3D_CLIENTS[protocol]({
        apiKey: () => connection.apiKey,
        request,
        pollIntervalMs,
        isEnabled,
        connection,
      }),
  }
}
