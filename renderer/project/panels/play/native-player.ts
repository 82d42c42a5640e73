import type { NativeGameView, WebGamePlayerBridge } from '#shared/desktop/bridge.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'

/** The shell's player, if it can show the game in a native view. Otherwise the page uses an iframe. */
export function nativePlayer(): (WebGamePlayerBridge & { preview: NativeGameView }) | undefined {
  const player = desktopBridge()?.webGamePlayer
  return hasView(player) ? player : undefined
}

function hasView(
  player: WebGamePlayerBridge | undefined,
): player is WebGamePlayerBridge & { preview: NativeGameView } {
  return player?.preview !== undefined
}
