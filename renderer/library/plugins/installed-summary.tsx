/*
 * Lists the installed plugins that fit the page's tab and search, each with its icon, description
 * and capabilities, or a message when none is left.
 */
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { t } from '../../i18n/translate.ts'
import { EmptyState } from '../../ui/kit/messages.tsx'
import { PluginIcon } from '../../widgets/plugins/plugin-icon.tsx'
import { PluginBadges } from './catalog/badges.tsx'
import { PluginCapabilityList } from './catalog/capabilities.tsx'
import { PluginPageHeader } from './catalog/page-parts.tsx'
import './texts.ts'
import type { PluginsPageState } from './use-plugins-page.ts'

export function InstalledSummaries({ page: { installed, tab, query } }: { page: PluginsPageState }) {
  // The tab "mine" keeps only plugins from development; one without an origin is dropped there.
  // The query is compared with lower-case text, so it must be in lower case already. An empty
  // query keeps everything.
  const shown = installed
    .filter(({ origin }) => tab !== 'mine' || origin?.type === 'development')
    .filter(({ id, displayName }) => `${id} ${displayName}`.toLowerCase().includes(query))
  // Tells a search or tab without results from having no plugins installed at all.
  if (shown.length === 0)
    return <EmptyState fill title={t(installed.length > 0 ? 'plugins.noMatch' : 'plugins.noneInstalled')} />
  return shown.map((plugin) => <InstalledSummary key={plugin.revision} plugin={plugin} />)
}

export function InstalledSummary({ plugin }: { plugin: InstalledPluginView }) {
  return (
    <article className="plugin-section">
      <PluginPageHeader
        tile={<PluginIcon plugin={plugin} name={plugin.displayName} size={40} />}
        title={plugin.displayName}
        badges={<PluginBadges marks={['installed']} />}
        description={plugin.description}
      />
      <PluginCapabilityList capabilities={plugin.capabilities} />
    </article>
  )
}
