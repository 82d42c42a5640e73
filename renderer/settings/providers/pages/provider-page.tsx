/*
 * Picks the settings page for a provider and supplies the fallback page on which one is connected.
 * The pick is a chain of early returns over the provider's fields, so the first match wins and the
 * order of the tests is part of the logic.
 */
import { useState } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { t } from '../../../i18n/translate.ts'
import { SettingsGroup } from '../../parts/settings-layout.tsx'
import { ProviderCredentialEntry } from '../provider-credential-entry.tsx'
import { BuiltInProviderPage } from './built-in-provider-page.tsx'
import { FreeCloudProviderPage, Hyper3DProviderPage } from './cloud-pages.tsx'
import { CodexImagesProviderPage } from './codex-images-page.tsx'
import { ConnectMethodList } from './connect-method-list.tsx'
import { CustomProviderPage } from './custom-provider-page.tsx'
import { PluginProviderPageLoader } from './plugin-provider-page.tsx'
import { ProviderDetailHeader, type ProviderPageProps } from './provider-header.tsx'
import { KEY_VENDORS, VendorKeyPage } from './vendor-key-page.tsx'
import './provider-page.css'
import './texts.ts'

/** The page that fits a provider. */
export function ProviderPage({ onOpenAgents, ...page }: ProviderPageProps & { onOpenAgents: () => void }) {
  const { id, managed, custom, configured, plugin } = page.provider
  const vendor = KEY_VENDORS.get(id)
  // Stays first so that a plugin's provider is never caught by the id tests below, whatever id it
  // carries.
  if (plugin) return <PluginProviderPageLoader {...page} />
  if (id === 'codex-cli') return <CodexImagesProviderPage {...page} onOpenAgents={onOpenAgents} />
  if (id === 'hyper3d') return <Hyper3DProviderPage {...page} />
  if (managed === 'free_cloud') return <FreeCloudProviderPage {...page} />
  if (custom) return <CustomProviderPage {...page} />
  if (vendor) return <VendorKeyPage {...page} vendor={vendor} />
  // Reached once the special cases are ruled out. The id openai gets this page even before it is
  // configured; other unconfigured providers go on to the connect page.
  if (configured || id === 'openai') return <BuiltInProviderPage {...page} />
  return <ConnectMethodPage {...page} />
}

/** The choice between a sign-in and a key, then its form. Leaving the page cancels a sign-in under way. */
function ConnectMethodPage({ provider, onBack }: ProviderPageProps) {
  // Read on mount only. With a single method the form opens at once; otherwise the list stays
  // until onChoose sets one.
  const [method, setMethod] = useState(onlyMethod(provider))
  return (
    <>
      <ProviderDetailHeader provider={provider} onBack={onBack} />
      {method ? (
        <div className="settings-card settings-fields">
          <ProviderCredentialEntry provider={provider} method={method} onBack={onBack} onCompleted={onBack} />
        </div>
      ) : (
        <SettingsGroup title={t('providers.connect.title')} description={t('providers.connect.description')}>
          <ConnectMethodList provider={provider} onChoose={setMethod} />
        </SettingsGroup>
      )}
    </>
  )
}

function onlyMethod({ methods }: ProviderSummary) {
  // No methods at all also gives undefined, so the list is shown then too.
  return methods.length === 1 ? methods[0]!.type : undefined
}
