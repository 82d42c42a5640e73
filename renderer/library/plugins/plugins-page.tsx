/*
 * Puts the plugins page together and decides where the plugin named by the address appears. On
 * Discover it opens in a dialog over the list. On the other tabs, one that is neither installed
 * nor a draft takes over the whole page, and the rest is left to the installed lists. One state
 * object, built from the page's state and extended for installed plugins, is passed to the views,
 * so they share the same lists, search and running operation.
 */
import { useEffect } from 'react'
import { draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import { t } from '../../i18n/translate.ts'
import type { PluginsTab } from '../../navigation/hash-routes.ts'
import { ArrowLeftIcon, BoxIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Alert, EmptyState } from '../../ui/kit/messages.tsx'
import { DiscoverDialog } from '../../ui/overlays/discover-dialog.tsx'
import { pluginName } from '../../widgets/plugins/plain-text.ts'
import { AddPluginDialog } from './add/add-plugin-dialog.tsx'
import { PluginCatalogPage } from './discover/catalog-page.tsx'
import { DiscoverView } from './discover/discover-view.tsx'
import { PluginMarketSettings } from './discover/market-settings.tsx'
import { discoverOrder } from './discover/shelves.ts'
import { InstalledLists } from './installed/installed-lists.tsx'
import { isMinePlugin } from './installed/installed-plugins.ts'
import { PluginPage } from './installed/plugin-page.tsx'
import { useInstalled, type Installed } from './installed/use-installed.tsx'
import { PluginsHeader, SafeModeAlert } from './page-header.tsx'
import { PluginsErrorState, PluginsLoadingRow } from './page-states.tsx'
import './plugins-page.css'
import './texts.ts'
import { scrollPageToTop, usePluginsPage, type PluginsSettingsProps } from './use-plugins-page.ts'

export function PluginsSettings(props: PluginsSettingsProps) {
  const page = useInstalled(usePluginsPage(props))
  const { pluginId, tab, status, error, operation } = page
  // No address at all counts as listed too, so that nothing takes over the page. Drafts are
  // recognised by their id, since they need not be among the installed plugins.
  const isListed =
    pluginId === undefined ||
    draftSetupId(pluginId) !== undefined ||
    page.installed.some(({ id }) => id === pluginId)
  // Waits for "ready", because until then an installed plugin can't be told from an unknown one.
  const isFullPage = tab !== 'discover' && status === 'ready' && !isListed
  // A failed read of the list goes before a failed action. In the "error" status the panel shows
  // the read error itself, so the alert below is limited to "ready".
  const shownError = error ?? page.action.error
  const withUpdates: PluginsTab[] = page.updatable.length > 0 ? ['installed'] : []
  if (page.updatable.some(isMinePlugin)) withUpdates.push('mine')
  // Two operations open the add dialog: an explicit add, and a single update that came back with a
  // review. A batch or a card without a review gives a falsy value here.
  const adding =
    operation?.kind === 'dialog' ? operation.options : operation?.kind === 'card' && operation.review

  return (
    <div className="plugins-page page-wide">
      {page.safeMode && <SafeModeAlert />}
      {status === 'ready' && shownError && <Alert tone="danger" title={shownError} />}
      {isFullPage ? (
        <FullPageDetail key={pluginId} page={page} />
      ) : (
        <>
          <PluginsHeader page={page} withUpdates={withUpdates} />
          <div className="plugins-panel" role="tabpanel" aria-label={t(`plugins.${tab}Tab`)}>
            {status === 'loading' && <PluginsLoadingRow label={t('plugins.loading')} />}
            {status === 'error' && <PluginsErrorState error={error!} onRetry={page.refreshInstalled} />}
            {status === 'ready' && tab === 'discover' && <DiscoverView page={page} />}
            {status === 'ready' && <InstalledLists installed={page} />}
          </div>
        </>
      )}
      {pluginId !== undefined && tab === 'discover' && <DetailDialog page={page} pluginId={pluginId} />}
      {page.dialogs}
      {adding && (
        <AddPluginDialog {...adding} onClose={() => page.setOperation(undefined)} onAdded={page.onAdded} />
      )}
      {page.marketSettingsOpen && (
        <PluginMarketSettings
          sources={page.market?.sources}
          onClose={page.closeMarketSettings}
          onSaved={page.refreshMarket}
        />
      )}
    </div>
  )
}

function DetailDialog({ page, pluginId }: { page: Installed; pluginId: string }) {
  const listed = page.market?.plugins ?? []
  // The same query and shelf as the list behind the dialog, so stepping follows what the person is
  // looking at.
  const order = discoverOrder(listed, page.query, page.shelf)
  // This is -1 when the search or shelf leaves the plugin out, for instance when it was opened by
  // its address.
  const position = order.indexOf(pluginId)
  // Installed plugins come first, so their name wins when the market lists the same id.
  const plugin = [...page.installed, ...listed].find(({ id }) => id === pluginId)
  return (
    <DiscoverDialog
      label={plugin ? pluginName(plugin) : t('plugins.detailPane')}
      position={position}
      total={order.length}
      onStep={(step) => page.onPluginChange(order[position + step])}
      onClose={page.backToList}
    >
      <div className="plugins-detail">
        {page.action.error && <Alert tone="danger" title={page.action.error} />}
        <PluginDetailView key={pluginId} page={page} />
      </div>
    </DiscoverDialog>
  )
}

function FullPageDetail({ page }: { page: Installed }) {
  // Runs once per mount. The page keys this component by plugin id, so moving to another plugin
  // scrolls up again.
  useEffect(() => scrollPageToTop(), [])
  return (
    <>
      <Button className="plugins-back" variant="ghost" icon={<ArrowLeftIcon />} onClick={page.backToList}>
        {t('plugins.title')}
      </Button>
      <PluginDetailView page={page} />
    </>
  )
}

/** The plugin that the address names, outside the lists of installed plugins. */
function PluginDetailView({ page }: { page: Installed }) {
  // The checks run from the surest answer to the weakest: installed, listed in the market, still
  // loading, failed, and finally not found. Moving the last ones up would call a plugin missing
  // while a list that may hold it is still on its way.
  const group = page.groups.find(({ plugin }) => plugin.id === page.pluginId)
  if (group) return <PluginPage installed={page} group={group} onSearch={page.searchMarket} />

  const listed = page.market?.plugins.find(({ id }) => id === page.pluginId)
  if (listed) {
    return (
      <PluginCatalogPage
        plugin={listed}
        getDisabled={page.busy}
        onGet={() => page.openAddDialog({ listed })}
        onSearch={page.searchMarket}
      />
    )
  }
  if (page.status === 'loading' || !page.market)
    return <PluginsLoadingRow label={t('plugins.loadingPlugin')} />
  if (page.error) {
    // The plugin could turn up in either list, so both are read again.
    const retry = () => Promise.all([page.refreshMarket(), page.refreshInstalled()])
    return <PluginsErrorState error={page.error} onRetry={() => void retry()} />
  }
  return (
    <EmptyState
      fill
      icon={<BoxIcon />}
      title={t('pluginStore.notFound')}
      description={t('pluginStore.notFoundHint')}
      action={<Button onClick={page.goToDiscover}>{t('pluginStore.browse')}</Button>}
    />
  )
}
