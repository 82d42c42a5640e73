/*
 * Shows what an empty tab offers: the person's own shortcuts, those of plugins, frequently visited
 * sites, the choice of search engine and the clearing of browser data. Settings come in as a prop,
 * and changes go back to the store as a whole object. Visits and the state of a clearing are read
 * straight from the store. The dialog for clearing collects the choices and leaves the work to the
 * store.
 */
import { useState } from 'react'
import { useStore } from 'zustand'
import type { BrowserSettings } from '#shared/game/api.ts'
import { BROWSER_SEARCH_ENGINES, type SearchEngine } from '#shared/game/browser.ts'
import { listPluginBrowserShortcuts } from '../../../client/requests/plugin-pages.ts'
import { useRead } from '../../../client/use-read.ts'
import { useReadyGeneration } from '../../../client/use-runtime-state.ts'
import { t } from '../../../i18n/translate.ts'
import { CloseIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { Select } from '../../../ui/kit/select.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { hostOf } from './addresses.ts'
import type { BrowserStore, ClearChoice } from './browser-store.ts'
import './new-tab-page.css'
import { OwnShortcuts, PluginShortcuts } from './shortcuts.tsx'
import './texts.ts'

const BROWSER_FREQUENT_COUNT = 8
const SEARCH_ENGINE_LABELS: Record<SearchEngine, string> = {
  bing: 'Bing',
  google: 'Google',
  baidu: 'Baidu',
  duckduckgo: 'DuckDuckGo',
}

interface NewTabPageProps {
  browser: BrowserStore
  settings: BrowserSettings
  visible: boolean
  pluginsRevision: number
}

export function BrowserNewTabPage({ browser, settings, visible, pluginsRevision }: NewTabPageProps) {
  const { projectId } = browser
  // The selector yields a boolean, so other changes in the store don't render the whole page
  // again.
  const isClearing = useStore(browser.store, ({ clearing }) => clearing === 'running')
  // The dialog also needs `visible`. If the page is hidden while it is open, the dialog unmounts
  // but this flag stays, so it returns later with its default choices.
  const [asksToClear, setAsksToClear] = useState(false)
  // The revision and the runtime generation are part of the key, so a change in either asks for
  // the list again. A failed request counts as an empty list, which leaves the plugin section out
  // instead of showing an error.
  const plugins = useRead(
    ['plugin-browser-shortcuts', projectId, pluginsRevision, useReadyGeneration()],
    () => listPluginBrowserShortcuts(projectId).catch(() => []),
  )
  const shared = {
    settings,
    onOpen: (url: string) => browser.navigate(url),
    // Merges a partial change into the full settings. `{ searchEngine: 'bing' }`, for example,
    // keeps the shortcuts and the hidden plugin keys as they are.
    onChange: (change: Partial<BrowserSettings>) => browser.changeSettings({ ...settings, ...change }),
  }
  const askToClear = () => {
    browser.hideCleared()
    setAsksToClear(true)
  }

  return (
    <div className="browser-start">
      <OwnShortcuts {...shared} />
      {plugins.data && plugins.data.length > 0 && <PluginShortcuts {...shared} shortcuts={plugins.data} />}
      <FrequentSites browser={browser} />
      <footer>
        <span>{t('browser.searchWith')}</span>
        <Select
          size="sm"
          label={t('browser.searchWith')}
          value={settings.searchEngine}
          options={BROWSER_SEARCH_ENGINES.map((value) => ({ value, label: SEARCH_ENGINE_LABELS[value] }))}
          onChange={(searchEngine) => shared.onChange({ searchEngine })}
        />
        <Button variant="ghost" size="sm" disabled={isClearing} onClick={askToClear}>
          {t('browser.clearData')}
        </Button>
      </footer>
      {asksToClear && visible && (
        <ClearDataDialog
          onClose={() => setAsksToClear(false)}
          onClear={(choice) => void browser.clearBrowserData(choice)}
        />
      )}
    </div>
  )
}

function FrequentSites({ browser }: { browser: BrowserStore }) {
  const { visits, forgetting } = useStore(browser.store)
  // Sites being forgotten disappear at once, before the store has dropped them from `visits`.
  // `filter` also makes a new array, so the sort doesn't reorder the store's own. Higher counts
  // come first and ties go to the later `last`: counts 3, 7 and 7 give both sevens, the more
  // recent one leading, and then the 3.
  const frequent = visits
    .filter(({ url }) => !forgetting.includes(url))
    .sort((one, other) => other.count - one.count || other.last.localeCompare(one.last))
    .slice(0, BROWSER_FREQUENT_COUNT)
  // With nothing to list, the heading is left out too.
  if (frequent.length === 0) return null
  return (
    <section>
      <h3>{t('browser.frequent')}</h3>
      <ul className="browser-visits">
        {frequent.map(({ url, title }) => (
          <li key={url}>
            <button type="button" title={url} onClick={() => browser.navigate(url)}>
              <span className="browser-label">{title || hostOf(url)}</span>{' '}
              <small className="browser-label">{hostOf(url)}</small>
            </button>
            <IconButton
              size="sm"
              label={t('browser.removeVisit', { title: title || hostOf(url) })}
              onClick={() => browser.forgetVisit(url)}
            >
              <CloseIcon size="xs" />
            </IconButton>
          </li>
        ))}
      </ul>
    </section>
  )
}

/**
 * Asks what to clear before anything is deleted. The choices live in this component, so each
 * opening starts from the defaults.
 */
function ClearDataDialog({
  onClose,
  onClear,
}: {
  onClose: () => void
  onClear: (choice: ClearChoice) => void
}) {
  // Site data is preselected and the visits are not. With neither chosen, the confirm button is
  // disabled, so `clear` always passes on at least one choice.
  const [siteData, setSiteData] = useState(true)
  const [visits, setVisits] = useState(false)
  const clear = () => {
    // Closes without waiting for the clearing; the store's `clearing` state shows its progress on
    // the page behind.
    onClose()
    onClear({ siteData, visits })
  }
  return (
    <Dialog
      open
      size="sm"
      title={t('browser.clearDataTitle')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button variant="danger" disabled={!siteData && !visits} onClick={clear}>
            {t('browser.clearDataConfirm')}
          </Button>
        </>
      }
    >
      <div className="browser-clear-choices">
        <Checkbox
          checked={siteData}
          onChange={setSiteData}
          label={t('browser.clearSiteData')}
          description={t('browser.clearSiteDataHint')}
        />
        <Checkbox checked={visits} onChange={setVisits} label={t('browser.clearVisits')} />
      </div>
    </Dialog>
  )
}
