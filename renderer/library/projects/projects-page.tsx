/*
 * Shows the projects as a grid or a list, with search, type and sort filters, import, creation and
 * bulk actions. The filters belong to the caller: controls report a complete new set, and the list
 * is filtered again from the props that come back. Layout, the create dialog and the removal
 * question are local state. The filtered list feeds the selection and the incremental rendering,
 * while single, bulk and import actions are given the same `reload` to bring the list up to date.
 */
import { useRef, useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import { readStored, writeStored } from '../../local-storage.ts'
import {
  defaultProjectView,
  type PageName,
  type ProjectFilters,
  type ProjectView,
} from '../../navigation/hash-routes.ts'
import { SidebarPage, SidebarPageHeader } from '../../shell/frame/sidebar-page.tsx'
import { useProjectList } from '../../shell/sidebar/use-project-list.ts'
import { CreateProjectDialog } from '../../start/new-game/create-project-dialog.tsx'
import { useIncrementalList } from '../../ui/behavior/use-incremental-list.tsx'
import { GameIcon } from '../../ui/game-icons/game-icon.tsx'
import { FolderOpenIcon, GridIcon, ListIcon, PlusIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { SearchInput } from '../../ui/kit/fields.tsx'
import { Alert, EmptyState } from '../../ui/kit/messages.tsx'
import { Select } from '../../ui/kit/select.tsx'
import { Skeleton } from '../../ui/kit/waiting.tsx'
import { PopoverMenu } from '../../ui/overlays/menu.tsx'
import { useProjectActions } from '../../widgets/project-list/project-actions.tsx'
import { ProjectCard, ProjectRow } from '../../widgets/project-list/project-card.tsx'
import { DEFAULT_PROJECT_TYPE, PROJECT_TYPE_OPTIONS } from '../../widgets/project-list/project-types.ts'
import { filterProjects } from './filter-projects.ts'
import './projects-page.css'
import { BulkRemoveDialog, SelectionBar, useBulkActions } from './selection-bar.tsx'
import './texts.ts'
import { useProjectImport } from './use-project-import.ts'
import { useProjectSelection } from './use-project-selection.ts'
import '../../widgets/project-list/texts.ts'

/**
 * The layout is kept in local storage under this key, so changing it loses the stored choice.
 */
const LAYOUT_KEY = 'brivalto:projects-layout'
type Layout = 'grid' | 'list'

interface ProjectsPageProps extends ProjectFilters {
  /**
   * Search and sort changes pass `replace` as true; choosing a type and clearing the filters leave
   * it out.
   */
  onFiltersChange: (filters: ProjectFilters, replace?: boolean) => void
  onNavigate: (page: PageName) => void
  onOpenProject: (projectId: string, view?: ProjectView) => void
}

export function ProjectsPage({
  projectType,
  query = '',
  sort,
  onFiltersChange,
  onNavigate,
  onOpenProject,
}: ProjectsPageProps) {
  const { projects, status, error, reload, activity } = useProjectList()
  const { actionsFor, dialogs, error: actionError } = useProjectActions(reload)
  // Anything stored other than "list", including nothing at all, gives the grid.
  const [layout, setLayout] = useState<Layout>(readStored(LAYOUT_KEY) === 'list' ? 'list' : 'grid')
  // Undefined keeps the create dialog closed. An empty object opens it blank, and one with a path
  // opens it for that folder.
  const [creating, setCreating] = useState<{ workspacePath?: string }>()
  const [removing, setRemoving] = useState(false)

  const visible = filterProjects(projects, { projectType, query, sort })
  // `limit` is how many projects to render for now, and `next` is the element placed after them.
  const { limit, next } = useIncrementalList(visible.length)
  const bulk = useBulkActions(reload)
  // The second argument is true while a bulk action runs or the removal dialog is open.
  const selection = useProjectSelection(visible, bulk.progress !== undefined || removing)
  const imports = useProjectImport({
    reload,
    openProject: onOpenProject,
    // An import can end in the create dialog, filled in with the chosen folder, instead of in an
    // opened project.
    createFrom: (workspacePath) => setCreating({ workspacePath }),
  })
  // The dialog is closed first, then the project opens in the view that suits its type.
  const openCreated = ({ id, type }: ProjectRecord) => {
    setCreating(undefined)
    onOpenProject(id, defaultProjectView(type))
  }
  // The dialog closes before the work starts, so the selection bar can show the progress.
  // Afterwards the selection becomes whatever `removeAll` resolves to.
  const removeSelected = async () => {
    setRemoving(false)
    selection.select(await bulk.removeAll(selection.selected))
  }

  // Cards name their type just when the result mixes types: two web games show none, a web game
  // and a general project show both. It looks at the whole result rather than the rendered part,
  // so labels don't appear halfway through scrolling.
  const showTypes = new Set(visible.map(({ type }) => type)).size > 1
  const shown = visible.slice(0, limit)
  // Shared by the card and the row, so both layouts offer the same actions, agent status and
  // selection.
  const itemProps = (project: ProjectRecord) => ({
    project,
    agentStatus: activity.get(project.id),
    actions: actionsFor(project),
    selection: selection.selectionOf(project),
    onOpen: () => onOpenProject(project.id),
  })
  // The menu values "all" and "updated" exist just for the controls and go back to the caller as
  // undefined, the default. Each change passes the other filters along, because a filter left out
  // is cleared; "Clear filters" uses this and keeps the sort alone. Projects already known stay
  // visible during a reload, as the skeletons need an empty list, but an error hides them. "Select
  // all" takes the whole filtered result, including projects not rendered yet.
  return (
    <SidebarPage activePage="projects" onNavigate={onNavigate}>
      <div className="projects-page page-wide" role="presentation" {...imports.dropProps}>
        <SidebarPageHeader
          title={t('projects.title')}
          lead={
            <SearchInput
              id="projects-search-input"
              label={t('projects.search')}
              placeholder={t('projects.search')}
              value={query}
              onChange={(text) => onFiltersChange({ projectType, query: text, sort }, true)}
            />
          }
          actions={
            <div className="projects-actions">
              <Select
                label={t('creator.projectType')}
                value={projectType ?? 'all'}
                options={[{ value: 'all', label: t('projects.allTypes') }, ...PROJECT_TYPE_OPTIONS]}
                onChange={(type) =>
                  onFiltersChange({ projectType: type === 'all' ? undefined : type, query, sort })
                }
              />
              <Select
                label={t('projects.sort')}
                value={sort ?? 'updated'}
                options={[
                  { value: 'updated', label: t('projects.recentlyUpdated') },
                  { value: 'name', label: t('common.name') },
                ]}
                onChange={(order) =>
                  onFiltersChange({ projectType, query, sort: order === 'name' ? order : undefined }, true)
                }
              />
              <SegmentedControl
                label={t('projects.layout')}
                value={layout}
                options={[
                  { value: 'grid', label: t('projects.grid'), icon: <GridIcon /> },
                  { value: 'list', label: t('projects.list'), icon: <ListIcon /> },
                ]}
                onChange={(choice) => {
                  // Stored for the next visit; the state below is what changes the current view.
                  writeStored(LAYOUT_KEY, choice)
                  setLayout(choice)
                }}
              />
              <NewProjectMenu imports={imports} onCreate={() => setCreating({})} />
            </div>
          }
        />
        {imports.notice && <Alert tone="danger">{imports.notice}</Alert>}
        {actionError && <Alert tone="danger">{actionError}</Alert>}
        {status === 'loading' && projects.length === 0 && <LoadingProjects />}
        {status === 'error' && (
          <EmptyState
            fill
            tone="error"
            title={error!}
            action={
              <Button size="sm" onClick={reload}>
                {t('common.retry')}
              </Button>
            }
          />
        )}
        {status === 'ready' && projects.length === 0 && (
          <EmptyState
            fill
            art={<GameIcon name="controller" tone="neutral" />}
            title={t('projects.none')}
            action={<Button onClick={() => setCreating({})}>{t('projects.new')}</Button>}
          />
        )}
        {status === 'ready' && projects.length > 0 && visible.length === 0 && (
          <EmptyState
            fill
            title={t('projects.noMatch')}
            action={<Button onClick={() => onFiltersChange({ sort })}>{t('projects.clearFilters')}</Button>}
          />
        )}
        {status !== 'error' && visible.length > 0 && layout === 'grid' && (
          <div className="projects-grid">
            {shown.map((project) => (
              <ProjectCard key={project.id} {...itemProps(project)} showType={showTypes} />
            ))}
          </div>
        )}
        {status !== 'error' && visible.length > 0 && layout === 'list' && (
          <ul className="projects-list" aria-label={t('projects.title')}>
            <li className="project-row-head" aria-hidden>
              <span />
              <span>{t('common.name')}</span>
              <span className="project-row-type">{t('projects.type')}</span>
              <span>{t('projects.updated')}</span>
            </li>
            {shown.map((project) => (
              <li key={project.id}>
                <ProjectRow {...itemProps(project)} />
              </li>
            ))}
          </ul>
        )}
        {next}
        {imports.dropping && (
          <div className="projects-drop" role="status">
            <FolderOpenIcon size="lg" />
            {t('projects.importDropHint')}
          </div>
        )}
      </div>
      {selection.selecting && (
        <SelectionBar
          selected={selection.selected}
          visible={visible}
          progress={bulk.progress}
          onSelectAll={() => selection.select(visible)}
          onExport={() => void bulk.exportAll(selection.selected)}
          onRemove={() => setRemoving(true)}
          onClear={selection.clear}
        />
      )}
      {dialogs}
      {removing && (
        <BulkRemoveDialog
          projects={selection.selected}
          onClose={() => setRemoving(false)}
          onConfirm={() => void removeSelected()}
        />
      )}
      {creating && (
        <CreateProjectDialog
          initialType={projectType ?? DEFAULT_PROJECT_TYPE}
          initialWorkspacePath={creating.workspacePath}
          onClose={() => setCreating(undefined)}
          onCreated={openCreated}
          onOpenProject={onOpenProject}
        />
      )}
    </SidebarPage>
  )
}

interface NewProjectMenuProps {
  imports: ReturnType<typeof useProjectImport>
  onCreate: () => void
}

/**
 * Offers a blank project, a folder or an archive. The file input sits outside the menu, so it is
 * still mounted when the menu closes and the file picker returns its choice.
 */
function NewProjectMenu({
  imports: { importing, importFolder, importArchive },
  onCreate,
}: NewProjectMenuProps) {
  const fileInput = useRef<HTMLInputElement>(null)
  // Picking a folder needs the desktop bridge, so the entry is missing where the bridge or this
  // function is absent.
  const canOpenFolders = desktopBridge()?.selectProjectDirectory !== undefined
  return (
    <>
      <PopoverMenu
        placement="bottom-end"
        items={[
          { label: t('projects.newItem'), onSelect: onCreate },
          ...(canOpenFolders ? [{ label: t('projects.importFolder'), onSelect: importFolder }] : []),
          {
            label: importing ? t('projects.importing') : t('projects.importArchive'),
            description: t('projects.importHint'),
            disabled: importing,
            // The input is hidden and has to be clicked from code. The ref is set by then, since
            // the input is rendered together with the menu.
            onSelect: () => fileInput.current!.click(),
          },
        ]}
        trigger={(props) => (
          <Button {...props} variant="primary" icon={<PlusIcon />}>
            {t('projects.new')}
          </Button>
        )}
      />
      <input
        ref={fileInput}
        type="file"
        hidden
        accept=".zip,application/zip"
        aria-label={t('projects.importArchive')}
        onChange={({ currentTarget }) => {
          // Taken before the input is cleared, because clearing empties its file list. It is
          // undefined when nothing was chosen, and then no import starts.
          const file = currentTarget.files?.[0]
          currentTarget.value = '' // so that the same file can be chosen again
          if (file) importArchive(file)
        }}
      />
    </>
  )
}

/**
 * A fixed number of placeholder cards, unrelated to how many projects will arrive.
 */
const SKELETONS = 8

/**
 * Uses the grid in either layout. The index can serve as the key because the placeholders never
 * change order.
 */
function LoadingProjects() {
  return (
    <div className="projects-grid" aria-busy aria-label={t('projects.loading')} role="status">
      {Array.from({ length: SKELETONS }, (_, at) => (
        <div key={at} className="project-card-preview">
          <Skeleton height="100%" radius={0} />
        </div>
      ))}
    </div>
  )
}
