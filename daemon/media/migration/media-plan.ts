/*
 * Works out how one media vendor's saved settings move to its plugin. Keys, visibility and default
 * models are each compared with what the plugin already has, and each mismatch adds a reason to
 * one list of blockers. With any blocker the plan comes back blocked; otherwise its `changes`
 * function protects the copied keys and builds the two new files from the same snapshot that was
 * inspected.
 */
import type { MediaModelUsage } from '#shared/core/contracts.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import type { ProviderModelSettingsStore } from '../../models/provider-settings/index.ts'
import { DEFAULT_KEYS, type Preferences } from '../../models/provider-settings/preferences.ts'
import { inspectDoubao } from './doubao-settings.ts'
import { MEDIA_VENDORS, serves, type MediaVendorId, type MovedProvider } from './media-vendors.ts'
import {
  changesOf,
  hasLockedKey,
  isKeyPresent,
  keyAction,
  openStores,
  withDisabled,
  withPluginValues,
  withPreferences,
  type MoveNeeds,
  type PluginValue,
  type SettingsPlan,
  blocked,
} from './settings-plan.ts'
import { MODEL_PREFERENCES, PLUGIN_CONFIGURATION, type Snapshot } from './settings-transaction.ts'

/** Moves a vendor's keys, its switches and hidden models, and the default models that it serves. */
export async function planMediaMove(
  id: MediaVendorId,
  before: Snapshot,
  needs: MoveNeeds,
): Promise<SettingsPlan> {
  const { plugin, providers } = MEDIA_VENDORS[id]
  const { directory, keyProtection, plugins } = needs
  const { values, preferences, unreadable } = await openStores(directory, plugins)
  const keys = await readKeys(id, before, needs)
  // Runs even when `keys` is undefined, so that its own blockers can explain the failure in place
  // of the general one below.
  const further = id === 'doubao' ? await inspectDoubao(before, { needs, keys, preferences }) : undefined
  const blockers = [...(further?.blockers ?? [])]
  // Unknown fields, which are a blocker already, also keep the keys from being read.
  if (!keys && blockers.length === 0) blockers.push('legacy-settings-unreadable')
  blockers.push(...unreadable)
  if (!keys || unreadable.length > 0) return blocked(blockers)

  const copiedKeys: Record<string, string> = {}
  const copiedVisibility: MovedProvider[] = []
  let hasKey = false
  for (const provider of providers) {
    const { source, field } = provider
    // A provider without a field skips the key and visibility steps, yet stays in `providers`, so
    // its saved defaults still move.
    if (!field) continue
    const place = id === 'doubao' ? '' : `${source}:` // Doubao's services are one connection
    const action = keyAction(keys[source], values.storedSecret(plugin, field))
    if (action === 'invalid' || action === 'conflict') blockers.push(`${place}key-${action}`)
    if (action === 'copy') copiedKeys[field] = keys[source]!
    hasKey ||= isKeyPresent(action)

    const visibility = visibilityAction(provider, preferences)
    if (visibility === 'copy') copiedVisibility.push(provider)
    else if (visibility !== 'same') blockers.push(`${place}visibility-${visibility}`)
  }

  const defaults = defaultModels(providers, preferences)
  // For example, `scribe_v2` as ElevenLabs' speech default has no kinds, so `serves` is false, the
  // target stays undefined and the reason becomes `default-speech-model-unsupported`.
  const unsupported = defaults.filter(({ target }) => !target)
  blockers.push(...unsupported.map(({ usage }) => `default-${usage}-model-unsupported`))
  if (blockers.length > 0) return blocked(blockers)

  return {
    blockers,
    hasKey,
    // Protecting waits until this is called, so a plan that ends up blocked has protected no key.
    async changes() {
      const added: Record<string, PluginValue> = {}
      for (const [field, key] of Object.entries(copiedKeys))
        added[field] = { type: 'secret', value: await keyProtection.protect(key) }
      return changesOf({
        [PLUGIN_CONFIGURATION]: withPluginValues(before, plugin, { ...added, ...further?.values }),
        [MODEL_PREFERENCES]: withPreferences(before, (old) => {
          // Both steps start from `old` and pass their result on, so several providers' edits add
          // up in one file.
          const shown = copiedVisibility.reduce(withCopiedVisibility, old)
          return defaults.reduce(withMovedDefault, shown)
        }),
      })
    },
  }
}

async function readKeys(
  id: MediaVendorId,
  before: Snapshot,
  { directory: dataDirectory, keyProtection }: MoveNeeds,
) {
  const { keyFiles, readKeys } = MEDIA_VENDORS[id]
  // One locked key in any of the vendor's files gives up on all of them; `undefined` means
  // unreadable, while a provider that merely has no key gets an undefined entry.
  for (const file of keyFiles) if (await hasLockedKey(before.get(file), keyProtection)) return undefined
  return readKeys({ dataDirectory, keyProtection }).catch(() => undefined) // its failure could quote the file
}

function visibilityAction(provider: MovedProvider, preferences: ProviderModelSettingsStore) {
  const { imageModels = [], videoModels = [], audioModels = [] } = provider
  const models = [...imageModels, ...videoModels, ...audioModels.map(({ id }) => id)]
  const source = preferences.providerVisibility(provider.source)
  const target = preferences.providerVisibility(provider.target)
  const isKnown = (id: string) => models.includes(id)
  // Hiding `new` for `minimax-video-cn` stops here, as its list has just `MiniMax-H3` and
  // `MiniMax-H3-Max`; the target's hidden models are held to the same list.
  if (![...source.hiddenModelIds, ...target.hiddenModelIds].every(isKnown)) return 'unsupported-models'
  // Also reached when the source has nothing saved; copying then changes nothing.
  if (!target.configured) return 'copy'
  const isSame =
    source.enabled === target.enabled &&
    models.every((id) => source.hiddenModelIds.includes(id) === target.hiddenModelIds.includes(id))
  return isSame ? 'same' : 'review-target'
}

interface DefaultModel {
  usage: MediaModelUsage
  /** `undefined` when the plugin doesn't serve the model for this usage. */
  target: string | undefined
}

/** The saved defaults of the moving providers. */
function defaultModels(
  providers: readonly MovedProvider[],
  preferences: ProviderModelSettingsStore,
): DefaultModel[] {
  // An empty list is truthy, so a provider with `imageModels: []` still has its image default
  // looked at and reported as unsupported.
  const usages: MediaModelUsage[] = [
    'video',
    ...(providers.some(({ imageModels }) => imageModels) ? (['image'] as const) : []),
    ...(providers.some(({ audioModels }) => audioModels) ? AUDIO_KINDS : []),
  ]
  return usages.flatMap((usage) => {
    const model = preferences.defaultMediaModel(usage)
    const provider = providers.find(({ source }) => source === model?.provider)
    if (!model || !provider) return []
    return [{ usage, target: serves(provider, model, usage) ? provider.target : undefined }]
  })
}

function withCopiedVisibility(preferences: Preferences, { source, target }: MovedProvider): Preferences {
  const { hidden, disabled = [] } = preferences
  // The source's own entries stay, so the built-in provider keeps its settings beside the copy.
  const copied = hidden[source]
    ? { ...preferences, hidden: { ...hidden, [target]: hidden[source] } }
    : preferences
  return disabled.includes(source) ? withDisabled(copied, target) : copied
}

export function withMovedDefault(preferences: Preferences, { usage, target }: DefaultModel): Preferences {
  const key = DEFAULT_KEYS[usage]
  const model = preferences[key]
  // The spread keeps fields such as `note: 1`; just the provider changes, as from
  // `minimax-video-global` to `plugin.brivalto.minimax.global`.
  return model && target ? { ...preferences, [key]: { ...model, provider: target } } : preferences
}
