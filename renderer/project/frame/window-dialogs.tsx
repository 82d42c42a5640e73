import '../settings/texts.ts'
import { useEffect } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { projectName } from '../../client/project-name.ts'
import { getRuntimeState } from '../../client/runtime-state.ts'
import { t } from '../../i18n/translate.ts'
import type { PageName } from '../../navigation/hash-routes.ts'
import { useOptionalAuth } from '../../shell/account/auth-context.ts'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { RemoveProjectDialog } from '../../widgets/project-list/remove-project-dialog.tsx'
import { askAgent } from '../commands/next-message.ts'
import { removeProject, rename } from '../commands/project-actions.ts'
import { BuildFailedDialog } from '../publishing/build-failed-dialog.tsx'
import { takePendingPublish } from '../publishing/pending-publish.ts'
import { publishCurrentProject } from '../publishing/publish-project.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { isBusy } from '../window/window-values.ts'
import './texts.ts'

const PublishDialog = lazyPart(
  async () => (await import('../../widgets/publishing/publish-dialog.tsx')).PublishDialog,
)
const ProjectSettingsDialog = lazyPart(
  async () => (await import('../settings/project-settings-dialog.tsx')).ProjectSettingsDialog,
)
const ProjectPluginsSheet = lazyPart(
  async () => (await import('../plugins/project-plugins-sheet.tsx')).ProjectPluginsSheet,
)
const ProjectSkillsSheet = lazyPart(
  async () => (await import('../skills/project-skills-sheet.tsx')).ProjectSkillsSheet,
)
const PluginLogDialog = lazyPart(
  async () => (await import('../plugins/plugin-log-dialog.tsx')).PluginLogDialog,
)

interface WindowDialogsProps {
  onNavigate: (page: PageName) => void
  /** Where the run settings are drawn while the settings dialog is open. */
  onWorkspaceElement: (element: HTMLElement | null) => void
  /** The run settings are being saved. */
  settingsBusy: boolean
}

export function WindowDialogs({ onNavigate, onWorkspaceElement, settingsBusy }: WindowDialogsProps) {
  const projectWindow = useProjectWindow()
  const project = useWindowState(({ conversation }) => conversation.project)
  const dialog = useWindowState((state) => state.dialog)
  const settingsTab = useWindowState((state) => state.settingsDialog)
  const pluginLog = useWindowState((state) => state.pluginLog)
  const close = () => projectWindow.set({ dialog: undefined })
  if (!project) return null

  const hasRunSettings =
    (project.type === 'web-game' || project.type === 'general') && project.pluginType?.preview !== 'native'
  return (
    <>
      <OpenLinkDialog />
      <Publishing />
      <BuildFailedDialog />
      {pluginLog && (
        <PluginLogDialog
          plugin={pluginLog}
          displayName={pluginLog}
          onChanged={() => projectWindow.raisePluginsRevision()}
          onClose={() => projectWindow.set({ pluginLog: undefined })}
        />
      )}
      <RemoveProjectDialog
        project={dialog === 'remove' ? project : undefined}
        onClose={close}
        onConfirm={() => {
          close()
          void removeProject(projectWindow).then((removed) => removed && onNavigate('home'))
        }}
      />
      {settingsTab && (
        <ProjectSettingsDialog
          project={project}
          tab={settingsTab}
          workspaceTab={hasRunSettings ? t('projectSettings.tab.preview') : undefined}
          onWorkspaceElement={onWorkspaceElement}
          busy={settingsBusy}
          onRename={(name) => rename(projectWindow, name)}
          onClose={() => projectWindow.set({ settingsDialog: undefined })}
        />
      )}
      {dialog === 'plugins' && <ProjectPluginsSheet project={project} onClose={close} />}
      {dialog === 'skills' && <ProjectSkillsSheet project={project} onClose={close} />}
    </>
  )
}

function OpenLinkDialog() {
  const projectWindow = useProjectWindow()
  const link = useWindowState((state) => state.openLink)
  if (!link) return null
  const close = () => projectWindow.set({ openLink: undefined })
  const open = () => {
    const bridge = desktopBridge()
    if (bridge?.openExternal) void bridge.openExternal(link.url).catch((error) => projectWindow.report(error))
    else globalThis.open(link.url, '_blank', 'noopener,noreferrer')
    close()
  }
  return (
    <Dialog
      open
      size="sm"
      title={t('pluginCommands.openLinkTitle')}
      description={
        <>
          {link.message && <p>{link.message}</p>}
          <p>{t('pluginCommands.openLinkHint', { host: new URL(link.url).host })}</p>
        </>
      }
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('common.cancel')}</Button>
          <Button variant="primary" onClick={open}>
            {t('pluginCommands.openLink')}
          </Button>
        </>
      }
    />
  )
}

/** The publish dialog, and what was waiting for a sign-in. */
function Publishing() {
  const projectWindow = useProjectWindow()
  const auth = useOptionalAuth()
  const project = useWindowState(({ conversation }) => conversation.project)!
  const dialog = useWindowState((state) => state.publishDialog)
  const publishing = useWindowState((state) => state.publishing)
  const canResume = useWindowState((state) => state.conversation.phase === 'ready' && !isBusy(state))
  const isPublishable = project.type === 'web-game' || project.type === 'general'
  const signedIn = auth?.state.status === 'signed-in'
  useEffect(() => {
    if (!auth || !signedIn || !canResume || publishing || !isPublishable) return
    if (getRuntimeState().recovered) return
    const resume = async () => {
      await auth.currentAccessToken() // the account client is done with the address only then
      const pending = takePendingPublish(projectWindow.projectId)
      if (pending) await publishCurrentProject(projectWindow, auth, pending)
    }
    void resume().catch(() => {}) // the window shows why it failed
  }, [projectWindow, auth, signedIn, canResume, publishing, isPublishable])

  if (!auth || !dialog) return null
  return (
    <PublishDialog
      project={{ ...project, name: projectName(project) }}
      publishing={publishing}
      account={auth}
      justPublished={dialog === 'success'}
      onRenamed={(renamed) =>
        projectWindow.dispatch({ type: 'game-renamed', projectId: project.id, renamed })
      }
      onClose={() => projectWindow.set({ publishDialog: undefined })}
      onAskAgent={(text) => {
        projectWindow.set({ publishDialog: undefined })
        askAgent(projectWindow, text)
      }}
      onPublish={(details) => publishCurrentProject(projectWindow, auth, details)}
    />
  )
}
