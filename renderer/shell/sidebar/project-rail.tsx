import type { ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { hasInsetWindowButtons } from '../../client/desktop-bridge.ts'
import { projectName } from '../../client/project-name.ts'
import { t } from '../../i18n/translate.ts'
import '../command-menu/texts.ts'
import { conversationRoute, projectRoute, type PageName } from '../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../navigation/pending-save.ts'
import { PlusIcon, SearchIcon } from '../../ui/icons/icon-set.tsx'
import '../../navigation/texts.ts'
import type { MenuItem } from '../../ui/overlays/menu.tsx'
import { Tooltip } from '../../ui/overlays/tooltip.tsx'
import { useProjectActions, type ProjectActions } from '../../widgets/project-list/project-actions.tsx'
import { ProjectCoverThumb } from '../../widgets/project-list/project-cover.tsx'
import { useProjectActionsMenu } from '../../widgets/project-list/project-menu.tsx'
import { openNewGame } from '../../widgets/project-list/project-types.ts'
import { useProjectActivity } from '../../widgets/project-list/use-project-activity.ts'
import { openCommandMenu } from '../command-menu/command-menu.tsx'
import { SidebarAccountButton, SidebarUpdateButton } from './account-row.tsx'
import { BrandLogoIcon } from './brand-logo.tsx'
import { ProjectCountMenu } from './project-count-menu.tsx'
import { SidebarProjectEntry, type CurrentConversations } from './project-entry.tsx'
import './sidebar.css'
import { SidebarItem } from './sidebar-item.tsx'
import {
  refreshSidebarProjects,
  updateSidebarProjects,
  useSidebarProjects,
  visibleSidebarProjects,
} from './sidebar-projects.ts'
import './texts.ts'
import { useErrorToast } from './use-error-toast.ts'
import { useProjectReorder, type ReorderEntryProps } from './use-project-reorder.ts'

interface ProjectRailProps {
  projectId: string
  /** As far as the window knows it. */
  project?: ProjectRecord
  conversations: CurrentConversations
  /** The current project's own menu. */
  menuItems: readonly MenuItem[]
  onNavigate: (page: PageName) => void
}

/** The projects beside the open one. */
export function ProjectRail({ projectId, project, conversations, menuItems, onNavigate }: ProjectRailProps) {
  const { projects, visible } = useSidebarProjects()
  const activity = useProjectActivity(true, updateSidebarProjects)
  const { actionsFor, dialogs, error } = useProjectActions(refreshSidebarProjects)
  useErrorToast(error)

  const current = project ?? projects.find(({ id }) => id === projectId)
  const listed = visibleSidebarProjects(projects, visible).map((each) =>
    each.id === current?.id ? current : each,
  )
  const shown = !current || listed.some(({ id }) => id === projectId) ? listed : [...listed, current]
  const { listProps, line, entryProps } = useProjectReorder(shown.map(({ id }) => id))
  const open = (route: string) => runAfterPendingSave(() => (window.location.hash = route))
  return (
    <ProjectRailFrame label={t('sidebar.projectNavigation')} onNavigate={onNavigate}>
      <div className="sidebar-project-list" {...listProps}>
        {shown.map((each) => (
          <RailProjectEntry
            key={each.id}
            project={each}
            conversations={each.id === projectId ? conversations : undefined}
            menuItems={each.id === projectId ? menuItems : undefined}
            actions={actionsFor(each)}
            running={activity.has(each.id)}
            reorder={entryProps(each.id)}
            onOpen={open}
          />
        ))}
        {line !== undefined && <span className="sidebar-drop-line" style={{ top: line }} />}
      </div>
      {projects.length > 0 && <ProjectCountMenu placement="right-start" />}
      <Tooltip content={t('sidebar.newProject')} placement="right">
        <button
          type="button"
          className="sidebar-app sidebar-app-new"
          aria-label={t('sidebar.newProject')}
          onClick={({ currentTarget }) => openNewGame({ from: currentTarget })}
        >
          <PlusIcon />
        </button>
      </Tooltip>
      {dialogs}
    </ProjectRailFrame>
  )
}

interface ProjectRailFrameProps {
  label: string
  onNavigate: (page: PageName) => void
  children: ReactNode
}

export function ProjectRailFrame({ label, onNavigate, children }: ProjectRailFrameProps) {
  const goTo = (page: PageName) => runAfterPendingSave(() => onNavigate(page))
  return (
    <nav className="sidebar project-rail" aria-label={label}>
      {hasInsetWindowButtons() && <div className="sidebar-titlebar" />}
      <div className="sidebar-head">
        <Tooltip content={t('sidebar.home')} placement="right">
          <button
            type="button"
            className="sidebar-brand"
            aria-label={t('sidebar.brandHome')}
            onClick={() => goTo('home')}
          >
            <BrandLogoIcon size={28} />
          </button>
        </Tooltip>
      </div>
      <div className="sidebar-recent">{children}</div>
      <div className="sidebar-spacer" />
      <SidebarItem compact icon={<SearchIcon />} label={t('sidebar.search')} onClick={openCommandMenu} />
      <div className="sidebar-account-row">
        <SidebarAccountButton active={false} avatarSize={28} onNavigate={goTo} />
        <SidebarUpdateButton compact />
      </div>
    </nav>
  )
}

interface RailProjectEntryProps {
  project: ProjectRecord
  conversations: CurrentConversations | undefined
  menuItems: readonly MenuItem[] | undefined
  actions: ProjectActions
  running: boolean
  reorder: ReorderEntryProps
  onOpen: (route: string) => void
}

function RailProjectEntry({ project, menuItems, actions, onOpen, ...entry }: RailProjectEntryProps) {
  const route = projectRoute(project.id)
  const { items, error } = useProjectActionsMenu(project, () => onOpen(route), actions)
  useErrorToast(error)
  return (
    <SidebarProjectEntry
      {...entry}
      id={project.id}
      name={projectName(project)}
      updatedAt={project.updatedAt}
      cover={<ProjectCoverThumb project={project} className="sidebar-app-cover" iconSize={18} />}
      route={route}
      conversationRoute={(conversationId) => conversationRoute(project.id, conversationId)}
      menuItems={menuItems ?? items}
      onOpen={onOpen}
    />
  )
}
