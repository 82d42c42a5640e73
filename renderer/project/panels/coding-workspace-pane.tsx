/*
 * Decides which panels a game project has, what each contains, and which of them are mounted. A
 * single `game` object from useGame feeds the game panel, its controls, the logs, the play and
 * recording buttons and the run settings, so they all act on the same state. Panel contents go
 * through PanelPortals into elements owned by the caller, while the play controls and the settings
 * form are portalled into their slots once those exist. The canvas and design panels are left to
 * CanvasPanels, which is told what has been shown and where the logs belong.
 */
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { t } from '../../i18n/translate.ts'
import { useCommandMenuItems } from '../../shell/command-menu/command-providers.ts'
import '../../shell/command-menu/texts.ts'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import { canEnableWebPreview } from '../../widgets/panel-layout/panels.ts'
import { GameRecordingButton } from '../../widgets/recording/game-recording-controls.tsx'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { AssetsPanel, CodePanel, useChangedFiles } from './file-panels.tsx'
import { useGame } from './game/use-game.ts'
import { PanelPortals, type PanelContent, type WorkspacePanelsProps } from './panel-portals.tsx'
import { PlayButton } from './play/play-button.tsx'

// A panel's code loads when the panel is first shown.
export const CanvasPanels = lazyPart(async () => (await import('./canvas-panels.tsx')).CanvasPanels)
const GamePanel = lazyPart(async () => (await import('./game/game-panel.tsx')).GamePanel)
const PreviewControls = lazyPart(async () => (await import('./game/preview-controls.tsx')).PreviewControls)
const GameStartCard = lazyPart(async () => (await import('./run/game-start-card.tsx')).GameStartCard)
const PreviewLogs = lazyPart(async () => (await import('./run/preview-logs.tsx')).PreviewLogs)
const RunSettingsForm = lazyPart(async () => (await import('./run/run-settings-form.tsx')).RunSettingsForm)

interface CodingWorkspacePaneProps extends WorkspacePanelsProps {
  /** In the top bar, for the play controls. */
  playSlot: HTMLElement | null
  /** In the settings dialog while it is open, for the run settings. */
  settingsSlot: HTMLElement | null
  /** The run settings are being saved: the dialog must stay open. */
  onSettingsBusy: (busy: boolean) => void
  /** The service has restarted since the window opened. */
  previewPaused: boolean
}

/**
 * Fills the panels of a game project. Each is rendered into its own elements when first shown, and stays mounted. An undo
 * of files makes all but the canvas anew, which takes in what changed, so that the person can go on writing there.
 */
export function CodingWorkspacePane(props: CodingWorkspacePaneProps) {
  const { project, nodes, visible, playSlot, settingsSlot, onSettingsBusy, previewPaused } = props
  const projectWindow = useProjectWindow()
  const workspaceVersion = useWindowState((state) => state.workspaceVersion)
  const offered = useWindowState(({ contributions }) => contributions.preview)
  // Called for projects without a web preview as well, since hooks must run on each render.
  // `hasPreview` below decides how much of the result is used.
  const game = useGame({ project, visible: visible.has('game'), offered })
  const hasPreview = supportsWebPreview(project)
  useCommandMenuItems(() => {
    // The command menu has an entry only while the game offers a record item. Its label, icon and
    // action come from that item, so the menu follows the recording's state.
    if (!game.recordItem) return []
    const { label, icon, onSelect } = game.recordItem
    return [
      {
        id: 'record-game',
        group: t('commandMenu.actions'),
        label,
        icon,
        keywords: 'film video',
        run: onSelect,
      },
    ]
  })

  const changedFiles = useChangedFiles()
  // Taken out of the object so that the effect below depends on the function alone, not on the
  // identity of all of `changedFiles`.
  const { raise: raiseChangedFiles } = changedFiles
  const savedRecording = game.recording.state.saved?.path
  // A recording adds a file to the project, so each new saved path raises the changed files, which
  // the code and assets panels both receive. An undefined path, before anything is saved, does
  // nothing.
  useEffect(() => {
    if (savedRecording) raiseChangedFiles()
  }, [savedRecording, raiseChangedFiles])

  // The logs open beside the first of these that is visible.
  const panels: PanelContent[] = []
  // There is at most one 'game' entry: the running preview, or else a card that leads to the
  // settings where a preview could be enabled. A project that allows neither has no game panel,
  // and `order` below then starts with 'code'.
  if (hasPreview)
    panels.push({
      id: 'game',
      toolbar: <PreviewControls game={game} />,
      body: <GamePanel game={game} pausedAfterRecovery={previewPaused} />,
    })
  else if (canEnableWebPreview(project))
    panels.push({ id: 'game', body: <GameStartCard onOpenSettings={game.openSettings} /> })
  // Both file panels share `changedFiles` and are told whether they are visible, because they stay
  // mounted while hidden.
  panels.push(
    {
      id: 'code',
      body: (
        <CodePanel
          visible={visible.has('code')}
          changedFiles={changedFiles}
          toolbarTarget={nodes.code.toolbar}
        />
      ),
    },
    { id: 'assets', body: <AssetsPanel visible={visible.has('assets')} changedFiles={changedFiles} /> },
  )

  const [shown, setShown] = useState<ReadonlySet<string>>(new Set())
  // Setting state during render makes React render again at once, before anything is painted, so a
  // newly visible panel appears without an empty frame. The `some` check ends the loop: with shown
  // {'game'} and visible {'code'}, the union is {'game', 'code'} and the next pass finds nothing
  // to add. Ids are never removed, which keeps hidden panels mounted.
  if ([...visible].some((id) => !shown.has(id))) setShown(shown.union(visible))
  // The order sets which panel gets the logs, not the layout. Canvas and design come last, so they
  // hold the logs only when no panel from `panels` is visible.
  const order: PanelContent['id'][] = [...panels.map(({ id }) => id), 'canvas', 'design']
  // With 'code' and 'canvas' visible the logs go to 'code'. If nothing is visible, or the drawer
  // shows something else, this is undefined and no panel matches it.
  const logsAt = hasPreview && game.drawer === 'logs' ? order.find((id) => visible.has(id)) : undefined
  // Yields false for every other panel, which React renders as nothing. It is also passed to
  // CanvasPanels as `beside`, so the same rule covers the canvas and design panels.
  const logsIn = (id: PanelContent['id']) =>
    id === logsAt && <PreviewLogs project={project} onClose={() => game.setDrawer(undefined)} />
  // The version is part of the key: going from 3 to 4 turns "code 3" into "code 4", so React drops
  // the old panel with its local state and mounts a fresh one. The settings form is keyed by the
  // version too. CanvasPanels has no such key, and adding one would discard its unsaved local
  // state on an undo.
  return (
    <>
      {panels
        .filter(({ id }) => shown.has(id))
        .map((panel) => (
          <PanelPortals
            key={`${panel.id} ${workspaceVersion}`}
            panel={panel}
            nodes={nodes[panel.id]}
            projectId={project.id}
          >
            {logsIn(panel.id)}
          </PanelPortals>
        ))}
      {(shown.has('canvas') || shown.has('design')) && (
        <CanvasPanels project={project} nodes={nodes} visible={visible} shown={shown} beside={logsIn} />
      )}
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
            key={workspaceVersion}
            project={project}
            previewDevices={offered.devices}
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
