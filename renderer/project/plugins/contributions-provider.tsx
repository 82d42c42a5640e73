import { useEffect, useMemo, type ReactNode } from 'react'
import type { PluginPanelEntry } from '#shared/plugins/pages/api.ts'
import { matchesWhen, type WhenContext } from '#shared/plugins/plugin-when.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import {
  getPluginPreviewContributions,
  listPluginCommands,
  listPluginPanels,
} from '../../client/requests/plugin-pages.ts'
import { listProjectPlugins, setProjectPluginOn } from '../../client/requests/plugins.ts'
import { useRead } from '../../client/use-read.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { PluginCommandsContext, type PluginCommands } from '../../widgets/plugins/plugin-commands.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { NO_CONTRIBUTIONS, type PluginPanel } from './plugin-contributions.ts'

/** Reads what the project's plugins add. It goes into the window's state; the commands also into their context. */
export function PluginContributionsProvider({ children }: { children: ReactNode }) {
  const projectWindow = useProjectWindow()
  const contributed = useProjectPluginContributions(projectWindow.projectId)
  useEffect(() => {
    if (contributed) projectWindow.set({ contributions: contributed })
  }, [projectWindow, contributed])

  // The frames are descendants, so their effects have told the pages by now.
  const changedFiles = useWindowState((state) => state.changedFiles)
  useEffect(() => {
    if (changedFiles && changedFiles === projectWindow.state.changedFiles)
      projectWindow.set({ changedFiles: undefined })
  }, [projectWindow, changedFiles])

  const commands = useMemo<PluginCommands>(
    () => ({
      commands: contributed?.commands ?? [],
      when: contributed?.when ?? { values: {} },
      waiting: contributed?.waiting ?? [],
      run: async (command, options) =>
        (await import('./commands/run-command.ts')).runPluginCommand(projectWindow, command, options),
      allow: async ({ id, capabilities }) => {
        await setProjectPluginOn(projectWindow.projectId, id, true, capabilities)
        projectWindow.raisePluginsRevision()
      },
    }),
    [projectWindow, contributed],
  )
  return <PluginCommandsContext value={commands}>{children}</PluginCommandsContext>
}

/** `undefined` until both reads have answered. A read that fails gives nothing, without a message. */
function useProjectPluginContributions(projectId: string) {
  const type = useWindowState(({ conversation: { project } }) => project?.pluginType?.id ?? project?.type)
  const previewStatus = useWindowState(({ conversation }) => conversation.project?.preview.status)
  const pluginsRevision = useWindowState((state) => state.pluginsRevision)
  const workspaceRevision = useWindowState((state) => state.workspaceRevision)
  const options = { enabled: type !== undefined, keepPrevious: true }
  // A project's own copy of a plugin is among its files, so panels follow the workspace too.
  const listed = useRead(
    ['plugin-panels', projectId, pluginsRevision, workspaceRevision],
    () => listPluginPanels(projectId, currentLanguage).catch((): PluginPanelEntry[] => []),
    options,
  ).data
  const rest = useRead(
    ['plugin-contributions', projectId, pluginsRevision],
    () => readRest(projectId),
    options,
  ).data

  return useMemo(() => {
    if (!listed || !rest) return undefined
    const { commands, preview, plugins } = rest
    const when: WhenContext = {
      values: {
        'project.type': type,
        'preview.status': previewStatus,
        platform: desktopBridge()?.platform ?? 'web',
      },
      plugins: new Set([
        ...plugins.filter(({ status }) => status === 'active').map(({ id }) => id),
        ...[...listed, ...commands].map(({ plugin }) => plugin),
      ]),
    }
    const panels = listed.filter(
      (panel): panel is PluginPanel => panel.url !== undefined && matchesWhen(panel.when, when),
    )
    const waiting = plugins.filter(
      ({ detected, startsGame, status }) => detected && startsGame && status === 'needs-consent',
    )
    return { panels, commands, preview, when, waiting }
  }, [listed, rest, type, previewStatus])
}

async function readRest(projectId: string) {
  const [commands, preview, { plugins }] = await Promise.all([
    listPluginCommands(projectId).catch(() => []),
    getPluginPreviewContributions(projectId).catch(() => NO_CONTRIBUTIONS.preview),
    listProjectPlugins(projectId).catch(() => ({ plugins: [] })),
  ])
  return { commands, preview, plugins }
}
