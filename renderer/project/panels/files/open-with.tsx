import { useRef, useState, type ReactNode } from 'react'
import { PROJECT_FILE_EDITORS, type ProjectFileOpenMode } from '#shared/core/contracts.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { cleanBridgeError } from '../../../client/requests/projects.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import {
  ChevronDownIcon,
  CodeIcon,
  ExternalLinkIcon,
  FileTextIcon,
  FolderOpenIcon,
} from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import '../../../ui/markdown/texts.ts'
import { MenuList } from '../../../ui/overlays/menu.tsx'
import { Popover } from '../../../ui/overlays/popover.tsx'
import { ErrorLine } from './error-line.tsx'
import './texts.ts'

type Editor = keyof typeof PROJECT_FILE_EDITORS

interface OpenChoice {
  mode: ProjectFileOpenMode
  label: string
  icon: ReactNode
}

/** A split button: the default application, and a menu of the other ways to open the file. */
export function OpenWithMenu({ projectId, path }: { projectId: string; path: string }) {
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const opening = useAction()
  const editors = useInstalledEditors()
  // A failure opens the menu, which shows its message.
  const choose = async (mode: ProjectFileOpenMode) =>
    setOpen(!(await opening.run(() => openExternally(projectId, path, mode))))
  const items = openWithChoices(false, editors).map(({ mode, ...choice }) => ({
    ...choice,
    disabled: opening.busy,
    onSelect: () => void choose(mode),
  }))
  return (
    <div className="open-with">
      <IconButton
        size="sm"
        label={t('workspace.openDefaultLabel')}
        title={t('workspace.openDefault')}
        disabled={opening.busy}
        onClick={() => choose('default')}
      >
        <ExternalLinkIcon size="sm" />
      </IconButton>
      <IconButton
        ref={button}
        size="sm"
        label={t('workspace.chooseOpenLabel')}
        title={t('workspace.chooseOpen')}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <ChevronDownIcon size="xs" />
      </IconButton>
      <Popover
        open={open}
        onClose={() => setOpen(false)}
        anchor={button}
        placement="bottom-end"
        className="ui-popover-menu"
        label={t('workspace.chooseOpen')}
      >
        <MenuList items={items} onClose={() => button.current!.focus()} />
        <ErrorLine message={opening.error} />
      </Popover>
    </div>
  )
}

export function openWithChoices(isFolder: boolean, editors: readonly Editor[]): OpenChoice[] {
  const inEditors = editors.map((mode) => ({
    mode,
    label: t('workspace.openIn', { app: PROJECT_FILE_EDITORS[mode] }),
    icon: <CodeIcon />,
  }))
  if (isFolder)
    return [{ mode: 'default', label: t('workspace.openFolder'), icon: <FolderOpenIcon /> }, ...inEditors]

  const choices: OpenChoice[] = [
    { mode: 'default', label: t('workspace.openDefault'), icon: <ExternalLinkIcon /> },
    { mode: 'reveal', label: t('workspace.showInFolder'), icon: <FolderOpenIcon /> },
    ...inEditors,
  ]
  const platform = desktopBridge()?.platform
  if (platform !== 'darwin' && platform !== 'win32') return choices
  const label = t(platform === 'darwin' ? 'workspace.openInTextEdit' : 'workspace.openInNotepad')
  return [...choices, { mode: 'text-editor', label, icon: <FileTextIcon /> }]
}

export function useInstalledEditors(): Editor[] {
  const { data } = useRead(
    ['installed-editors'],
    async () => (await desktopBridge()?.installedEditors?.()) ?? [],
  )
  return data ?? []
}

export function canOpenExternally(): boolean {
  return desktopBridge()?.openProjectFile !== undefined
}

export async function openExternally(projectId: string, path: string, mode: ProjectFileOpenMode) {
  await desktopBridge()!.openProjectFile!(projectId, path, mode).catch((error) => {
    throw cleanBridgeError(error)
  })
}
