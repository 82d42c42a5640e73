import { reportPluginPageError } from '../../../client/requests/plugin-pages.ts'
import { appendPluginLog } from '../../../client/requests/plugin-store.ts'
import { t } from '../../../i18n/translate.ts'
import type { ProjectWindow } from '../../window/project-window.ts'
import { viewLogAction } from '../commands/run-command.ts'
import type { PluginPanel } from '../plugin-contributions.ts'
import './texts.ts'

/** The plugins whose errors a window has told the person of. */
const announced = new WeakMap<ProjectWindow, ReadonlySet<string>>()

/** Records an error that a page didn't catch, where whoever mends the plugin will look. */
export function reportPageError(
  projectWindow: ProjectWindow,
  { plugin, title, copy, draft }: PluginPanel,
  message: string,
) {
  const ignore = () => {} // an error that can't be recorded is no reason for a second one
  if (copy) {
    reportPluginPageError(projectWindow.projectId, plugin, message).catch(ignore)
    if (plugin.startsWith('project/')) return
  }
  appendPluginLog(plugin, `${title}: ${message}`).catch(ignore)

  if (draft) return // its agent reads the log
  const known = announced.get(projectWindow) ?? new Set<string>()
  if (known.has(plugin)) return
  announced.set(projectWindow, new Set([...known, plugin]))
  projectWindow.host.toast({
    title: plugin,
    description: t('pluginLog.panelError', { plugin }),
    tone: 'danger',
    action: viewLogAction(projectWindow, plugin),
  })
}
