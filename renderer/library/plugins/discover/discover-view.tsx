/*
 * Chooses what the discover tab shows from the state of the market: a loading row, the browser
 * with its cards, or an empty state with ways to add a plugin. All state and actions come from
 * `page`, so this component only passes them on. A problem with the market is reported above the
 * content and doesn't replace it, so plugins that are at hand stay usable.
 */
import { useDeferredValue } from 'react'
import { t } from '../../../i18n/translate.ts'
import { GameIcon } from '../../../ui/game-icons/game-icon.tsx'
import { BoxIcon, SlidersIcon, SparklesIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { PluginsLoadingRow } from '../page-states.tsx'
import '../texts.ts'
import type { PluginsPageState } from '../use-plugins-page.ts'
import { DiscoverBrowse } from './discover-browse.tsx'
import './texts.ts'

export function DiscoverView({ page }: { page: PluginsPageState }) {
  const { market, busy } = page
  const query = useDeferredValue(page.query) // a keystroke doesn't wait for the cards
  // Has to follow the hook above, which must run on each render, loaded or not.
  if (!market) return <PluginsLoadingRow label={t('plugins.loading')} />

  // Shared by the alert and the empty state, which can both be on screen when the market is
  // unavailable and lists nothing.
  const settingsButton = (
    <Button variant="ghost" icon={<SlidersIcon />} disabled={busy} onClick={page.openMarketSettings}>
      {t('pluginMarketSettings.open')}
    </Button>
  )
  // A market that is off raises no alert; it just changes the title of the empty state.
  return (
    <>
      {(market.status === 'stale' || market.status === 'unavailable') && (
        <Alert
          title={t(market.status === 'stale' ? 'plugins.marketStale' : 'plugins.marketUnavailable')}
          action={settingsButton}
        />
      )}
      {market.plugins.length > 0 ? (
        <DiscoverBrowse
          plugins={market.plugins}
          installed={new Set(page.installed.map(({ id }) => id))}
          query={query}
          shelf={page.shelf}
          onShelf={page.chooseShelf}
          onOpen={(id) => page.onPluginChange(id)}
        />
      ) : (
        <EmptyState
          fill
          art={<GameIcon name="puzzle-01" tone="neutral" />}
          title={t(market.status === 'off' ? 'plugins.noMarket' : 'plugins.nothingToDiscover')}
          description={t('plugins.browseEmpty')}
          action={
            <>
              <Button icon={<BoxIcon />} disabled={busy} onClick={() => page.openAddDialog()}>
                {t('pluginAdd.menu')}
              </Button>
              <Button icon={<SparklesIcon />} onClick={() => page.openBuilder()}>
                {t('plugins.createWithAi')}
              </Button>
              {settingsButton}
            </>
          }
        />
      )}
    </>
  )
}
