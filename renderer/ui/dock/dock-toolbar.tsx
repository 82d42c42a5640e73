import {
  createContext,
  use,
  useEffect,
  useLayoutEffect,
  useSyncExternalStore,
  type ComponentProps,
  type ReactNode,
} from 'react'
import { t } from '../../i18n/translate.ts'
import { MoreIcon } from '../icons/icon-set.tsx'
import { IconButton } from '../kit/button.tsx'
import { PopoverMenu, type MenuItem } from '../overlays/menu.tsx'
import './texts.ts'
import { toolbarScopeFor, type DockToolbarScope } from './toolbar-scope.ts'

const ScopeContext = createContext<DockToolbarScope | undefined>(undefined)

/** For the controls that a panel draws into its toolbar element. */
export function DockToolbarProvider({ element, children }: { element: Element; children: ReactNode }) {
  const toolbar = element.closest('.dock-view-toolbar, .dock-toolbar')
  return <ScopeContext value={toolbar ? toolbarScopeFor(toolbar) : undefined}>{children}</ScopeContext>
}

interface DockToolbarItemProps {
  id: string
  /** The lowest folds first. */
  priority?: number
  /** The menu items that replace the control while it is folded. */
  menu: readonly MenuItem[]
  children: ReactNode
}

/** A control that folds into a menu when the toolbar has no room for it. */
export function DockToolbarItem({ id, priority = 0, menu, children }: DockToolbarItemProps) {
  const scope = use(ScopeContext)
  useLayoutEffect(() => scope?.register(id, priority, menu), [scope, id, priority, menu])
  useEffect(() => () => scope?.remove(id), [scope, id])
  const folded = useScopeVersion(scope, 'version') !== undefined && scope?.isFolded(id)
  return folded ? null : children
}

/** A menu button of the toolbar. Folded controls stand above its own items. */
export function DockToolbarMenu({ items, ...menu }: ComponentProps<typeof PopoverMenu>) {
  const scope = use(ScopeContext)
  useEffect(() => scope?.addMenu(), [scope])
  useScopeVersion(scope, 'menuVersion')
  const folded = scope?.foldedEntries() ?? []
  return <PopoverMenu {...menu} items={folded.length > 0 ? [...folded, 'separator', ...items] : items} />
}

/** Shows the folded controls of a toolbar that has no menu of its own. */
export function DockMoreToolsMenu({ scope }: { scope: DockToolbarScope | undefined }) {
  useScopeVersion(scope, 'menuVersion')
  if (!scope || scope.hasMenu || scope.foldedCount === 0) return null
  return (
    <PopoverMenu
      placement="bottom-end"
      items={scope.foldedEntries()}
      trigger={(props) => (
        <IconButton {...props} size="sm" className="dock-tools-more" label={t('panels.moreTools')}>
          <MoreIcon />
        </IconButton>
      )}
    />
  )
}

const noSubscription = () => () => {}

function useScopeVersion(scope: DockToolbarScope | undefined, version: 'version' | 'menuVersion') {
  return useSyncExternalStore(scope?.subscribe ?? noSubscription, () => scope?.[version]())
}
