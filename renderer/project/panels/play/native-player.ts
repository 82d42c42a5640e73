import type { NativeGameView, WebGamePlayerBridge } from '#shared/desktop/bridge.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'

/** The shell's player, where it shows the game in the window itself. Elsewhere the page has a frame. */
export function nativePlayer(): (WebGamePlayerBridge & { preview: NativeGameView }) | undefined {
  const player = desktopBridge()?.webGamePlayer
  return hasView(player) ? player : undefined
}

function hasView(
  player: WebGamePlayerBridge | undefined,
): player is WebGamePlayerBridge & { preview: NativeGameView } {
  return player?.preview !== undefined
}
