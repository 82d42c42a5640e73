import { useMemo, type ReactNode } from 'react'
import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { onPluginsChanged } from '../../client/plugin-changes.ts'
import { listPluginCommands } from '../../client/requests/plugin-pages.ts'
import { listProjectPlugins } from '../../client/requests/plugins.ts'
import { useRead } from '../../client/use-read.ts'
import { PluginCommandsContext } from '../../widgets/plugins/plugin-commands.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { runPluginCommand } from './run-plugin-command.ts'

/** Offers the project's plugin commands to every menu of the window. A failed read offers none. */
export function PluginCommandsProvider({ children }: { children: ReactNode }) {
  const projectWindow = useProjectWindow()
  const { projectId } = projectWindow
  const type = useWindowState(({ conversation: { project } }) => project?.pluginType?.id ?? project?.type)
  const previewStatus = useWindowState(({ conversation }) => conversation.project?.preview.status)
  const { data } = useRead(['plugin-commands', projectId], () => readCommands(projectId), {
    enabled: type !== undefined,
    reloadOn: onPluginsChanged,
  })

  const value = useMemo(() => {
    const platform = desktopBridge()?.platform ?? 'web'
    return {
      commands: data?.commands ?? [],
      when: {
        values: { 'project.type': type, 'preview.status': previewStatus, platform },
        plugins: new Set(data?.activePlugins),
      },
      run: (command: PluginCommandView, options?: { input?: unknown }) =>
        runPluginCommand(projectWindow, command, options?.input),
    }
  }, [projectWindow, data, type, previewStatus])
  return <PluginCommandsContext value={value}>{children}</PluginCommandsContext>
}

async function readCommands(projectId: string) {
  const commands = await listPluginCommands(projectId)
  const { plugins } = commands.length > 0 ? await listProjectPlugins(projectId) : { plugins: [] }
  return { commands, activePlugins: plugins.filter(({ status }) => status === 'active').map(({ id }) => id) }
}
