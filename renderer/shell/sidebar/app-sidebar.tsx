import { hasInsetWindowButtons } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import type { PageName } from '../../navigation/hash-routes.ts'
import { formatShortcut } from '../../ui/behavior/key-presses.ts'
import { SearchIcon, SidebarIcon } from '../../ui/icons/icon-set.tsx'
import '../../navigation/texts.ts'
import { IconButton } from '../../ui/kit/button.tsx'
import { openCommandMenu, PALETTE_PAGES } from '../command-menu/command-menu.tsx'
import { SidebarAccountButton, SidebarUpdateButton } from './account-row.tsx'
import { BrandLogoIcon } from './brand-logo.tsx'
import { QuickAccess } from './quick-access.tsx'
import { SidebarItem } from './sidebar-item.tsx'
import { setSidebarLayout, useSidebarLayout } from './sidebar-layout.ts'
import { SidebarResizer } from './sidebar-resizer.tsx'
import './sidebar.css'
import './texts.ts'
import { useKeptFocus } from './use-kept-focus.ts'

interface AppSidebarProps {
  activePage: PageName
  onNavigate: (page: PageName) => void
}

export function AppSidebar({ activePage, onNavigate }: AppSidebarProps) {
  const { collapsed, narrow } = useSidebarLayout()
  const isMac = hasInsetWindowButtons()
  const nav = useKeptFocus()
  return (
    <nav ref={nav} className="sidebar" aria-label={t('sidebar.mainNavigation')}>
      {isMac && <div className="sidebar-titlebar">{!collapsed && <CollapseToggle />}</div>}
      <div className="sidebar-head">
        <button
          type="button"
          className="sidebar-brand"
          aria-label={t('sidebar.brandHome')}
          onClick={() => onNavigate('home')}
        >
          <BrandLogoIcon size={collapsed ? 28 : 22} />
          {!collapsed && 'Brivalto'}
        </button>
        {!collapsed && (
          <IconButton
            size="sm"
            label={t('sidebar.search')}
            title={`${t('sidebar.search')} ${formatShortcut('k')}`}
            onClick={openCommandMenu}
          >
            <SearchIcon />
          </IconButton>
        )}
        {!collapsed && !isMac && <CollapseToggle />}
      </div>
      {collapsed && (
        <div className="sidebar-group">
          {!narrow && (
            <SidebarItem
              compact
              icon={<SidebarIcon />}
              label={t('sidebar.expand')}
              onClick={() => setSidebarLayout({ collapsed: false })}
            />
          )}
          <SidebarItem compact icon={<SearchIcon />} label={t('sidebar.search')} onClick={openCommandMenu} />
        </div>
      )}
      <div className="sidebar-group">
        {PALETTE_PAGES.map(({ page, label, icon: PageIcon }) => (
          <SidebarItem
            key={page}
            compact={collapsed}
            icon={<PageIcon />}
            label={t(label)}
            active={page === activePage}
            onClick={() => onNavigate(page)}
          />
        ))}
      </div>
      <QuickAccess activePage={activePage} />
      <div className="sidebar-spacer" />
      <div className="sidebar-account-row">
        <SidebarAccountButton
          active={activePage === 'settings'}
          avatarSize={collapsed ? 28 : 24}
          onNavigate={onNavigate}
        />
        <SidebarUpdateButton compact={collapsed} />
      </div>
      {!collapsed && <SidebarResizer />}
    </nav>
  )
}

function CollapseToggle() {
  return (
    <IconButton size="sm" label={t('sidebar.collapse')} onClick={() => setSidebarLayout({ collapsed: true })}>
      <SidebarIcon />
    </IconButton>
  )
}
