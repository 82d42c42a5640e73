import { useState } from 'react'
import {
  createProjectFile,
  deleteProjectFile,
  renameProjectFile,
} from '../../../client/requests/project-files.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { BlankIcon, CopyIcon, EditIcon, FolderIcon, TrashIcon } from '../../../ui/icons/icon-set.tsx'
import '../../../ui/markdown/texts.ts'
import { fileNameOf } from '../../../ui/markdown/workspace-path.ts'
import { ContextMenu, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { useConfirm } from '../../../ui/overlays/use-confirm.tsx'
import { RenameDialog } from '../../../widgets/project-list/rename-dialog.tsx'
import { parentFolder, type PathMove } from './file-tree.ts'
import { canOpenExternally, openExternally, openWithChoices, useInstalledEditors } from './open-with.tsx'
import './texts.ts'

export interface MenuTarget {
  /** Empty for the workspace's root. */
  path: string
  directory: boolean
  x: number
  y: number
}

interface NameRequest {
  kind: 'rename' | 'file' | 'folder'
  /** The entry to rename, or the folder that receives the new one. */
  path: string
}

/** The tree's context menu with its dialogs. One action runs at a time. */
export function useFileActions(projectId: string, onDone: (move: PathMove) => void) {
  const [target, setTarget] = useState<MenuTarget>()
  const [naming, setNaming] = useState<NameRequest>()
  const [confirm, confirmation] = useConfirm()
  const action = useAction()
  const editors = useInstalledEditors()

  const applyName = async ({ kind, path }: NameRequest, name: string): Promise<PathMove> => {
    if (kind === 'rename') return { from: path, to: (await renameProjectFile(projectId, path, name)).path }
    const created = await createProjectFile(projectId, path, name, kind)
    return kind === 'file' ? { to: created.path } : {}
  }
  const remove = async ({ path, directory }: MenuTarget) => {
    const confirmed = await confirm({
      title: t(directory ? 'workspace.deleteFolderTitle' : 'workspace.deleteFileTitle'),
      description: t(directory ? 'workspace.confirmDeleteFolder' : 'workspace.confirmDelete', { path }),
      confirmLabel: t('common.delete'),
      danger: true,
    })
    if (!confirmed) return
    await action.run(async () => {
      await deleteProjectFile(projectId, path)
      onDone({ from: path })
    })
  }

  const menuItems = (entry: MenuTarget): MenuItem[] => {
    const { path, directory } = entry
    const askName = (kind: NameRequest['kind']) => () => {
      action.clearError()
      setNaming({ kind, path: directory || kind === 'rename' ? path : parentFolder(path) })
    }
    const create: MenuItem[] = [
      { label: t('workspace.newFile'), icon: <BlankIcon />, onSelect: askName('file') },
      { label: t('workspace.newFolder'), icon: <FolderIcon />, onSelect: askName('folder') },
    ]
    if (!path) return create
    const openChoices = openWithChoices(directory, editors).map(({ mode, ...choice }) => ({
      ...choice,
      onSelect: () => void action.run(() => openExternally(projectId, path, mode)),
    }))
    return [
      ...create,
      'separator',
      { label: t('common.rename'), icon: <EditIcon />, onSelect: askName('rename') },
      {
        label: t('workspace.copyPath'),
        icon: <CopyIcon />,
        onSelect: () => void action.run(() => navigator.clipboard.writeText(path)),
      },
      ...(canOpenExternally() ? ['separator' as const, ...openChoices] : []),
      'separator',
      {
        label: t('common.delete'),
        icon: <TrashIcon />,
        danger: true,
        onSelect: () => {
          action.clearError()
          void remove(entry)
        },
      },
    ]
  }

  const overlays = (
    <>
      <ContextMenu
        point={target}
        items={target ? menuItems(target) : []}
        onClose={() => setTarget(undefined)}
      />
      {naming && (
        <RenameDialog
          title={nameDialogTitle(naming)}
          name={naming.kind === 'rename' ? fileNameOf(naming.path) : ''}
          onClose={() => setNaming(undefined)}
          onConfirm={(name) => {
            setNaming(undefined)
            if (name.trim()) void action.run(async () => onDone(await applyName(naming, name)))
          }}
        />
      )}
      {confirmation}
    </>
  )
  return { openMenu: setTarget, busy: action.busy, error: action.error, overlays }
}

function nameDialogTitle({ kind, path }: NameRequest) {
  if (kind === 'rename') return t('workspace.renameEntry', { name: fileNameOf(path) })
  return t(kind === 'file' ? 'workspace.newFile' : 'workspace.newFolder')
}
