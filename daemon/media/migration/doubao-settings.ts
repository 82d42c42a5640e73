import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { isVoiceId } from '#shared/media/audio/audio.ts'
import { DOUBAO_SERVICES, SEED_AUDIO_MODEL_ID } from '#shared/media/vendors.ts'
import type { ProviderModelSettingsStore } from '../../models/provider-settings/index.ts'
import { readVendorKeys } from '../../models/vendors/keys/index.ts'
import { FORMER_SEED_AUDIO_PROVIDER, MEDIA_VENDORS } from './media-vendors.ts'
import type { MoveNeeds, PluginValue } from './settings-plan.ts'
import { PLUGIN_CONFIGURATION, type Snapshot } from './settings-transaction.ts'

const VOICE = 'defaultVoiceId'
const KNOWN_FIELDS: Record<string, string[]> = {
  'doubao-voice.json': ['version', 'apiKey', 'services', VOICE],
  'volcengine-tts.json': ['version', 'apiKey', VOICE],
  'volcengine-seed-audio.json': ['version', 'apiKey'],
}

interface Found {
  needs: MoveNeeds
  /** `undefined` when they can't be read. */
  keys: Partial<Record<string, string>> | undefined
  preferences: ProviderModelSettingsStore
}

/** What only Doubao has: two services that must share their key, a provider from before they were one, and a voice. */
export async function inspectDoubao(before: Snapshot, { needs, keys, preferences }: Found) {
  const blockers: string[] = []
  const hasUnknownFields = Object.entries(KNOWN_FIELDS).some(([file, known]) => {
    const { services, ...content } = asRecord(parseJson(before.get(file)?.toString() ?? ''))
    const isKnown = (field: string) => known.includes(field)
    const isService = (id: string) => DOUBAO_SERVICES.some((service) => service === id)
    return !Object.keys(content).every(isKnown) || !Object.keys(asRecord(services)).every(isService)
  })
  if (hasUnknownFields) blockers.push('legacy-settings-unknown-fields')
  if (!keys) return { blockers, values: {} }

  const [speechKey, seedAudioKey] = DOUBAO_SERVICES.map((service) => keys[service])
  if (Boolean(speechKey) !== Boolean(seedAudioKey)) blockers.push('separate-service-connection')
  else if (speechKey !== seedAudioKey) blockers.push('distinct-service-keys')

  const voice = await readVoice(before, needs)
  if (voice.problem) blockers.push(voice.problem)
  if (hasFormerConflict(preferences)) blockers.push('visibility-legacy-visibility-conflict')
  return { blockers, values: voice.values }
}

async function readVoice(
  before: Snapshot,
  { directory: dataDirectory, keyProtection }: MoveNeeds,
): Promise<{ problem?: string; values: Record<string, PluginValue> }> {
  const own = (await readVendorKeys({ dataDirectory, keyProtection }, 'doubao')).defaultVoiceId()
  const configuration = asRecord(parseJson(before.get(PLUGIN_CONFIGURATION)?.toString() ?? ''))
  const { [VOICE]: stored } = asRecord(asRecord(configuration.plugins)[MEDIA_VENDORS.doubao.plugin])
  const { type, value } = asRecord(stored)
  const isInvalid =
    (own !== undefined && !isVoiceId(own)) ||
    (stored !== undefined && (type !== 'text' || typeof value !== 'string' || !isVoiceId(value)))
  if (isInvalid) return { problem: 'default-voice-invalid', values: {} }
  if (own === undefined || value === own) return { values: {} }
  if (stored !== undefined) return { problem: 'default-voice-conflict', values: {} }
  return { values: { [VOICE]: { type: 'text', value: own } } }
}

/** Whether Seed Audio was shown differently while it was a provider of its own. */
function hasFormerConflict(preferences: ProviderModelSettingsStore) {
  const former = preferences.providerVisibility(FORMER_SEED_AUDIO_PROVIDER)
  const current = preferences.providerVisibility(DOUBAO_SERVICES[0])
  const hides = ({ hiddenModelIds }: typeof former) => hiddenModelIds.includes(SEED_AUDIO_MODEL_ID)
  const hidesOthers = former.hiddenModelIds.some((id) => id !== SEED_AUDIO_MODEL_ID)
  return (
    former.configured &&
    (former.enabled !== current.enabled || hides(former) !== hides(current) || hidesOthers)
  )
}
