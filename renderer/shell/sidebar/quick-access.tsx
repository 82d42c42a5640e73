import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { t } from '../../i18n/translate.ts'
import { projectRoute } from '../../navigation/hash-routes.ts'
import { ChevronDownIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { ContextMenuArea } from '../../ui/overlays/menu.tsx'
import { Tooltip } from '../../ui/overlays/tooltip.tsx'
import { attentionDescription, AttentionMark } from '../../widgets/attention/attention-mark.tsx'
import { useProjectAttention } from '../../widgets/attention/attention-provider.tsx'
import { useProjectActions, type ProjectActions } from '../../widgets/project-list/project-actions.tsx'
import { ProjectCoverThumb } from '../../widgets/project-list/project-cover.tsx'
import { useProjectActionsMenu } from '../../widgets/project-list/project-menu.tsx'
import { ProjectCountMenu } from './project-count-menu.tsx'
import { SidebarItem } from './sidebar-item.tsx'
import { setSidebarLayout, useSidebarLayout } from './sidebar-layout.ts'
import { refreshSidebarProjects, useSidebarProjects, visibleSidebarProjects } from './sidebar-projects.ts'
import './texts.ts'
import { useErrorToast } from './use-error-toast.ts'
import { useProjectReorder, type ReorderEntryProps } from './use-project-reorder.ts'

/** The projects that the person keeps at hand, in their order. */
export function QuickAccess({ activePage }: { activePage: string }) {
  const { projects, visible } = useSidebarProjects(activePage)
  const { collapsed, quickAccessOpen } = useSidebarLayout()
  const shown = visibleSidebarProjects(projects, visible)
  const { listProps, line, entryProps } = useProjectReorder(shown.map(({ id }) => id))
  const { actionsFor, dialogs, error } = useProjectActions(refreshSidebarProjects)
  useErrorToast(error)
  if (projects.length === 0) return dialogs

  const toggle = () => setSidebarLayout({ quickAccessOpen: !quickAccessOpen })
  const toggleLabel = quickAccessOpen ? t('sidebar.hideQuickAccess') : t('sidebar.showQuickAccess')
  return (
    <div className={classes('sidebar-recent', !quickAccessOpen && 'is-folded')}>
      {collapsed ? (
        <IconButton size="sm" label={toggleLabel} aria-expanded={quickAccessOpen} onClick={toggle}>
          <ChevronDownIcon />
        </IconButton>
      ) : (
        <div className="sidebar-recent-head">
          <button type="button" aria-expanded={quickAccessOpen} onClick={toggle}>
            {t('sidebar.quickAccess')}
            <ChevronDownIcon size="xs" />
          </button>
          <ProjectCountMenu placement="bottom-end" />
        </div>
      )}
      {quickAccessOpen && (
        <div className="sidebar-project-list" {...listProps}>
          {shown.map((project) => (
            <QuickAccessEntry
              key={project.id}
              project={project}
              compact={collapsed}
              actions={actionsFor(project)}
              reorder={entryProps(project.id)}
            />
          ))}
          {line !== undefined && <span className="sidebar-drop-line" style={{ top: line }} />}
        </div>
      )}
      {collapsed && quickAccessOpen && <ProjectCountMenu placement="right-start" />}
      {dialogs}
    </div>
  )
}

interface QuickAccessEntryProps {
  project: ProjectRecord
  compact: boolean
  actions: ProjectActions
  reorder: ReorderEntryProps
}

export function QuickAccessEntry({ project, compact, actions, reorder }: QuickAccessEntryProps) {
  const open = () => (window.location.hash = projectRoute(project.id))
  const attention = useProjectAttention(project.id)
  const { items = [], error } = useProjectActionsMenu(project, open, actions)
  useErrorToast(error)
  const shared = { ...reorder, ...attentionDescription(attention), onClick: open }
  return (
    <ContextMenuArea items={items}>
      {compact ? (
        <Tooltip content={project.name} placement="right">
          <button type="button" className="sidebar-app" aria-label={project.name} {...shared}>
            <ProjectCoverThumb project={project} className="sidebar-app-cover" iconSize={18} />
            <AttentionMark kind={attention} />
          </button>
        </Tooltip>
      ) : (
        <SidebarItem
          compact={false}
          label={project.name}
          icon={<ProjectCoverThumb project={project} iconSize={12} />}
          trailing={<AttentionMark kind={attention} />}
          {...shared}
        />
      )}
    </ContextMenuArea>
  )
}
