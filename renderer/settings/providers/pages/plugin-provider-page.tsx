/*
 * Shows a provider that a plugin supplies, either as a page with a header or as the body of a
 * dialog. The plugin's part of the record decides what appears: a key form if it names a key
 * setting, and model lists by capability once the provider is configured. Saving a key or
 * switching the provider on or off raises a revision that is part of each model list's React key,
 * so the lists are mounted anew. Saving and deleting are tracked here because each must disable
 * the other's controls.
 */
import { useState } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { PLUGIN_MEDIA_KINDS } from '#shared/plugins/manifest/index.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginRoute } from '../../../navigation/hash-routes.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { SettingsGroup, SettingsNote } from '../../parts/settings-layout.tsx'
import { ValueRow } from '../form-parts.tsx'
import { MediaModelList } from '../models/media-model-list.tsx'
import { ProviderModelList } from '../models/provider-model-list.tsx'
import { savePluginProviderKey, useProviderList } from '../provider-records.ts'
import {
  ProviderDeleteButton,
  ProviderDeleteConfirmation,
  ProviderDetailHeader,
  ProviderEnableToggle,
  useProviderDeletion,
  type ProviderPageProps,
} from './provider-header.tsx'
import { KeyBalance, VendorKeyForm } from './vendor-key-page.tsx'
import './provider-page.css'
import './texts.ts'
import '../texts.ts'
import '../../agents/coding-agents/texts.ts'

/** The page stays open when its key changes, so it follows the provider's record. */
export function PluginProviderPageLoader({ provider, onBack }: ProviderPageProps) {
  // The record passed in is used until the list has one with this id, and again if the list loses
  // it.
  const latest = useProviderList().list.data?.find(({ id }) => id === provider.id)
  return <PluginProviderPage provider={latest ?? provider} onBack={onBack} />
}

interface PluginProviderPageProps {
  provider: ProviderSummary
  /** Without it the page has no header, and is a dialog's body. */
  onBack?: () => void
}

export function PluginProviderPage({ provider, onBack }: PluginProviderPageProps) {
  const { id, configured, enabled, capabilities } = provider
  // The assertion makes the plugin part a precondition: a provider without it makes this line
  // throw.
  const { id: pluginId, keySetting, keyHint, baseUrl, model3dBalance } = provider.plugin!
  // No way back is passed, unlike on the other provider pages, as this component may have none
  // when it is a dialog's body.
  const deletion = useProviderDeletion(provider)
  const saving = useAction()
  // Another key may be another account's, with other models.
  const [revision, setRevision] = useState(0)
  // Called after a key save has succeeded and when the toggle reports a change. The updater form
  // keeps the count right even when an older render's function is called.
  const raiseRevision = () => setRevision((count) => count + 1)

  // Only a configured provider with a key setting has something to delete. The value is either
  // falsy or the props shared by the delete button and its confirmation, so the two appear
  // together and work on the same deletion.
  const deleting = configured && keySetting && { provider, deletion, disabled: saving.busy }
  // False while the provider is not configured, so a dialog then gets no empty row of actions.
  const actions = configured && (
    <>
      {deleting && <ProviderDeleteButton {...deleting} />}
      <ProviderEnableToggle
        provider={provider}
        disabled={deletion.busy || saving.busy}
        onChanged={raiseRevision}
      />
    </>
  )
  // A provider that is neither configured nor has a key setting gets a note, as there is nothing
  // to enter here. The model lists need only a configured provider, while the balance also needs
  // an enabled one. Media lists follow the order of `PLUGIN_MEDIA_KINDS`, not that of the
  // capabilities, and their keys join kind and revision: `image 0` would become `image 1` after a
  // new key.
  return (
    <>
      {onBack ? (
        <ProviderDetailHeader provider={provider} onBack={onBack}>
          <Button size="sm" variant="ghost" onClick={() => location.assign(pluginRoute(pluginId))}>
            {t('providers.plugin.open')}
          </Button>
          {actions}
        </ProviderDetailHeader>
      ) : (
        actions && <div className="settings-detail-actions">{actions}</div>
      )}
      {deleting && <ProviderDeleteConfirmation {...deleting} />}
      {keySetting && (
        <VendorKeyForm
          provider={provider}
          hint={keyHint}
          saving={saving}
          disabled={deletion.busy}
          onSave={(key) => savePluginProviderKey(pluginId, keySetting, key).then(raiseRevision)}
        />
      )}
      {!keySetting && !configured && <SettingsNote>{t('providers.plugin.unavailable')}</SettingsNote>}
      {baseUrl && (
        <SettingsGroup>
          <ValueRow label={t('providers.baseUrl')} value={baseUrl} />
        </SettingsGroup>
      )}
      {configured && capabilities.includes('language') && (
        <ProviderModelList key={revision} providerId={id} />
      )}
      {configured && enabled && model3dBalance && <KeyBalance providerId={id} />}
      {configured &&
        PLUGIN_MEDIA_KINDS.filter((kind) => capabilities.includes(kind)).map((kind) => (
          <MediaModelList
            key={`${kind} ${revision}`}
            providerId={id}
            providerName={provider.name}
            kind={kind}
          />
        ))}
    </>
  )
}
