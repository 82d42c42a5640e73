import { useState } from 'react'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { reloadReads } from '../../../../client/use-read.ts'
import {
  PluginProviderList,
  usePluginProviders,
} from '../../../../settings/providers/plugin-provider-list.tsx'
import { isPluginEnabled } from '../installed-plugins.ts'
import { configurationKey, PluginConfigurationForm } from './configuration-form.tsx'
import { PluginConnectionSection } from './connection-section.tsx'
import { PluginMcpServicesSection } from './mcp-section.tsx'
import { PluginToolAccessSection } from './tool-access-section.tsx'

interface PluginSettingsPanelProps {
  plugin: InstalledPluginView
  /** The person sees the panel. */
  active: boolean
  safeMode: boolean
}

export function PluginSettingsPanel({ plugin, active, safeMode }: PluginSettingsPanelProps) {
  const { id, version, revision, settingsView: view } = plugin
  const [changes, setChanges] = useState(0)
  const enabled = !safeMode && isPluginEnabled(plugin) && plugin.runnable === true
  const hasProviders = plugin.adds.modelProviders.length > 0
  const providers = usePluginProviders(hasProviders ? id : undefined)
  const isSettled = !hasProviders || providers.data !== undefined || providers.error !== undefined
  // A provider's key is edited in the provider's own dialog.
  const keySettings = new Set(providers.data?.map((provider) => provider.plugin?.keySetting))
  const fields = plugin.settings.filter(
    ({ name }) => !keySettings.has(name) && (!view || view.fields.includes(name)),
  )
  const followConfiguration = () => {
    setChanges((count) => count + 1)
    void reloadReads(configurationKey(id))
  }
  return (
    <>
      {remembersAccess(plugin) && <PluginToolAccessSection id={id} active={active} />}
      <PluginProviderList list={providers} />
      {view?.status && (
        <PluginConnectionSection
          key={revision}
          plugin={plugin}
          view={view}
          active={active}
          enabled={enabled}
          onConfigurationChanged={followConfiguration}
        />
      )}
      {isSettled && fields.length > 0 && (
        <PluginConfigurationForm key={version} pluginId={id} fields={fields} />
      )}
      <PluginMcpServicesSection key={changes} plugin={plugin} enabled={enabled} />
    </>
  )
}

export function hasSettingsPanel(plugin: InstalledPluginView): boolean {
  const { settings, settingsView, mcpServers = [] } = plugin
  const providers = isPluginEnabled(plugin) ? plugin.adds.modelProviders : []
  const count = settings.length + mcpServers.length + providers.length
  return count > 0 || settingsView?.status === true || remembersAccess(plugin)
}

function remembersAccess({ adds }: InstalledPluginView) {
  return adds.hooks?.includes('tool.beforeCall') === true
}
