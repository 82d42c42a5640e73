import type { Bitmap, Size } from '../platform/window.ts'
import type { Shell } from '../shell.ts'

const DOT_SLOT = 16
const DOT_RADIUS = 3
/** Blue, green, red, alpha. */
const DOT_COLOR = [0x4d, 0x48, 0xe5, 0xff]

interface Count {
  count: number
  description: string
}

/** How many conversations wait or are unread: a number on the dock, or on Windows a dot on the taskbar and the tray. */
export class Badges {
  #shell: Shell
  #counts = { waiting: { count: 0, description: '' }, unread: { count: 0, description: '' } }
  #waitingOverlay: Bitmap | undefined
  /** `image` is `undefined` for an icon that can't take a dot. */
  #badgedTrayIcon: { plain: Bitmap; image: Bitmap | undefined } | undefined

  constructor(shell: Shell) {
    this.#shell = shell
  }

  set(kind: 'waiting' | 'unread', count: Count) {
    this.#counts[kind] = count
    this.update()
  }

  update() {
    const {
      platform,
      tray: { current },
    } = this.#shell
    if (platform.os !== 'win32') return platform.badges?.setCount(this.#badgeCount)
    this.showWaitingOverlay()
    // The overlay vanishes with a hidden window, so the tray carries the same signal.
    if (!current) return
    const isBadged = this.#badgeCount > 0
    current.tray.setImage(isBadged ? this.#badged(current.icon) : undefined)
    current.tray.setToolTip(isBadged ? `Brivalto (${this.#badgeDescription})` : 'Brivalto')
  }

  showWaitingOverlay() {
    const { platform, mainWindow } = this.#shell
    if (platform.os !== 'win32') return
    this.#waitingOverlay ??= { pixels: waitingDotBitmap(), width: DOT_SLOT, height: DOT_SLOT, scaleFactor: 1 }
    mainWindow.current?.frame?.setOverlay(
      this.#badgeCount > 0 ? this.#waitingOverlay : undefined,
      this.#badgeDescription,
    )
  }

  get #badgeCount() {
    return this.#counts.waiting.count + this.#counts.unread.count
  }

  get #badgeDescription() {
    const counted = Object.values(this.#counts).filter(({ count }) => count > 0)
    return counted.map(({ count, description }) => `${description} (${count})`).join(' · ')
  }

  #badged(plain: Bitmap) {
    if (this.#badgedTrayIcon?.plain === plain) return this.#badgedTrayIcon.image
    const pixels = trayBadgeBitmap(plain.pixels, plain)
    if (!pixels) {
      const { width, height, scaleFactor } = plain
      this.#shell.logs.main.line(
        `The tray icon bitmap is ${plain.pixels.length} bytes for a ${width}×${height} icon at ${scaleFactor}; showing it without a badge.`,
      )
    }
    this.#badgedTrayIcon = { plain, image: pixels && { ...plain, pixels } }
    return this.#badgedTrayIcon.image
  }
}

/** A small dot with a soft edge in the middle: one that filled the overlay's slot would look like a second icon. */
export function waitingDotBitmap(size = DOT_SLOT): Buffer {
  const pixels = Buffer.alloc(size * size * 4)
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const coverage = Math.min(1, DOT_RADIUS - Math.hypot(x + 0.5 - size / 2, y + 0.5 - size / 2))
      if (coverage > 0)
        pixels.set(
          DOT_COLOR.map((byte) => Math.round(byte * coverage)),
          (y * size + x) * 4,
        )
    }
  }
  return pixels
}

/** A copy of an icon with a dot in its top right corner; `undefined` when its bytes don't fit its size. */
export function trayBadgeBitmap(base: Buffer, { width, height }: Size): Buffer | undefined {
  if (width <= 0 || height <= 0 || base.length !== width * height * 4) return undefined
  const pixels = Buffer.from(base)
  const scale = Math.min(width, height) / DOT_SLOT
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const distance = Math.hypot(x + 0.5 - (width - 4 * scale), y + 0.5 - 4 * scale)
      if (distance <= DOT_RADIUS * scale) pixels.set(DOT_COLOR, (y * width + x) * 4)
    }
  }
  return pixels
}
