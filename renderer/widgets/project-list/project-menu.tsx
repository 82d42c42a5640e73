import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { saveServiceDownload, savesToDownloads } from '../../client/downloads.ts'
import { cleanBridgeError } from '../../client/requests/projects.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { MoreIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import { useLongWork, useToast } from '../../ui/overlays/toast.tsx'
import type { ProjectActions } from './project-actions.tsx'
import './texts.ts'

/** Returns a function that saves a project's archive. False when the person closed the save dialog. */
export function useProjectExport() {
  const toast = useToast()
  const follow = useLongWork()
  return async ({ id, name }: Pick<ProjectRecord, 'id' | 'name'>): Promise<boolean> => {
    const running = t('projectCard.exportingName', { name })
    const saved = await follow({ subject: name, running }, () =>
      saveServiceDownload('project', id, `${name}.zip`),
    )
    if (saved?.missing) toast({ title: name, description: saved.missing, tone: 'warning', stays: true })
    return saved !== undefined
  }
}

/** What can be done with a project from a list. Without actions there is no menu. */
export function useProjectActionsMenu(
  project: ProjectRecord,
  open: () => void,
  actions?: ProjectActions,
): { items: MenuItem[] | undefined; error: string | undefined } {
  const action = useAction((failure) => cleanBridgeError(failure).message)
  const exportProjectZip = useProjectExport()
  const toast = useToast()
  const exporting = action.running === 'export'
  const bridge = desktopBridge()

  const openFolder = () => void action.run(() => bridge!.openProjectFile!(project.id, '.', 'default'))
  const exportZip = () =>
    void action.run(async () => {
      const { name } = project
      const title = savesToDownloads() ? 'projectCard.exportedToDownloads' : 'projectCard.exportedName'
      if (await exportProjectZip(project)) toast({ title: t(title, { name }), tone: 'success' })
    }, 'export')
  const items = actions && [
    { label: t('projectCard.openItem'), onSelect: open },
    { label: t('common.rename'), onSelect: actions.rename },
    { label: t('common.duplicate'), onSelect: actions.duplicate },
    ...(bridge?.openProjectFile
      ? [{ label: t('projectCard.openFolder'), disabled: exporting, onSelect: openFolder }]
      : []),
    {
      label: exporting ? t('projectCard.exporting') : t('projectCard.export'),
      disabled: exporting,
      onSelect: exportZip,
    },
    'separator' as const,
    { label: t('projectCard.remove'), danger: true, onSelect: actions.remove },
  ]
  return { items, error: action.error }
}

export function ProjectActionsButton({ name, items }: { name: string; items: readonly MenuItem[] }) {
  return (
    <PopoverMenu
      placement="bottom-end"
      items={items}
      trigger={(props) => (
        <IconButton
          {...props}
          size="sm"
          className="project-card-menu"
          label={t('projectCard.actions', { name })}
        >
          <MoreIcon />
        </IconButton>
      )}
    />
  )
}
