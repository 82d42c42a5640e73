import { useStore } from 'zustand'
import { t } from '../../i18n/translate.ts'
import { MoreIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { PopoverMenu } from '../../ui/overlays/menu.tsx'
import type { Placement } from '../../ui/overlays/placement.ts'
import { setSidebarVisibleCount, SidebarProjectsStore, VISIBLE_COUNTS } from './sidebar-projects.ts'
import './texts.ts'

/** How many projects the sidebar and the rail show. */
export function ProjectCountMenu({ placement }: { placement: Placement }) {
  const visible = useStore(SidebarProjectsStore, (state) => state.visible)
  return (
    <PopoverMenu
      placement={placement}
      items={[
        { heading: t('sidebar.projectsShown') },
        ...VISIBLE_COUNTS.map((count) => ({
          label: count === 'all' ? t('sidebar.projectCountAll') : t('sidebar.projectCount', { count }),
          checked: count === visible,
          radio: true,
          onSelect: () => setSidebarVisibleCount(count),
        })),
        'separator',
        { heading: t('sidebar.reorderHint') },
      ]}
      trigger={(props) => (
        <IconButton {...props} size="sm" className="sidebar-count-menu" label={t('sidebar.projectListMenu')}>
          <MoreIcon />
        </IconButton>
      )}
    />
  )
}
