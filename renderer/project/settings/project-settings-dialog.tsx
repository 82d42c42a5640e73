import { useEffect, useEffectEvent, useId, useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { projectName } from '../../client/project-name.ts'
import { t } from '../../i18n/translate.ts'
import { FileHistorySection } from '../../settings/file-history/file-history-section.tsx'
import { CloseIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { Field, TextInput } from '../../ui/kit/fields.tsx'
import { Tabs } from '../../ui/kit/tabs.tsx'
import { Modal } from '../../ui/overlays/modal.tsx'
import { ProjectAppearanceSection } from './project-appearance-section.tsx'
import './project-settings-dialog.css'
import './texts.ts'

interface ProjectSettingsDialogProps {
  project: ProjectRecord
  tab: 'general' | 'workspace'
  /** The title of the tab with the run settings; without it there is none. */
  workspaceTab?: string
  /** Receives the portal target for the run settings. */
  onWorkspaceElement: (element: HTMLElement | null) => void
  busy: boolean
  onRename: (name: string) => Promise<void>
  onClose: () => void
}

/** Both tabs stay mounted, so that edits in one survive switching to the other. */
export function ProjectSettingsDialog(props: ProjectSettingsDialogProps) {
  const { project, tab, workspaceTab, onWorkspaceElement, busy, onRename, onClose } = props
  const titleId = useId()
  const [selected, setSelected] = useState(tab)
  const shown = workspaceTab === undefined ? 'general' : selected
  const close = () => {
    if (!busy) onClose()
  }
  return (
    <Modal onClose={close} className="ui-dialog ui-dialog-md project-settings" aria-labelledby={titleId}>
      <header className="ui-dialog-head">
        <h2 id={titleId} className="ui-dialog-title">
          {t('projectSettings.title')}
        </h2>
        <IconButton
          size="sm"
          className="ui-dialog-close"
          label={t('common.close')}
          disabled={busy}
          onClick={close}
        >
          <CloseIcon />
        </IconButton>
      </header>
      {workspaceTab !== undefined && (
        <Tabs
          variant="pills"
          label={t('projectSettings.title')}
          value={shown}
          tabs={[
            { value: 'general', label: t('projectSettings.tab.general') },
            { value: 'workspace', label: workspaceTab },
          ]}
          onChange={setSelected}
        />
      )}
      <div className="ui-dialog-body" role="tabpanel" hidden={shown !== 'general'}>
        <ProjectName name={projectName(project)} onRename={onRename} />
        <ProjectAppearanceSection key={project.id} project={project} />
        <FileHistorySection projectId={project.id} />
      </div>
      <div
        ref={onWorkspaceElement}
        className="ui-dialog-body"
        role="tabpanel"
        hidden={shown !== 'workspace'}
      />
    </Modal>
  )
}

type ProjectNameProps = { name: string } & Pick<ProjectSettingsDialogProps, 'onRename'>

/** The new name is saved when the dialog closes. */
function ProjectName({ name, onRename }: ProjectNameProps) {
  const [opened] = useState(name)
  const [text, setText] = useState(name)
  const save = useEffectEvent(() => {
    const next = text.trim()
    if (next && next !== opened.trim()) void onRename(next)
  })
  useEffect(() => () => save(), [])
  return (
    <Field label={t('common.name')}>
      {(control) => (
        <TextInput
          {...control}
          maxLength={200}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      )}
    </Field>
  )
}
