import { useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { gameRecordingMenuItem } from '../../../widgets/recording/game-recording-controls.tsx'
import { useGameRecording } from '../../../widgets/recording/use-game-recording.ts'
import { askAgent } from '../../commands/next-message.ts'
import { openWorkspaceFile, restartGame, stopGame } from '../../commands/project-actions.ts'
import { useProjectWindow, useWindowState } from '../../window/use-project-window.ts'
import { nativePlayer } from '../play/native-player.ts'
import { usePlayInWindow } from '../play/use-play-in-window.ts'
import { playWindowSize } from './preview-devices.ts'
import { usePreviewView, type PreviewContributions } from './use-preview-view.ts'

interface GameOptions {
  project: ProjectRecord
  /** The game panel is on screen. */
  visible: boolean
  offered: PreviewContributions
}

/** The project's game as this window shows it, and all that can be done with it. */
export function useGame({ project, visible, offered }: GameOptions) {
  const projectWindow = useProjectWindow()
  const pickingClient = useWindowState((state) => state.pickingClient)
  const chosenViewport = useWindowState((state) => state.gameViewport)
  const { player, state } = usePlayInWindow(project.id, project.preview)
  const view = usePreviewView({
    ...offered,
    project,
    visible,
    player: state,
    pickingClient,
    chosenViewport,
    onViewportChange: (viewport) => projectWindow.set({ gameViewport: viewport }),
    onPickingChange: (client) => projectWindow.set({ pickingClient: client }),
  })
  const recording = useGameRecording(supportsWebPreview(project) ? project.id : undefined)
  const [drawer, setDrawer] = useState<'logs' | 'tuning'>()
  const stop = async () => {
    await player.close().catch(() => undefined) // the game stops all the same
    await stopGame(projectWindow)
  }
  const play = () => player.play({ path: view.currentPath, viewport: playWindowSize(view.viewport) })
  const record = async () => {
    // The shell can film only a page of its own: the Play window, or its view in the game panel.
    if (!nativePlayer() && !state.open) await play()
    if (nativePlayer() || player.getSnapshot().open) await recording.start()
  }
  const canRecord = state.open || project.preview.status === 'ready'
  return {
    project,
    visible,
    offered,
    view,
    player: state,
    recording,
    recordItem: gameRecordingMenuItem(recording, canRecord, () => void record()),
    /** What lies over the side of the game. */
    drawer,
    setDrawer,
    /** In a window of its own, which comes to the front if it is open. */
    play: () => void play(),
    /** Wherever the game is: here or in its window. */
    reload: () => (state.open ? void player.reload() : view.reload()),
    restart: () => void restartGame(projectWindow),
    reinstall: () => void restartGame(projectWindow, true),
    stop: () => void stop(),
    openPlugins: () => projectWindow.set({ dialog: 'plugins' }),
    openSettings: () => projectWindow.set({ settingsDialog: 'workspace' }),
    openFile: (path: string) => openWorkspaceFile(projectWindow, path),
    askAgent: (text: string) => askAgent(projectWindow, text),
  }
}

export type Game = ReturnType<typeof useGame>
