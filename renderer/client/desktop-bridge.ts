import type { DesktopBridge } from '#shared/desktop/bridge.ts'

declare global {
  var brivaltoDesktop: DesktopBridge | undefined
}

/** `undefined` in a plain browser tab. */
export function desktopBridge(): DesktopBridge | undefined {
  return globalThis.brivaltoDesktop
}

/** Whether macOS draws the window's buttons over the page's top left corner. */
export function hasInsetWindowButtons(): boolean {
  const bridge = desktopBridge()
  return bridge?.platform === 'darwin' && bridge.integratedTitleBar === true
}
