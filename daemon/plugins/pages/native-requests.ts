/*
 * Answers what a plugin's native code asks of the person's models, its panels and the desktop
 * browser. Both factories return a function that takes the plugin, the folder and the request.
 * Opening something passes its checks in order: the form of the request, the project, the plugin's
 * authorization, and for a panel also its `when` and an open window. Only then is the event
 * published or the browser asked, so a refused request has shown nothing.
 */
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { BrowserUseRequest } from '#shared/game/browser-use.ts'
import { readPluginModelRequest } from '#shared/plugins/plugin-models.ts'
import { panelStateIssue } from '#shared/plugins/plugin-panel-state.ts'
import { matchesWhen } from '#shared/plugins/plugin-when.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { PluginModels } from '../../text/plugin-models.ts'
import type { BrowserService } from '../host/extension-host/served-requests.ts'
import type { ModelsAnswerer } from '../host/host-answerers.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'

// What native code may ask for as a page does: the person's models, one of its panels, a page in the Browser panel.

/** A window that connects later than this ignores the request. */
const PANEL_OPEN_MS = 15_000

export interface DesktopBrowser {
  readonly available: boolean
  request(request: BrowserUseRequest, signal: AbortSignal): Promise<unknown>
}

interface OpenNeeds {
  plugins: PluginServices
  events: Pick<RuntimeEventBus, 'publish'>
  windows: (projectId: string) => number
  browser: DesktopBrowser | undefined
}

export function nativeModels(plugins: PluginServices, models: PluginModels): ModelsAnswerer {
  return async ({ plugin, folder }, asked, signal) => {
    // A call without a folder is allowed and runs without a project; a folder that matches no
    // project is treated the same way.
    const project = folder === undefined ? undefined : await plugins.projectAt(folder)
    if (asked.operation === 'list') return models.list(project?.workspacePath)
    const reading = readPluginModelRequest(asked.request)
    if (!reading.ok) throw new Error(reading.error)
    return models.complete(plugin, project?.workspacePath, reading.request, signal)
  }
}

export function nativeOpens({ plugins, events, windows, browser }: OpenNeeds): BrowserService {
  // Unlike for models, a project is required here, because events and browser requests are
  // addressed by its id.
  async function projectAt(folder: string) {
    const project = await plugins.projectAt(folder)
    if (!project) throw new Error('Project not found')
    return project
  }

  async function openPanel(
    folder: string,
    open: { plugin: string; panel: string; state?: unknown },
    signal: AbortSignal,
  ) {
    const { plugin, panel, state } = open
    const issue = state === undefined ? undefined : panelStateIssue(state)
    if (issue) throw new Error(issue)
    const project = await projectAt(folder)
    await plugins.native.authorizePanelOpen(folder, plugin, panel, signal)
    if (!(await mayShow(plugins, project, open)))
      throw new Error(`${plugin}'s panel ${panel} isn't shown in this project: its \`when\` may hide it here`)
    // The awaits above take time, so a request cancelled meanwhile must not still open a panel.
    signal.throwIfAborted()
    // With no window nobody would show the panel, so the caller gets an error instead of a false
    // success.
    if (windows(project.id) === 0)
      throw new Error(
        "The project isn't open in Brivalto, so its panels can't show. Ask the person to open it.",
      )
    // A request published at 12:00:00 expires at 12:00:15.
    const expires = Date.now() + PANEL_OPEN_MS
    events.publish(project.id, 'plugin.panel.open', {
      plugin,
      panel,
      expires,
      ...(state !== undefined && { state }),
    })
  }

  return async (folder, plugin, request, signal) => {
    // `plugin` comes after the spread, so it replaces any that the request carries, and code can
    // open panels only in the name of the plugin it was called for.
    if (request.operation === 'panel') return openPanel(folder, { ...request, plugin }, signal)
    if (!isBrowserUrl(request.url)) throw new Error('A page needs a web address')
    if (!browser?.available) throw new Error('The browser is only in the desktop app')
    const project = await projectAt(folder)
    await plugins.native.authorizeBrowserOpen(folder, plugin, signal)
    signal.throwIfAborted()
    await browser.request({ operation: 'open', url: request.url, projectId: project.id }, signal)
  }
}

/** Judges the panel's `when` as a window does. Only the window knows whether it is the desktop's or a browser's. */
async function mayShow(
  plugins: PluginServices,
  project: ProjectRecord,
  open: { plugin: string; panel: string },
) {
  const active = await plugins.active(project.workspacePath)
  const { contributes } = active.find(({ id }) => id === open.plugin)?.manifest ?? {}
  const panel = contributes?.panels?.find(({ id }) => id === open.panel)
  const values = {
    'project.type': project.pluginType?.id ?? project.type,
    'preview.status': project.preview.status,
  }
  const ids = new Set(active.map(({ id }) => id))
  const showsOn = (platform: string) =>
    matchesWhen(panel?.when, { values: { ...values, platform }, plugins: ids })
  // Either match is enough: on Linux a panel for `web` passes, while one for `darwin` alone fails
  // both. An undeclared panel is refused whatever `matchesWhen` makes of its missing condition.
  return panel !== undefined && (showsOn(process.platform) || showsOn('web'))
}
