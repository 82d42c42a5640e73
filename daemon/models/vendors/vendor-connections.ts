import { DOUBAO_SPEECH_PROVIDER_ID, DOUBAO_SPEECH_PROVIDER_NAME } from '#shared/media/audio/audio.ts'
import { MODEL3D_PROTOCOLS } from '#shared/media/model3d/model3d-operations.ts'
import { NATIVE_3D_PROVIDER_NAMES } from '#shared/media/model3d/model3d-presets.ts'
import type { VendorKeyState } from '#shared/media/vendors-api.ts'
import {
  ELEVENLABS_PROVIDER_ID,
  ELEVENLABS_PROVIDER_NAME,
  MINIMAX_PROVIDER_IDS,
  MINIMAX_PROVIDERS,
  SEEDANCE_PROVIDERS,
} from '#shared/media/vendors.ts'
import { SEEDANCE_PROVIDER_IDS } from '#shared/media/video-models.ts'
import type { ProviderCapability } from '#shared/models/provider-views.ts'
import type { ProviderModelSettingsStore } from '../provider-settings/index.ts'
import type { VendorKeyStores } from './keys/index.ts'
import type { RegionKeyStore } from './keys/region-keys.ts'

/** A vendor of media with a key of its own, beside the model runtime's providers. */
export interface VendorConnection {
  id: string
  name: string
  /** Vendors of one kind share their settings routes. */
  kind: '3d' | 'seedance' | 'minimax' | 'doubao' | 'elevenlabs'
  capabilities: ProviderCapability[]
  keys: VendorKeys
  /** The refusal, once the vendor's settings have moved to its plugin. */
  retired?: string
}

interface VendorKeys {
  get(): VendorKeyState
  update(apiKey: string): Promise<VendorKeyState>
  clear(): Promise<unknown>
}

/** Two services of Doubao Speech have ids of their own, the older one only in saved work. */
const FORMER_IDS: Record<string, string> = { 'volcengine-seed-audio': 'volcengine-tts' }
const HYPER3D_IDS = ['hyper3d', 'cloud-hyper3d']

export function vendorConnections(
  stores: VendorKeyStores,
  retired: (provider: string) => string | undefined,
): VendorConnection[] {
  const vendors: VendorConnection[] = [
    ...MODEL3D_PROTOCOLS.map((id): VendorConnection => ({
      id,
      name: NATIVE_3D_PROVIDER_NAMES[id],
      kind: '3d',
      capabilities: ['3d'],
      keys: stores[id],
    })),
    ...SEEDANCE_PROVIDER_IDS.map((id): VendorConnection => ({
      id,
      name: SEEDANCE_PROVIDERS[id].name,
      kind: 'seedance',
      capabilities: id === 'volcengine-ark' ? ['image', 'video'] : ['video'],
      keys: regionKeys(stores.seedance, id),
    })),
    ...MINIMAX_PROVIDER_IDS.map((id): VendorConnection => ({
      id,
      name: MINIMAX_PROVIDERS[id].name,
      kind: 'minimax',
      capabilities: ['video'],
      keys: regionKeys(stores.minimax, id),
    })),
    {
      id: DOUBAO_SPEECH_PROVIDER_ID,
      name: DOUBAO_SPEECH_PROVIDER_NAME,
      kind: 'doubao',
      capabilities: ['audio'],
      keys: stores.doubao,
    },
    {
      id: ELEVENLABS_PROVIDER_ID,
      name: ELEVENLABS_PROVIDER_NAME,
      kind: 'elevenlabs',
      capabilities: ['audio'],
      keys: stores.elevenlabs,
    },
  ]
  return vendors.map((vendor) => ({ ...vendor, retired: retired(vendor.id) }))
}

function regionKeys<Region extends string>(store: RegionKeyStore<Region>, region: Region): VendorKeys {
  return {
    get: () => store.get(region),
    update: (apiKey) => store.update(region, apiKey),
    clear: () => store.clear(region),
  }
}

export function findVendor(vendors: readonly VendorConnection[], provider: string) {
  return vendors.find(({ id }) => id === (FORMER_IDS[provider] ?? provider))
}

/** Hyper3D has one switch in the interface, for both the person's own key and the account's free allowance. */
export function switchedTogether(provider: string, vendors: readonly VendorConnection[]): readonly string[] {
  const isOne = HYPER3D_IDS.includes(provider) && !findVendor(vendors, 'hyper3d')?.retired
  return isOne ? HYPER3D_IDS : [provider]
}

interface Switches {
  settings: Pick<ProviderModelSettingsStore, 'isEnabled'>
  vendors: readonly VendorConnection[]
  /** A plugin's provider that waits for the built-in connection's key to move to it. */
  isWaiting: (provider: string) => boolean
}

/** Whether a provider is on, for everything in the service that asks. */
export function providerSwitch({ settings, vendors, isWaiting }: Switches) {
  return (provider: string): boolean => {
    if (isWaiting(provider)) return false
    const vendor = findVendor(vendors, provider)
    if (vendor?.retired && vendor.kind !== 'seedance' && vendor.kind !== 'minimax') return false
    return switchedTogether(provider, vendors).every((id) => settings.isEnabled(id))
  }
}
