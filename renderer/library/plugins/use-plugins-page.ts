import { useState } from 'react'
import { draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import type { MarketListing } from '#shared/plugins/market/listing.ts'
import { waitForService } from '../../client/api-request.ts'
import {
  getPluginMarket,
  getPluginStoreStatus,
  listInstalledPlugins,
  listPluginUpdates,
} from '../../client/requests/plugin-store.ts'
import { useAction } from '../../client/use-action.ts'
import { onFocus, useRead } from '../../client/use-read.ts'
import type { PluginsTab, PluginSection } from '../../navigation/hash-routes.ts'
import type { OnTryPlugin } from '../../navigation/initial-prompts.ts'
import { openPluginBuilderDraft } from '../../project/plugins/builder-drafts.ts'
import type { AddPluginOptions } from './add/use-add-plugin.ts'

/** One at a time: the add dialog, one plugin's update, or "Update all". */
export type PluginOperation =
  | { kind: 'dialog'; options: AddPluginOptions }
  | { kind: 'card'; pluginId: string; review?: AddPluginOptions }
  | { kind: 'batch'; pluginId?: string }

export type PluginsPageState = ReturnType<typeof usePluginsPage>

export interface PluginsSettingsProps {
  pluginId?: string
  section?: PluginSection
  tab?: PluginsTab
  onPluginChange: (pluginId?: string, tab?: PluginsTab) => void
  onTabChange: (tab: PluginsTab) => void
  onTryPlugin: OnTryPlugin
}

/** What the page's views share: the service's lists, the person's place, and the operation under way. */
export function usePluginsPage(props: PluginsSettingsProps) {
  const lists = usePluginLists()
  const place = usePlace(props)
  const [operation, setOperation] = useState<PluginOperation>()
  const [addedLast, setAddedLast] = useState<string>()
  const [marketSettingsOpen, setMarketSettingsOpen] = useState(false)
  const action = useAction()

  async function onAdded(pluginId: string) {
    if (operation?.kind === 'card') {
      setOperation({ kind: 'card', pluginId })
      await lists.refreshAfterChange()
      return setOperation(undefined)
    }
    setOperation(undefined)
    setAddedLast(pluginId)
    await lists.refreshAfterChange()
    place.openIfStillHere(pluginId)
  }

  return {
    pluginId: props.pluginId,
    onPluginChange: props.onPluginChange,
    onTryPlugin: props.onTryPlugin,
    ...lists,
    ...place,
    operation,
    setOperation,
    busy: operation !== undefined,
    openAddDialog: (options: AddPluginOptions = {}) =>
      setOperation((running) => running ?? { kind: 'dialog', options }),
    onAdded,
    addedLast,
    /** Makes a new plugin in the Plugin Builder, or changes one that the person made there. */
    openBuilder: (pluginId?: string) => void action.run(() => openPluginBuilderDraft(pluginId)),
    /** What the page's controls do one at a time, so that the last failure is the one that shows. */
    action,
    marketSettingsOpen,
    openMarketSettings: () => setMarketSettingsOpen(true),
    closeMarketSettings: () => setMarketSettingsOpen(false),
  }
}

const MARKET_REFRESH_MS = 120_000
const NEVER_READ: MarketListing = { status: 'unavailable', plugins: [], blocked: [] }
const NONE: never[] = []

function usePluginLists() {
  const installed = useRead(['installed-plugins'], () => waitForService().then(listInstalledPlugins), {
    reloadOn: onFocus, // another window may have removed one
  })
  const market = useRead(['plugin-market'], () => waitForService().then(getPluginMarket), {
    interval: MARKET_REFRESH_MS,
  })
  const updates = useRead(['plugin-updates'], () => waitForService().then(listPluginUpdates))
  const store = useRead(['plugin-store-status'], () => waitForService().then(getPluginStoreStatus))
  const status: 'loading' | 'ready' | 'error' = installed.data
    ? 'ready'
    : installed.error
      ? 'error'
      : 'loading'
  return {
    installed: installed.data ?? NONE,
    status,
    /** Why the last read of the installed list failed. While `status` is "ready", the list before it still shows. */
    error: installed.error,
    /** `undefined` until the first answer. */
    market: market.data ?? (market.error ? NEVER_READ : undefined),
    updates: updates.data ?? NONE,
    safeMode: store.data?.safeMode ?? false,
    refreshInstalled: installed.reload,
    refreshMarket: market.reload,
    refreshAfterChange: async () => {
      await installed.reload()
      void updates.reload() // may wait for a silent market, which must not hold up the page
    },
  }
}

function usePlace({
  pluginId: addressed,
  tab: addressTab,
  section,
  onPluginChange,
  onTabChange,
}: PluginsSettingsProps) {
  const [chosenTab, setTab] = useState(addressTab ?? 'discover')
  const [shelf, setShelf] = useState(shelfOf(section))
  const [search, setSearch] = useState('')

  // The address leads when it changes. It drops both when a plugin opens, and the person's place must outlast that.
  const [address, setAddress] = useState({ tab: addressTab, section })
  if (address.tab !== addressTab || address.section !== section) {
    setAddress({ tab: addressTab, section })
    if (addressTab) setTab(addressTab)
    if (section) {
      setTab('discover')
      setShelf(shelfOf(section))
    }
  }

  // A draft is only listed among the person's own plugins.
  const isDraft = addressed !== undefined && draftSetupId(addressed) !== undefined
  const tab = chosenTab === 'installed' && isDraft ? 'mine' : chosenTab
  const changeTab = (next: PluginsTab) => {
    setTab(next)
    onTabChange(next)
  }
  const chooseShelf = (next: string) => {
    setShelf(next)
    scrollPageToTop()
  }
  return {
    tab,
    changeTab,
    backToList: () => onTabChange(tab),
    goToDiscover: () => changeTab('discover'),
    /** For the end of a request, by when the person may have gone to another page. */
    openIfStillHere: (pluginId: string) => {
      if (location.hash.includes('/plugins')) onPluginChange(pluginId, tab === 'discover' ? undefined : tab)
    },
    shelf,
    chooseShelf,
    search,
    /** The search text as it is matched. */
    query: search.trim().toLowerCase(),
    setSearch: (text: string) => {
      if (tab === 'discover' && !search && text) setShelf('all')
      setSearch(text)
    },
    searchMarket: (keyword: string) => {
      chooseShelf('all')
      setSearch(keyword)
      changeTab('discover')
    },
  }
}

function shelfOf(section: string | undefined) {
  return !section || section === 'featured' ? 'all' : section
}

export function scrollPageToTop() {
  document.querySelector('.sidebar-page')?.scrollTo({ top: 0 })
}
