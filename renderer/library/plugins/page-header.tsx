/*
 * Draws the top of the plugins page: the tabs, the search box and the Add menu, plus the alert for
 * safe mode. The header holds no state of its own; it reads the shared page state and reports tab
 * changes, typing and menu choices back through that object's functions. The alert stands apart
 * from it and talks to the desktop bridge directly.
 */
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { settingsRoute, type PluginsTab } from '../../navigation/hash-routes.ts'
import { SidebarPageHeader } from '../../shell/frame/sidebar-page.tsx'
import { BoxIcon, PlusIcon, ServerIcon, SlidersIcon, SparklesIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { SearchInput } from '../../ui/kit/fields.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Tabs } from '../../ui/kit/tabs.tsx'
import { PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import './discover/texts.ts'
import './texts.ts'
import type { PluginsPageState } from './use-plugins-page.ts'

export const PLUGINS_SEARCH_ID = 'plugins-search'

/**
 * The tabs appear in this order. `as const` keeps the values literal, so that a text key such as
 * `plugins.mineTab` can be built from them, and a new tab needs a text of that form.
 */
const TABS = ['discover', 'installed', 'mine'] as const
/**
 * Looked up by the current tab, so each tab needs an entry here.
 */
const SEARCH_PLACEHOLDERS = {
  discover: 'plugins.search',
  installed: 'plugins.searchInstalled',
  mine: 'plugins.searchMine',
}

interface PluginsHeaderProps {
  page: PluginsPageState
  /** The tabs that hold a plugin with an update. */
  withUpdates: PluginsTab[]
}

export function PluginsHeader({ page, withUpdates }: PluginsHeaderProps) {
  const tabs = TABS.map((value) => ({
    value,
    label: t(`plugins.${value}Tab`),
    attention: withUpdates.includes(value) ? t('plugins.updatesAvailable') : undefined,
  }))
  return (
    <SidebarPageHeader
      title={t('plugins.title')}
      lead={
        <Tabs
          variant="pills"
          label={t('plugins.title')}
          value={page.tab}
          tabs={tabs}
          onChange={page.changeTab}
        />
      }
      actions={
        <div className="plugins-actions">
          <SearchInput
            id={PLUGINS_SEARCH_ID}
            label={t('plugins.searchLabel')}
            placeholder={t(SEARCH_PLACEHOLDERS[page.tab])}
            value={page.search}
            onChange={page.setSearch}
          />
          <AddMenu page={page} />
        </div>
      }
    />
  )
}

/**
 * Entries that would start or disturb an operation are disabled while the page is busy. The
 * builder and the MCP entry don't depend on that and stay available.
 */
function AddMenu({ page }: { page: PluginsPageState }) {
  const items: MenuItem[] = [
    { label: t('plugins.createWithAi'), icon: <SparklesIcon />, onSelect: () => page.openBuilder() },
    {
      label: t('pluginAdd.menu'),
      icon: <BoxIcon />,
      disabled: page.busy,
      // Called without options, which the page state turns into an empty object. It also keeps an
      // operation that is already running rather than replacing it.
      onSelect: () => page.openAddDialog(),
    },
    {
      label: t('plugins.addMcp'),
      icon: <ServerIcon />,
      // Leaves this page by changing the address; no dialog is opened here.
      onSelect: () => (location.hash = settingsRoute('connections')),
    },
  ]
  // `market` is undefined until its first read ends. A failed first read gives an empty listing
  // instead, so the settings can still be reached then.
  if (page.market) {
    items.push('separator', {
      label: t('pluginMarketSettings.open'),
      icon: <SlidersIcon />,
      disabled: page.busy,
      onSelect: page.openMarketSettings,
    })
  }
  return (
    <PopoverMenu
      placement="bottom-end"
      items={items}
      trigger={(props) => (
        <Button {...props} variant="primary" icon={<PlusIcon />}>
          {t('plugins.add')}
        </Button>
      )}
    />
  )
}

/**
 * The restart button needs the desktop bridge's runtime service and is left out where there is
 * none. A failed restart shows as a second alert below, while `busy` blocks another press during
 * the attempt.
 */
export function SafeModeAlert() {
  const service = desktopBridge()?.runtimeService
  const restart = useAction()
  return (
    <>
      <Alert
        tone="danger"
        title={t('pluginSafeMode.title')}
        action={
          service && (
            <Button
              size="sm"
              disabled={restart.busy}
              onClick={() => restart.run(() => service.restart({ safeMode: false }))}
            >
              {t('pluginSafeMode.restartNormally')}
            </Button>
          )
        }
      >
        {t('pluginSafeMode.hint')}
      </Alert>
      {restart.error && <Alert tone="danger" title={restart.error} />}
    </>
  )
}
