import { draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import type { PluginChangeEntry } from '#shared/plugins/pages/files-api.ts'
import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { errorText } from '../../../client/api-error.ts'
import { runDraftPageCommand } from '../../../client/requests/plugin-builder.ts'
import { postPluginCommand, undoPluginChange } from '../../../client/requests/plugin-pages.ts'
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
      const { result, change } = await postPluginCommand(
        projectWindow.projectId,
        id,
        takesInput ? input : undefined,
      )
      showPluginChangeToast(projectWindow, title, change)
      return { result }
    } catch (failure) {
      const error = errorText(failure)
      const description = t('pluginLog.commandFailed', { plugin, error })
      toast({ title, description, tone: 'danger', action: viewLogAction(projectWindow, plugin) })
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
  const { result, change } = await postPluginCommand(projectWindow.projectId, id, input)
  if (change?.changed.length) showPluginChangeToast(projectWindow, command?.title ?? id, change)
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
  if (change?.changed.length) showPluginChangeToast(projectWindow, command.title, change)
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

function showPluginChangeToast(
  projectWindow: ProjectWindow,
  command: string,
  change: Pick<PluginChangeEntry, 'id' | 'changed'> | undefined,
) {
  const { toast } = projectWindow.host
  const title = t('pluginCommands.done', { title: command })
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
