import type { MouseEvent, ReactNode } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { t } from '../../i18n/translate.ts'
import { CheckIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { ContextMenuArea } from '../../ui/overlays/menu.tsx'
import { attentionDescription, attentionLabel, AttentionMark } from '../attention/attention-mark.tsx'
import { useProjectAttention } from '../attention/attention-provider.tsx'
import type { ProjectActions } from './project-actions.tsx'
import { ProjectCoverPreview } from './project-cover.tsx'
import { ProjectActionsButton, useProjectActionsMenu } from './project-menu.tsx'
import { fullEditTime, relativeEditTime } from './project-times.ts'
import { ProjectTypeBadge, ProjectTypeIcon } from './project-type-marks.tsx'
import { projectTypeLabel } from './project-types.ts'
import type { ProjectAgentStatus } from './use-project-activity.ts'
import './project-card.css'
import './texts.ts'

/** How a card takes part where several projects can be selected. */
export interface ProjectSelection {
  /** Whether any project is selected: a press then selects instead of opening. */
  selecting: boolean
  selected: boolean
  /** With `extend` everything between the last one and this one is selected too. */
  onToggle: (extend: boolean) => void
}

interface ProjectItemProps {
  project: ProjectRecord
  onOpen: () => void
  actions?: ProjectActions
  agentStatus?: ProjectAgentStatus
  selection?: ProjectSelection
}

export function ProjectCard({ showType, ...item }: ProjectItemProps & { showType: boolean }) {
  const { project, agentStatus } = item
  return (
    <ProjectItem {...item} className="project-card">
      <ProjectCoverPreview project={project} />
      <span className="project-card-name">
        {showType && <ProjectTypeBadge type={project.type} />}
        <ProjectName project={project} />
      </span>
      <span className="project-card-detail" title={fullEditTime(project.updatedAt)}>
        <ProjectActivityLabel project={project} agentStatus={agentStatus} />
      </span>
    </ProjectItem>
  )
}

export function ProjectRow(item: ProjectItemProps) {
  const { project, agentStatus } = item
  return (
    <ProjectItem {...item} className="project-row">
      <ProjectCoverPreview project={project} />
      <span className="project-card-name">
        <ProjectName project={project} />
      </span>
      <span className="project-row-type">
        <ProjectTypeIcon type={project.type} />
        {projectTypeLabel(project.type)}
      </span>
      <span className="project-card-detail" title={fullEditTime(project.updatedAt)}>
        <ProjectActivityLabel project={project} agentStatus={agentStatus} />
      </span>
    </ProjectItem>
  )
}

/** What a card and a row share: opening, selecting and the menu. */
function ProjectItem({
  project,
  onOpen,
  actions,
  selection,
  className,
  children,
}: ProjectItemProps & { className: string; children: ReactNode }) {
  const attention = useProjectAttention(project.id)
  const { items, error } = useProjectActionsMenu(project, onOpen, actions)
  const selecting = selection?.selecting ?? false

  const press = (event: MouseEvent) => {
    if (selection && (selecting || event.metaKey || event.ctrlKey || event.shiftKey)) {
      event.preventDefault()
      selection.onToggle(event.shiftKey)
    } else onOpen()
  }
  const item = (
    <article
      className={classes(className, selecting && 'is-selecting', selection?.selected && 'is-selected')}
    >
      <button type="button" className="project-open" {...attentionDescription(attention)} onClick={press}>
        {/* Not an aria-label: voice control needs the name to contain what the card shows. */}
        <span className="visually-hidden">{t('projectCard.openItem')} </span>
        {children}
      </button>
      {selection && <ProjectSelectMark project={project} selection={selection} />}
      {items && !selecting && <ProjectActionsButton name={project.name} items={items} />}
      {error && (
        <p className="project-card-error" role="alert">
          {error}
        </p>
      )}
    </article>
  )
  if (!items) return item
  return (
    <ContextMenuArea items={items} disabled={selecting}>
      {item}
    </ContextMenuArea>
  )
}

function ProjectName({ project }: { project: ProjectRecord }) {
  return (
    <>
      <span title={project.name}>{project.name}</span>
      <AttentionMark kind={useProjectAttention(project.id)} />
    </>
  )
}

interface ProjectSelectMarkProps {
  project: Pick<ProjectRecord, 'name'>
  selection: ProjectSelection
}

export function ProjectSelectMark({ project, selection }: ProjectSelectMarkProps) {
  return (
    <button
      type="button"
      role="checkbox"
      className={classes('project-select-mark', selection.selected && 'is-selected')}
      aria-checked={selection.selected}
      aria-label={t('projects.selectProject', { name: project.name })}
      onClick={({ shiftKey }) => selection.onToggle(shiftKey)}
    >
      {selection.selected && <CheckIcon size="sm" />}
    </button>
  )
}

export function ProjectActivityLabel({
  project,
  agentStatus,
}: Pick<ProjectItemProps, 'project' | 'agentStatus'>) {
  const attention = useProjectAttention(project.id)
  if (!agentStatus) return relativeEditTime(project.updatedAt)
  if (attention === 'waiting')
    return (
      <span className="project-activity" role="status">
        {attentionLabel(attention)}
      </span>
    )
  return (
    <span className="project-activity" role="status">
      <Spinner size="xs" />
      {agentStatus === 'cancelling' ? t('projectCard.stopping') : t('projectCard.working')}
    </span>
  )
}
