import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import { PlugIcon } from '../../ui/icons/icon-set.tsx'
import type { MenuItem } from '../../ui/overlays/menu.tsx'
import '../../widgets/project-list/texts.ts'
import { usePluginCommands } from '../../widgets/plugins/plugin-commands.ts'
import { exportProject, openProjectFolder } from '../commands/project-actions.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { useWindowState } from '../window/use-project-window.ts'
import '../skills/texts.ts'
import './texts.ts'
import '../texts.ts'

/** What can be done with the open project, in its own menu and in the rail. */
export function useProjectMenu(projectWindow: ProjectWindow): MenuItem[] {
  const disabled = useWindowState(({ conversation }) => !conversation.project)
  const exporting = useWindowState((state) => state.exporting)
  const { commands, run } = usePluginCommands('project.menu')
  return [
    {
      label: t('projectShell.settings'),
      disabled,
      onSelect: () => projectWindow.set({ settingsDialog: 'general' }),
    },
    {
      label: t('projectPlugins.pluginsTab'),
      disabled,
      onSelect: () => projectWindow.set({ dialog: 'plugins' }),
    },
    {
      label: t('projectSkills.title'),
      disabled,
      onSelect: () => projectWindow.set({ dialog: 'skills' }),
    },
    'separator',
    ...(desktopBridge()?.openProjectFile && !disabled
      ? [{ label: t('projectCard.openFolder'), onSelect: () => void openProjectFolder(projectWindow) }]
      : []),
    {
      label: t(exporting === 'project' ? 'projectCard.exporting' : 'projectCard.export'),
      disabled: disabled || exporting !== undefined,
      onSelect: () => void exportProject(projectWindow, 'project'),
    },
    ...(commands.length > 0 ? (['separator'] as const) : []),
    ...commands.map((command) => ({
      label: command.title,
      icon: <PlugIcon />,
      onSelect: () => void run(command),
    })),
    'separator',
    {
      label: t('projectCard.remove'),
      danger: true,
      disabled,
      onSelect: () => projectWindow.set({ dialog: 'remove' }),
    },
  ]
}
