import { useState } from 'react'
import { PROJECT_TYPE_IDS } from '#shared/core/contracts.ts'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  appWidePluginSuits,
  pluginAppliesTo,
  projectTypeForCreation,
} from '#shared/projects/project-runtime.ts'
import { pluginParams } from '../../../client/requests/plugins.ts'
import { listProjects } from '../../../client/requests/projects.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import type { OnTryPlugin } from '../../../navigation/initial-prompts.ts'
import { ArrowRightIcon, PlusIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { SearchInput } from '../../../ui/kit/fields.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import type { ElementRef } from '../../../ui/overlays/placement.ts'
import { Popover } from '../../../ui/overlays/popover.tsx'
import { ProjectTypeIcon } from '../../../widgets/project-list/project-type-marks.tsx'
import {
  DEFAULT_PROJECT_TYPE,
  projectTypeLabel,
  projectTypeTitle,
  type PluginProjectTypeOption,
} from '../../../widgets/project-list/project-types.ts'
import { usePluginProjectTypes } from '../../../widgets/project-list/use-plugin-project-types.ts'
import '../../../start/new-game/texts.ts'
import '../../projects/texts.ts'
import '../../../widgets/project-list/texts.ts'
import './texts.ts'
import './try-popover.css'

/** What is tried, and where it can be. */
interface TryChoice {
  displayName: string
  /** The popover's name, and the line that says what choosing a project does. */
  label?: string
  hint?: string
  suits: (project: Pick<ProjectRecord, 'type' | 'pluginType'>) => boolean
  emptyLabel: string
  /** Picks a new project's type among those of plugins, in place of the target's. */
  findProjectType?: (types: PluginProjectTypeOption[]) => PluginProjectTypeOption | undefined
  target: Parameters<OnTryPlugin>[0]
}

interface PluginTryPopoverProps extends TryChoice {
  prompt: string
  anchor: ElementRef
  onTry: OnTryPlugin
  onClose: () => void
}

/** Asks in which project a prompt is to be tried. */
export function PluginTryPopover(props: PluginTryPopoverProps) {
  const { suits, emptyLabel, findProjectType, target, prompt, anchor, onTry, onClose } = props
  const {
    displayName,
    label = t('plugins.tryName', { name: displayName }),
    hint = t('plugins.promptAdded'),
  } = props
  const projects = useRead(['try-projects'], () => listProjects())
  const pluginTypes = usePluginProjectTypes(findProjectType !== undefined)
  const starting = useAction()
  const [search, setSearch] = useState('')

  const types = pluginTypes.types ?? []
  const newProjectType = findProjectType ? findProjectType(types)?.id : target.newProjectType
  const error = starting.error ?? projects.error
  const isReady = projects.data !== undefined && !error && !starting.busy
  const query = search.trim().toLowerCase()
  const shown = (projects.data ?? [])
    .filter((project) => suits(project) && project.name.toLowerCase().includes(query))
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  const retry = () => {
    starting.clearError()
    void projects.reload()
  }
  return (
    <Popover
      open
      anchor={anchor}
      placement="bottom-end"
      className="plugin-try"
      label={label}
      onClose={onClose}
    >
      <div className="plugin-try-head" ref={focusSearch}>
        <strong>{t('plugins.chooseProject')}</strong>
        <small>{hint}</small>
        <SearchInput
          value={search}
          onChange={setSearch}
          label={t('projects.search')}
          placeholder={t('projects.search')}
        />
      </div>
      <div className="plugin-try-list">
        {error && <Failure text={error} onRetry={retry} />}
        {!error && !isReady && (
          <p className="plugin-try-note">
            <Spinner size={14} />
            {t(starting.busy ? 'plugins.startingConversation' : 'projects.loading')}
          </p>
        )}
        {isReady && shown.length === 0 && (
          <p className="plugin-try-note">{query ? t('plugins.noMatchingProjects') : emptyLabel}</p>
        )}
        {isReady &&
          shown.map(({ id, name, type }) => (
            <button
              key={id}
              type="button"
              className="plugin-try-project"
              onClick={() => starting.run(() => onTry(target, prompt, id))}
            >
              <ProjectTypeIcon type={type} />
              <strong title={name}>{name}</strong>
              <small>{projectTypeLabel(type)}</small>
              <ArrowRightIcon size="sm" />
            </button>
          ))}
      </div>
      {pluginTypes.failed && <Failure text={t('createDialog.pluginsFailed')} onRetry={pluginTypes.retry} />}
      {newProjectType && (
        <Button
          icon={<PlusIcon size="sm" />}
          disabled={!isReady}
          onClick={() => starting.run(() => onTry({ ...target, newProjectType }, prompt))}
        >
          {t('plugins.newProject', { type: projectTypeTitle(newProjectType, types) })}
        </Button>
      )}
    </Popover>
  )
}

/** The projects that suit a plugin, and the type of a new one. */
export function pluginTryChoice({ id, displayName, appliesTo, adds }: InstalledPluginView): TryChoice {
  const { publisher, name } = pluginParams(id)
  const isOwnType = (type = '') => type.startsWith(`${id}:`)
  const addsTypes = adds.projectTypes.length > 0
  const newProjectType = appliesTo
    ? PROJECT_TYPE_IDS.find(
        (type) => projectTypeForCreation(type) === type && pluginAppliesTo(appliesTo, type),
      )
    : DEFAULT_PROJECT_TYPE
  const findProjectType: TryChoice['findProjectType'] = (types) =>
    types.find((type) => (addsTypes ? isOwnType(type.id) : pluginAppliesTo(appliesTo, type.id)))
  return {
    displayName,
    suits: (project) => appWidePluginSuits(appliesTo, project) || isOwnType(project.pluginType?.id),
    emptyLabel: t('plugins.noCompatibleProjects'),
    findProjectType: addsTypes || !newProjectType ? findProjectType : undefined,
    target: { turnOn: id, mention: { name, marketplaceId: publisher, displayName }, newProjectType },
  }
}

function Failure({ text, onRetry }: { text: string; onRetry: () => void }) {
  return (
    <p className="plugin-try-note is-error" role="alert">
      {text}
      <Button size="sm" onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </p>
  )
}

/** A frame later, once the popover has its place: hidden elements take no focus. */
function focusSearch(head: HTMLElement | null) {
  requestAnimationFrame(() => head?.querySelector('input')?.focus({ preventScroll: true }))
}
