/*
 * Works out sizes and positions for the main window and the areas inside it, and checks viewport
 * sizes that arrive as unknown values.
 */
import { isRecord } from '#shared/core/record.ts'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import type { Size } from '../platform/window.ts'

/** Centred in the work area. */
export function defaultWindowBounds(area: WindowArea, minWidth = 960, minHeight = 640) {
  // An area of 1280 by 720 gives 1152 by 633 at offset 64, 44; the minimum height then drops from
  // 640 to 633 so that it doesn't exceed the window.
  const width = Math.min(1200, Math.floor(area.width * 0.9))
  const height = Math.min(780, Math.floor(area.height * 0.88))
  return {
    x: area.x + Math.round((area.width - width) / 2),
    y: area.y + Math.round((area.height - height) / 2),
    width,
    height,
    minWidth: Math.min(minWidth, width),
    minHeight: Math.min(minHeight, height),
  }
}

export function isValidPlaytestViewport(value: unknown): value is Size {
  const isSide = (side: unknown) =>
    typeof side === 'number' && Number.isInteger(side) && side >= 240 && side <= 8192
  return isRecord(value) && isSide(value.width) && isSide(value.height)
}

/** From the interface's pixels to the window's. */
export function boundsWithin(bounds: WindowArea, zoomFactor: number, window: Size): WindowArea {
  const fit = (length: number, max: number) => Math.max(0, Math.min(Math.round(length * zoomFactor), max))
  // The corner is clamped first, since it sets the room left: in a window 1000 wide, `x` 900 and
  // width 200 at zoom 1 give width 100.
  const [x, y] = [fit(bounds.x, window.width), fit(bounds.y, window.height)]
  return { x, y, width: fit(bounds.width, window.width - x), height: fit(bounds.height, window.height - y) }
}
