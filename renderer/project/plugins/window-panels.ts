import type { PanelId } from '../../widgets/panel-layout/panels.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { NO_CONTRIBUTIONS, type PluginPanel } from './plugin-contributions.ts'
import { pollFor } from './poll-for.ts'

const LOAD_TIMEOUT = 10_000

/** The panel's id in the dock layout. */
export function pluginPanelKey({ plugin, id }: Pick<PluginPanel, 'plugin' | 'id'>): PanelId {
  return `plugin:${plugin}:${id}`
}

export function findPluginPanel(
  { state }: ProjectWindow,
  plugin: string,
  id: string,
): PluginPanel | undefined {
  return state.contributions.panels.find((panel) => panel.plugin === plugin && panel.id === id)
}

/** A window that has just opened hears events before it knows its panels. */
export async function contributionsLoaded(projectWindow: ProjectWindow) {
  const read = () => projectWindow.state.contributions !== NO_CONTRIBUTIONS || undefined
  await pollFor(read, Date.now() + LOAD_TIMEOUT)
}

/** Shows a panel, if the project has it. Its page hears the state once. */
export async function openPluginPanel(
  projectWindow: ProjectWindow,
  plugin: string,
  id: string,
  state?: unknown,
) {
  await contributionsLoaded(projectWindow)
  if (!findPluginPanel(projectWindow, plugin, id)) return
  const key = pluginPanelKey({ plugin, id })
  if (state !== undefined) {
    projectWindow.set({ panelOpenings: { ...projectWindow.state.panelOpenings, [key]: { state } } })
  }
  projectWindow.host.showPanel(key)
}
