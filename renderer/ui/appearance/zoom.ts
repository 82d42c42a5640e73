import { desktopBridge } from '../../client/desktop-bridge.ts'
import { readStored, writeStored } from '../../local-storage.ts'

export const ZOOM_CHOICES = [0.8, 0.9, 1, 1.1, 1.25, 1.5]
const ZOOM_KEY = 'brivalto:zoom'

export function readZoom(): number {
  const zoom = Number(readStored(ZOOM_KEY) ?? 1)
  return zoom >= 0.5 && zoom <= 3 ? zoom : 1
}

export function storeZoom(zoom: number) {
  if (zoom !== readZoom()) writeStored(ZOOM_KEY, zoom === 1 ? undefined : String(zoom))
}

/** `undefined` outside the desktop, where the browser zooms by itself. */
export function currentZoom(): number | undefined {
  const zoom = desktopBridge()?.zoom?.get()
  return zoom === undefined ? undefined : Number(zoom.toFixed(3))
}

export function saveZoom(zoom: number) {
  storeZoom(zoom)
  desktopBridge()?.zoom?.set(zoom)
}

/** Restores the last zoom, and saves changes from the shell's own menu, which arrive as resize events. */
export function restoreZoom() {
  const bridge = desktopBridge()?.zoom
  if (!bridge) return
  const zoom = readZoom()
  if (zoom !== 1) bridge.set(zoom)
  window.addEventListener('resize', () => storeZoom(currentZoom()!))
}
