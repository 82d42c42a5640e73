import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { errorText } from '../../client/api-error.ts'
import { postPluginCommand } from '../../client/requests/plugin-pages.ts'
import { t } from '../../i18n/translate.ts'
import { pluginRoute } from '../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../navigation/pending-save.ts'
import { closeGuardRegistry } from '../../shell/window/close-guard.ts'
import type { PluginCommandOutcome } from '../../widgets/plugins/plugin-commands.ts'
import { askAgent } from '../commands/next-message.ts'
import { sendTurn } from '../commands/send-turn.ts'
import '../frame/texts.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import './texts.ts'

/** Does what the command's manifest says. `input` reaches only native code that declares one. */
export async function runPluginCommand(
  projectWindow: ProjectWindow,
  command: PluginCommandView,
  input?: unknown,
): Promise<PluginCommandOutcome> {
  const { plugin, title, run } = command
  if ('native' in run || 'tool' in run) return runInService(projectWindow, command, input)
  if ('prompt' in run) return runPrompt(projectWindow, run)
  if ('url' in run && !URL.canParse(run.url)) {
    projectWindow.host.toast({ title, description: t('pluginCommands.badLink'), tone: 'danger' })
    return { error: "The command's link isn't a valid web address" }
  }

  if ('url' in run) projectWindow.set({ openLink: { url: run.url } })
  else if ('openPanel' in run) projectWindow.host.openPluginPanel(plugin, run.openPanel, run.state)
  else runAfterPendingSave(() => location.assign(pluginRoute(plugin)))
  return {}
}

async function runPrompt(
  projectWindow: ProjectWindow,
  { prompt, skill, insert }: Extract<PluginCommandView['run'], { prompt: string }>,
) {
  const text = skill ? `Use the ${skill} skill.\n\n${prompt}` : prompt
  if (insert) askAgent(projectWindow, text)
  else if (await sendTurn(projectWindow, { prompt: text, mode: 'normal' }))
    projectWindow.host.showPanel('chat')
  else return { error: "The message wasn't sent" }
  return {}
}

async function runInService(
  projectWindow: ProjectWindow,
  { id, plugin, title, run }: PluginCommandView,
  input: unknown,
) {
  const native = 'native' in run ? run : undefined
  try {
    if (native?.build) {
      await projectWindow.savePanel?.()
      await closeGuardRegistry.flush()
    }
    const { result } = await postPluginCommand(projectWindow.projectId, id, native?.input ? input : undefined)
    projectWindow.host.toast({ title: t('pluginCommands.done', { title }) })
    return { result }
  } catch (cause) {
    const error = errorText(cause)
    projectWindow.host.toast({
      title,
      description: t('pluginLog.commandFailed', { plugin, error }),
      tone: 'danger',
      action: { label: t('pluginLog.viewLog'), onClick: () => projectWindow.set({ pluginLog: plugin }) },
    })
    return { error }
  }
}
