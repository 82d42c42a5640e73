import type { Frame, Page } from './window.ts'

const LEAVE_LOCKS = `(() => {
  const isLocked = Boolean(document.pointerLockElement || document.fullscreenElement)
  document.exitPointerLock()
  if (document.fullscreenElement) void document.exitFullscreen()
  return isLocked
})()`

/**
 * Frees a locked pointer and leaves full screen, as a browser does on Escape, without handing the page the key. An
 * injected Escape passes the browser by. Resolves to whether there was something to leave.
 */
export async function leaveLocks(page: Page): Promise<boolean> {
  const leave = async (frame: Frame) => (await frame.runIsolated(LEAVE_LOCKS).catch(() => false)) === true
  return (await Promise.all([page, ...page.childFrames()].map(leave))).includes(true)
}
