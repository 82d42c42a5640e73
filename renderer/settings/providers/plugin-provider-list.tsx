/*
 * Shows the model providers that belong to one plugin, each as a row with a switch, and opens a
 * provider's settings in a dialog. The hook does the reading and the component draws whatever read
 * it is given, so the caller joins the two. Switch changes and the read itself share one error
 * line below the rows.
 */
import { useState } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { listProviderSettings } from '../../client/requests/providers.ts'
import { FOLLOW_MODELS, useRead, type Read } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { SettingsError, SettingsGroup } from '../parts/settings-layout.tsx'
import { ProviderRow } from './catalogue/catalogue-rows.tsx'
import { PluginProviderPage } from './pages/plugin-provider-page.tsx'
import { ProviderSettingsMark } from './provider-settings-mark.tsx'
import { useProviderSwitches } from './use-provider-switches.ts'
import './catalogue/provider-catalogue.css'
import './pages/texts.ts'

/** The model providers of one plugin. Nothing is read without an id. */
export function usePluginProviders(pluginId: string | undefined): Read<ProviderSummary[]> {
  // The request returns the providers of all plugins and the built-in ones, so the choice is made
  // here. With an undefined pluginId the test would match every provider without a plugin, which
  // is why the read below is disabled in that case.
  const read = async () => (await listProviderSettings()).filter(({ plugin }) => plugin?.id === pluginId)
  return useRead(['plugin-providers', pluginId], read, { ...FOLLOW_MODELS, enabled: pluginId !== undefined })
}

/** For the plugin's own page. Each provider is set up in a dialog. */
export function PluginProviderList({ list }: { list: Read<ProviderSummary[]> }) {
  const [error, setError] = useState<string>()
  // Holds the id, not the provider, so the dialog draws the entry from the latest list. If that
  // entry drops out of the list, opened becomes undefined and the dialog disappears.
  const [openId, setOpenId] = useState<string>()
  // Its pending map overrides entry.enabled in the rows, so a row shows the wanted value while its
  // change is under way.
  const switches = useProviderSwitches(list, setError)
  const providers = list.data ?? []
  const opened = providers.find(({ id }) => id === openId)
  const title = t('providers.plugin.title')
  return (
    <>
      {providers.length > 0 && (
        <SettingsGroup label={title} title={title}>
          {providers.map((entry) => (
            <ProviderRow
              key={entry.id}
              entry={{ ...entry, enabled: switches.pending.get(entry.id) ?? entry.enabled }}
              gateway={false}
              mayRecommend={false}
              pending={switches.pending.has(entry.id)}
              onOpen={() => setOpenId(entry.id)}
              onEnabledChange={(enabled) => void switches.change(entry.id, enabled)}
            />
          ))}
        </SettingsGroup>
      )}
      <SettingsError error={error ?? list.error} />
      {opened && (
        <Dialog
          open
          size="lg"
          title={
            <span className="provider-inline">
              <ProviderSettingsMark provider={opened} />
              {opened.name}
            </span>
          }
          onClose={() => setOpenId(undefined)}
        >
          <div className="provider-dialog-page">
            <PluginProviderPage provider={opened} />
          </div>
        </Dialog>
      )}
    </>
  )
}
