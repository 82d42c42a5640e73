import type { RuntimeEventData } from '#shared/core/event-data.ts'
import type { PluginCommandAnswer } from '#shared/plugins/api.ts'
import { draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { ApiError, errorText } from '../../../client/api-error.ts'
import { knownErrorText } from '../../../client/known-errors.ts'
import { runDraftPageCommand } from '../../../client/requests/plugin-builder.ts'
import { postPluginCommand, undoPluginChange } from '../../../client/requests/plugin-pages.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginRoute } from '../../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../../navigation/pending-save.ts'
import { closeGuardRegistry } from '../../../shell/window/close-guard.ts'
import {
  buildsWeb,
  pluginCommandPrompt,
  runsPluginCode,
  type PluginCommandOutcome,
} from '../../../widgets/plugins/plugin-commands.ts'
import { askAgent } from '../../commands/next-message.ts'
import { sendTurn } from '../../commands/send-turn.ts'
import type { ProjectWindow } from '../../window/project-window.ts'
import type { PluginPanel } from '../plugin-contributions.ts'
import { openPluginPanel } from '../window-panels.ts'
import './texts.ts'

const STOPPED = 'The person stopped the command'

/** Runs a command that the person chose, and tells them how it went. Never rejects. */
export async function runPluginCommand(
  projectWindow: ProjectWindow,
  command: PluginCommandView,
  { input }: { input?: unknown } = {},
): Promise<PluginCommandOutcome> {
  const { id, plugin, title, run } = command
  const { toast } = projectWindow.host
  if ('prompt' in run) {
    const prompt = pluginCommandPrompt(run)
    if (run.insert) askAgent(projectWindow, prompt)
    else if (await sendTurn(projectWindow, { prompt, mode: 'normal' })) projectWindow.host.showPanel('chat')
    else return { error: "The message wasn't sent" }
  } else if ('openPanel' in run) {
    await openPluginPanel(projectWindow, plugin, run.openPanel, run.state)
  } else if ('openSettings' in run) {
    runAfterPendingSave(() => location.assign(pluginRoute(plugin)))
  } else if ('url' in run) {
    if (!URL.canParse(run.url)) {
      toast({ title, description: t('pluginCommands.badLink'), tone: 'danger' })
      return { error: "The command's link isn't a valid web address" }
    }
    projectWindow.set({ openLink: { url: run.url } })
  } else {
    try {
      await prepareWebBuild(projectWindow, command)
      const takesInput = 'native' in run && run.input !== undefined
      const { result, change, stopped } = await postPluginCommand(
        projectWindow.projectId,
        id,
        takesInput ? input : undefined,
      )
      showEndToast(projectWindow, title, { change, stopped })
      return stopped ? { error: STOPPED } : { result }
    } catch (failure) {
      const error = errorText(failure)
      const isRefusal = failure instanceof ApiError && failure.status === 409
      if (isRefusal) toast({ title, description: error, tone: 'danger' })
      else showFailureToast(projectWindow, command, error)
      return { error }
    }
  }
  return {}
}

/** Runs a command of the panel's plugin for its page, which hears of a failure. A page never sends a message. */
export async function runPageCommand(
  projectWindow: ProjectWindow,
  panel: PluginPanel,
  name: string,
  input: unknown,
): Promise<unknown> {
  const id = `${panel.plugin}:${name}`
  const command = projectWindow.state.contributions.commands.find((each) => each.id === id)
  if (command && !runsPluginCode(command)) return runAppCommand(projectWindow, panel, command, { id, input })

  if (command) await prepareWebBuild(projectWindow, command)
  const { result, change, stopped } = await postPluginCommand(projectWindow.projectId, id, input)
  if (change?.changed.length) showEndToast(projectWindow, command?.title ?? id, { change, stopped })
  if (stopped) throw new Error(STOPPED)
  return result
}

/** The same for a page of a Plugin Builder draft, whose commands only its own pages can run. */
export async function runDraftPluginCommand(
  projectWindow: ProjectWindow,
  panel: PluginPanel,
  name: string,
  input: unknown,
): Promise<unknown> {
  const { plugin, draftCommands = [] } = panel
  const workspace = draftSetupId(plugin)
  const command = draftCommands.find(({ id }) => id === `${plugin}:${name}`)
  if (workspace === undefined || !command) throw new Error(`${plugin} has no command ${name}`)
  if (!runsPluginCode(command)) {
    if ('openSettings' in command.run)
      throw new Error("A draft's settings are filled in once it is installed")
    return runAppCommand(projectWindow, panel, command, { id: name, input })
  }
  const { result, change } = await runDraftPageCommand(workspace, name, input)
  if (change?.changed.length) showEndToast(projectWindow, command.title, { change })
  return result
}

/** `id` is how the page is told of the command. */
async function runAppCommand(
  projectWindow: ProjectWindow,
  { plugin, capabilities }: PluginPanel,
  command: PluginCommandView,
  { id, input }: { id: string; input: unknown },
) {
  const { run } = command
  if ('prompt' in run && !capabilities.composer) throw new Error(`${plugin} can't use the composer`)
  if (input !== undefined) throw new Error(`${id} runs in the app and takes no input`)
  if ('prompt' in run) askAgent(projectWindow, pluginCommandPrompt(run))
  else await runPluginCommand(projectWindow, command)
  return null
}

/** For a command whose own window has gone. */
export function reportCommandEnd(
  projectWindow: ProjectWindow,
  { plugin, titles, error, change, stopped, ...known }: RuntimeEventData['plugin.command.ended'],
) {
  const title = titles[currentLanguage]
  if (error === undefined) showEndToast(projectWindow, title, { change, stopped })
  else showFailureToast(projectWindow, { plugin, title }, knownErrorText(known, error))
}

function showFailureToast(
  projectWindow: ProjectWindow,
  { plugin, title }: Pick<PluginCommandView, 'plugin' | 'title'>,
  error: string,
) {
  const description = t('pluginLog.commandFailed', { plugin, error })
  const action = viewLogAction(projectWindow, plugin)
  projectWindow.host.toast({ title, description, tone: 'danger', action })
}

/** A toast's action. */
export function viewLogAction(projectWindow: ProjectWindow, plugin: string) {
  return { label: t('pluginLog.viewLog'), onClick: () => projectWindow.set({ pluginLog: plugin }) }
}

/** The build must see what the panels haven't saved yet. */
async function prepareWebBuild(projectWindow: ProjectWindow, command: PluginCommandView) {
  if (!buildsWeb(command)) return
  await projectWindow.savePanel?.()
  await closeGuardRegistry.flush()
}

function showEndToast(
  projectWindow: ProjectWindow,
  command: string,
  { change, stopped }: Omit<PluginCommandAnswer, 'result'>,
) {
  const { toast } = projectWindow.host
  const title = t(`pluginCommands.${stopped ? 'stopped' : 'done'}`, { title: command })
  if (!change?.changed.length) return toast({ title })

  const undo = async () => {
    try {
      await undoPluginChange(projectWindow.projectId, change.id)
      projectWindow.raiseWorkspaceRevision()
    } catch (error) {
      toast({ title: t('pluginChanges.undo'), description: errorText(error), tone: 'danger' })
    }
  }
  projectWindow.raiseWorkspaceRevision()
  toast({
    title,
    description: t('pluginChanges.files', { count: change.changed.length }),
    action: { label: t('pluginChanges.undo'), onClick: () => void undo() },
  })
}
