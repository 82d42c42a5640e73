import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { LOCAL_ID_PREFIX } from '#shared/publish/publish-v1.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { canRemoveProjectOnDesktop } from '../../client/requests/projects.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import './texts.ts'

interface RemoveProjectDialogProps {
  /** Without a project the dialog is closed. */
  project: ProjectRecord | undefined
  onClose: () => void
  onConfirm: (project: ProjectRecord) => void
}

export function RemoveProjectDialog({ project, onClose, onConfirm }: RemoveProjectDialogProps) {
  if (!project) return null
  const { description, ...text } = removeProjectDialogText(project)
  return (
    <ConfirmRemoval
      {...text}
      description={staysOnline(project) ? `${description} ${t('projects.removeStaysOnline')}` : description}
      onClose={onClose}
      onConfirm={() => onConfirm(project)}
    />
  )
}

interface ConfirmRemovalProps {
  title: string
  description: string
  /** The files go for good. */
  deletes: boolean
  onClose: () => void
  onConfirm: () => void
}

export function ConfirmRemoval({ title, description, deletes, onClose, onConfirm }: ConfirmRemovalProps) {
  return (
    <Dialog
      open
      onClose={onClose}
      size="sm"
      title={title}
      description={description}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button variant={deletes ? 'danger' : 'primary'} onClick={onConfirm}>
            {deletes ? t('common.delete') : t('projectCard.removeConfirm')}
          </Button>
        </>
      }
    />
  )
}

/** A game that is published on this computer ends with the application. */
export function staysOnline({ publication }: Pick<ProjectRecord, 'publication'>): boolean {
  return publication !== undefined && !publication.gameId.startsWith(LOCAL_ID_PREFIX)
}

/** What becomes of the project's files. */
export function removeProjectDialogText({ name, workspaceLocation, workspacePath }: ProjectRecord) {
  const title = t('projects.removeTitle', { name })
  if (workspaceLocation === 'external') {
    return { title, description: t('projects.removeKeepsFolder', { path: workspacePath }), deletes: false }
  }
  if (!canRemoveProjectOnDesktop()) {
    return { title, description: t('projects.removeDeletes'), deletes: true }
  }
  const bin = desktopBridge()?.platform === 'win32' ? 'projects.removeToRecycleBin' : 'projects.removeToTrash'
  return { title, description: t(bin), deletes: false }
}
