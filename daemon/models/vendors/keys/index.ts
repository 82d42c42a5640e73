/*
 * Builds the key stores of the media vendors over one data directory and one key protection, and
 * reads a single vendor's keys without touching the disk's content. Only the two region stores
 * take the shared write queue; the others order their changes in queues of their own. Nothing is
 * read on creation, so callers load each store before using it.
 */
import { NATIVE_3D_PROVIDER_NAMES, type Native3DProvider } from '#shared/media/model3d/model3d-presets.ts'
import type { SettingsWrites } from '../../../core/settings/settings-writes.ts'
import { DoubaoVoiceSettingsStore } from './doubao-voice-settings.ts'
import type { KeyFileNeeds } from './key-file.ts'
import { MinimaxSettingsStore, SeedanceSettingsStore } from './region-keys.ts'
import { ElevenLabsSettingsStore, MediaProviderKeyStore } from './single-key.ts'

export type VendorKeyStores = ReturnType<typeof createVendorKeyStores>

export function createVendorKeyStores(needs: KeyFileNeeds, writes?: SettingsWrites) {
  const native3D = (id: Native3DProvider) =>
    new MediaProviderKeyStore(needs, id, NATIVE_3D_PROVIDER_NAMES[id])
  return {
    meshy: native3D('meshy'),
    tripo: native3D('tripo'),
    hyper3d: native3D('hyper3d'),
    seedance: new SeedanceSettingsStore(needs, writes),
    minimax: new MinimaxSettingsStore(needs, writes),
    doubao: new DoubaoVoiceSettingsStore(needs),
    elevenlabs: new ElevenLabsSettingsStore(needs),
  }
}

/** A vendor's keys as they are on disk now, for moving them elsewhere. Never writes or removes a file. */
export async function readVendorKeys<Vendor extends keyof VendorKeyStores>(
  needs: KeyFileNeeds,
  vendor: Vendor,
): Promise<Omit<VendorKeyStores[Vendor], 'load' | 'update' | 'clear' | 'setDefaultVoice'>> {
  // New stores read the disk afresh, apart from the content that running stores hold in memory.
  const store = createVendorKeyStores(needs)[vendor]
  // Doubao's own `load` would write the merged file and remove the older ones.
  await (store instanceof DoubaoVoiceSettingsStore ? store.loadReadOnly() : store.load())
  return store
}
