import type { ProviderCapability } from '#shared/models/provider-views.ts'
import type { ProviderModelSettingsStore } from '../provider-settings/index.ts'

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
  get(): { configured: boolean }
  update(apiKey: string): Promise<{ configured: boolean }>
  clear(): Promise<unknown>
}

/** Two services of Doubao Speech have ids of their own, the older one only in saved work. */
const FORMER_IDS: Record<string, string> = { 'volcengine-seed-audio': 'volcengine-tts' }
const HYPER3D_IDS = ['hyper3d', 'cloud-hyper3d']

export function findVendor(vendors: readonly VendorConnection[], provider: string) {
  return vendors.find(({ id }) => id === (FORMER_IDS[provider] ?? provider))
}

/** Hyper3D is one thing to the person, by their own key or by the account's free allowance. */
export function switchedTogether(provider: string, vendors: readonly VendorConnection[]): readonly string[] {
  const isOne = HYPER3D_IDS.includes(provider) && !findVendor(vendors, 'hyper3d')?.retired
  return isOne ? HYPER3D_IDS : [provider]
}

interface Switches {
  settings: Pick<ProviderModelSettingsStore, 'isEnabled'>
  vendors?: readonly VendorConnection[]
  /** A plugin's provider that waits for the built-in connection's key to move to it. */
  isWaiting?: (provider: string) => boolean
}

/** Whether a provider is on, for everything in the service that asks. */
export function providerSwitch({ settings, vendors = [], isWaiting }: Switches) {
  return (provider: string): boolean => {
    if (isWaiting?.(provider)) return false
    const vendor = findVendor(vendors, provider)
    if (vendor?.retired && vendor.kind !== 'seedance' && vendor.kind !== 'minimax') return false
    return switchedTogether(provider, vendors).every((id) => settings.isEnabled(id))
  }
}
