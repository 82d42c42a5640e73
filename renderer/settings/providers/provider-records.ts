/*
 * Reads the list of providers and answers what the settings show and do for one of them: its
 * one-line description, whether it can be deleted, how its credentials are removed and what the
 * user is asked first. Plugin providers and a few fixed ids differ from the rest, so each function
 * tests for those before it falls back to the general case. A plugin's key goes through the
 * plugin's configuration, not through the provider requests.
 */
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { notifyModelsChanged } from '../../client/models-changed.ts'
import { deleteElevenLabsCredential } from '../../client/requests/media-models.ts'
import { savePluginConfiguration } from '../../client/requests/plugin-store.ts'
import { deleteProvider, listProviderSettings } from '../../client/requests/providers.ts'
import { FOLLOW_MODELS, useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { useAuth } from '../../shell/account/auth-context.ts'
import { isLocalProviderPreset } from './provider-groups.ts'
import './texts.ts'

/** Every provider, kept up to date, and the account that its free cloud entries depend on. */
export function useProviderList() {
  const { state, available: hasAccounts } = useAuth()
  // The user id is part of the key below, so signing in, signing out or changing accounts reads
  // the list under another key.
  const userId = state.status === 'signed-in' ? state.user.id : undefined
  const list = useRead(['provider-settings', userId], () => listProviderSettings(), {
    ...FOLLOW_MODELS,
    keepPrevious: true,
  })
  return { list, userId, hasAccounts }
}

/**
 * These ids have a text of their own, which goes before all the general rules except the one for
 * plugins.
 */
const OWN_DESCRIPTIONS = new Map([
  ['codex-cli', 'codexImages.description'],
  ['volcengine-ark', 'providers.description.volcengineArk'],
  ['byteplus-modelark', 'providers.description.byteplusModelArk'],
  ['volcengine-tts', 'providers.description.doubaoSpeech'],
])

/** How a provider is connected, in one line. Free credits are only named in a build that has accounts. */
export function providerDescription(provider: ProviderSummary, hasAccounts = false): string {
  // The order of the tests matters, since a provider can meet several of them. One with a local
  // preset gets the local text even if it is also custom.
  if (provider.plugin)
    return t(provider.plugin.keySetting ? 'providers.apiKey' : 'providers.description.noKey')
  const own = OWN_DESCRIPTIONS.get(provider.id)
  if (own) return t(own)
  if (provider.id === 'hyper3d' && hasAccounts) return t('providers.description.hyper3d')
  if (provider.managed === 'free_cloud') return t('providers.group.free')
  if (isLocalProviderPreset(provider)) return t('providers.description.local')
  if (provider.custom) return t('providers.description.custom')

  // Without oauth the text is that of an API key, also when there are no methods at all. With
  // oauth it depends on whether a key is accepted too.
  const methods = provider.methods.map(({ type }) => type)
  if (!methods.includes('oauth')) return t('providers.apiKey')
  return t(methods.includes('api_key') ? 'providers.description.oauthOrKey' : 'providers.browserSignIn')
}

/**
 * Managed and plugin providers are ruled out even when they are configured.
 */
export function isDeletableProvider({ id, configured, managed, plugin }: ProviderSummary): boolean {
  return configured && !managed && !plugin && id !== 'codex-cli'
}

export function deleteProviderCredentials({ id, plugin }: ProviderSummary) {
  // A null key clears the setting, and the plugin itself stays.
  if (plugin?.keySetting) return savePluginProviderKey(plugin.id, plugin.keySetting, null)
  return id === 'elevenlabs' ? deleteElevenLabsCredential() : deleteProvider(id)
}

/** The key of a plugin's provider is one of the plugin's settings. */
export async function savePluginProviderKey(pluginId: string, setting: string, key: string | null) {
  // The models are announced as changed only after the save. If it fails, the error goes to the
  // caller and nothing is announced.
  await savePluginConfiguration(pluginId, { [setting]: key })
  notifyModelsChanged()
}

/** The question before a provider is deleted. */
export function providerDeletionText({ id, custom, credentialType }: ProviderSummary): string {
  if (id === 'hyper3d') return t('providers.delete.hyper3d')
  if (custom) return t('providers.delete.custom')
  // The two texts are joined without a separator, so the second has to bring its own space.
  return (
    t('providers.delete.builtIn') + (credentialType === 'oauth' ? t('providers.delete.subscriptionKept') : '')
  )
}

/** The text of the button that answers that question. */
export function deletionButtonText({ id, plugin }: ProviderSummary, deleting: boolean): string {
  if (deleting) return t('common.deleting')
  return t(plugin || id === 'hyper3d' ? 'providers.delete.removeKey' : 'providers.delete.button')
}
