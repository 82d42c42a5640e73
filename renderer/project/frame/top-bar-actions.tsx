import type { PluginCommandView } from '#shared/plugins/plugin-views.ts'
import { supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { cancelPublishing } from '../../client/requests/publishing.ts'
import { t } from '../../i18n/translate.ts'
import { useOptionalAuth } from '../../shell/account/auth-context.ts'
import { PlugIcon, PublishIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import { buildsWeb, runsPluginCode, usePluginCommands } from '../../widgets/plugins/plugin-commands.ts'
import { PluginToolbar } from '../../widgets/plugins/plugin-toolbar.tsx'
import { cancelExport, exportProject, noticeLimits } from '../commands/project-actions.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { isBusy } from '../window/window-values.ts'
import { publishButtonState } from './publish-button-state.ts'
import './texts.ts'

interface TopBarActionsProps {
  /** The game's play controls draw themselves into this element. */
  onPlaySlot: (element: HTMLElement | null) => void
}

/** The buttons at the end of the top bar. */
export function TopBarActions({ onPlaySlot }: TopBarActionsProps) {
  const hasPreview = useWindowState(
    ({ conversation: { project } }) => project !== undefined && supportsWebPreview(project),
  )
  const { commands, run } = usePluginCommands('project.toolbar')
  return (
    <>
      <PluginToolbar commands={commands} onRun={run} />
      <PublishMenu />
      {hasPreview && <div ref={onPlaySlot} className="project-top-play" />}
    </>
  )
}

function PublishMenu() {
  const projectWindow = useProjectWindow()
  const project = useWindowState(({ conversation }) => conversation.project)
  const publishing = useWindowState((state) => state.publishing)
  const publishesHere = useWindowState((state) => state.publishesHere)
  const exporting = useWindowState((state) => state.exporting)
  const agentBusy = useWindowState(isBusy)
  const hasCommunity = useOptionalAuth()?.available ?? false
  const { commands, run } = usePluginCommands('project.publish')
  const state = project && publishButtonState(project, { publishing, agentBusy, plugins: commands.length })
  if (!state) return null

  const isExportingWeb = exporting === 'web' || exporting === 'cancelling'
  const builtIn: MenuItem[] = [
    {
      label: t('workspace.publishToCommunity'),
      description: hasCommunity ? undefined : t('workspace.noCommunity'),
      disabled: !hasCommunity || isExportingWeb,
      onSelect: () => projectWindow.set({ publishDialog: 'open' }),
    },
    'separator',
    {
      label: t(isExportingWeb ? 'workspace.exportingWebBuild' : 'workspace.exportWebBuild'),
      disabled: exporting !== undefined,
      onSelect: () => void exportProject(projectWindow, 'web'),
    },
    ...(exporting === 'web'
      ? [{ label: t('workspace.cancelExport'), onSelect: () => void cancelExport(projectWindow) }]
      : []),
  ]
  const publishWith = async (command: PluginCommandView) => {
    if (!runsPluginCode(command)) return run(command)
    projectWindow.set({ publishing: true, publishesHere: true })
    const { error } = await run(command).finally(() =>
      projectWindow.set({ publishing: false, publishesHere: false }),
    )
    if (!error && buildsWeb(command)) await noticeLimits(projectWindow)
  }
  const cancel = () => cancelPublishing(projectWindow.projectId).catch((error) => projectWindow.report(error))
  // The window that publishes has its dialog for this.
  const canCancel = publishing && !publishesHere && state.builtIn
  const items: MenuItem[] = [
    ...(state.builtIn ? builtIn : []),
    ...(state.builtIn && commands.length > 0 ? (['separator'] as const) : []),
    ...commands.map((command) => ({
      label: command.title,
      icon: <PlugIcon />,
      disabled: buildsWeb(command) && exporting !== undefined,
      onSelect: () => void publishWith(command),
    })),
  ]
  return (
    <PopoverMenu
      placement="bottom-end"
      items={canCancel ? [{ label: t('workspace.cancelPublishing'), onSelect: () => void cancel() }] : items}
      trigger={(props) => (
        <Button
          {...props}
          size="sm"
          variant="ghost"
          icon={publishing || isExportingWeb ? <Spinner size="sm" /> : <PublishIcon size="sm" />}
          disabled={state.disabled && !canCancel}
          title={state.label}
        >
          {t('workspace.publish')}
        </Button>
      )}
    />
  )
}
