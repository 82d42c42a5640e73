import { useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { t } from '../../i18n/translate.ts'
import { DockToolbarProvider } from '../../ui/dock/dock-toolbar.tsx'
import { ErrorBoundary } from '../../ui/kit/error-boundary.tsx'
import { canEnableWebPreview, panelLabel } from '../../widgets/panel-layout/panels.ts'
import { GameRecordingButton } from '../../widgets/recording/game-recording-controls.tsx'
import type { WorkspacePaneProps, WorkspacePanel } from '../part-props.ts'
import { useProjectWindow } from '../window/use-project-window.ts'
import { GamePanel } from './game/game-panel.tsx'
import { PreviewControls } from './game/preview-controls.tsx'
import { useGame } from './game/use-game.ts'
import type { PreviewContributions } from './game/use-preview-view.ts'
import { PlayButton } from './play/play-button.tsx'
import { GameStartCard } from './run/game-start-card.tsx'
import { PreviewLogs } from './run/preview-logs.tsx'
import { RunSettingsForm } from './run/run-settings-form.tsx'
import './texts.ts'

/** No plugin adds any yet. */
const CONTRIBUTIONS: PreviewContributions = { devices: [], filters: [], inputMaps: [] }

interface PanelContent {
  id: WorkspacePanel
  toolbar?: ReactNode
  body: ReactNode
}

/** Fills the panels of a game project. Each is drawn into its own elements when it is first shown, and lives on. */
export function CodingWorkspacePane(props: WorkspacePaneProps) {
  const { project, nodes, visible, playSlot, settingsSlot, onSettingsBusy, previewPaused } = props
  const projectWindow = useProjectWindow()
  const game = useGame({ project, visible: visible.has('game'), offered: CONTRIBUTIONS })
  const hasPreview = supportsWebPreview(project)

  const panels: PanelContent[] = []
  if (hasPreview)
    panels.push({
      id: 'game',
      toolbar: <PreviewControls game={game} />,
      body: <GamePanel game={game} pausedAfterRecovery={previewPaused} />,
    })
  else if (canEnableWebPreview(project))
    panels.push({ id: 'game', body: <GameStartCard onOpenSettings={game.openSettings} /> })

  const [shown, setShown] = useState<ReadonlySet<string>>(new Set())
  if ([...visible].some((id) => !shown.has(id))) setShown(shown.union(visible))
  const besideLogs = hasPreview && game.isLogsOpen ? panels.find(({ id }) => visible.has(id)) : undefined
  return (
    <>
      {panels
        .filter(({ id }) => shown.has(id))
        .map((panel) => (
          <PanelPortals key={panel.id} panel={panel} nodes={nodes[panel.id]} projectId={project.id}>
            {panel === besideLogs && (
              <PreviewLogs project={project} onClose={() => game.setLogsOpen(false)} />
            )}
          </PanelPortals>
        ))}
      {hasPreview &&
        playSlot &&
        createPortal(
          <>
            <GameRecordingButton recording={game.recording} />
            <PlayButton game={game} />
          </>,
          playSlot,
        )}
      {settingsSlot &&
        createPortal(
          <RunSettingsForm
            project={project}
            previewDevices={CONTRIBUTIONS.devices}
            previewActions={hasPreview ? { onReinstall: game.reinstall, onStop: game.stop } : undefined}
            onClose={() => projectWindow.set({ settingsDialog: undefined })}
            onBusyChange={onSettingsBusy}
            onSaved={(saved) => projectWindow.dispatch({ type: 'project-updated', project: saved })}
          />,
          settingsSlot,
        )}
    </>
  )
}

interface PanelPortalsProps {
  panel: PanelContent
  nodes: WorkspacePaneProps['nodes'][WorkspacePanel]
  projectId: string
  children: ReactNode
}

function PanelPortals({ panel: { id, toolbar, body }, nodes, projectId, children }: PanelPortalsProps) {
  return (
    <>
      {createPortal(
        <ErrorBoundary label={panelLabel(id)} resetKey={projectId}>
          <section
            className="viewer-pane coding-workspace"
            data-active-tab={id === 'game' ? 'preview' : id}
            aria-label={t('workspace.label')}
          >
            {body}
            {children}
          </section>
        </ErrorBoundary>,
        nodes.body,
      )}
      {toolbar &&
        createPortal(
          <DockToolbarProvider element={nodes.toolbar}>{toolbar}</DockToolbarProvider>,
          nodes.toolbar,
        )}
    </>
  )
}
