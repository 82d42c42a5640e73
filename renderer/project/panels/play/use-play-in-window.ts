import { useEffect, useMemo, useSyncExternalStore } from 'react'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { playerPath } from '../game/page-tracking.ts'
import { PlayInWindow } from './play-in-window.ts'
import { popupPlayer } from './popup-player.ts'

/** The project's game in a window of its own: the shell's, else one of the browser. */
export function usePlayInWindow(projectId: string, preview: PreviewState) {
  const bridge = desktopBridge()?.webGamePlayer
  const player = useMemo(() => new PlayInWindow(projectId, bridge ?? popupPlayer), [projectId, bridge])
  const state = useSyncExternalStore(player.subscribe, player.getSnapshot)
  useEffect(() => player.follow(), [player])

  const path = playerPath(preview)
  useEffect(() => {
    if (!bridge && path !== undefined) popupPlayer.observePath(projectId, path)
  }, [bridge, projectId, path])

  const url = preview.status === 'ready' ? preview.url : undefined
  const { revision } = preview
  useEffect(() => {
    if (state.open && url !== undefined) player.followGame(revision)
  }, [player, state.open, url, revision])
  return { player, state }
}
