import type { Tray, Trays } from '../platform/index.ts'
import type { Bitmap } from '../platform/window.ts'
import type { Shell } from '../shell.ts'

/** On Windows, the way back to a hidden window. */
export class BackgroundTray {
  /** With the plain icon that it was made with. */
  current: { tray: Tray; icon: Bitmap } | undefined
  #shell: Shell

  constructor(shell: Shell) {
    this.#shell = shell
  }

  async create(trays: Trays): Promise<{ destroy(): void }> {
    const icon = await trays.loadIcon()
    if (!icon) throw new Error('Could not load the background tray icon')
    const tray = trays.create(() => void this.#shell.mainWindow.show())
    const destroy = () => {
      this.current = undefined
      tray.destroy()
    }
    this.current = { tray, icon }
    try {
      tray.setToolTip('Brivalto')
      this.refreshMenu()
      this.#shell.badges.update() // notices may have arrived before it
    } catch (error) {
      destroy()
      throw error
    }
    return { destroy }
  }

  refreshMenu() {
    const { menuLabels, mainWindow, platform } = this.#shell
    this.current?.tray.setMenu([
      { label: menuLabels.openApp ?? 'Open Brivalto', click: () => void mainWindow.show() },
      { label: menuLabels.quit ?? 'Exit', click: () => platform.application.quit() },
    ])
  }
}
