/*
 * Wraps an Electron WebContentsView so that it can hang in one window, move to another or be
 * detached, while its page lives on. The constructor ties the clean-up to the page's "closed"
 * event. After that, moveTo keeps #parent equal to the window that holds the view, and tells the
 * caller that window's size, zoom and visibility.
 */
import { join } from 'node:path'
import { app, WebContentsView, type BrowserWindow, type DownloadItem, type WebContents } from 'electron'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import type { View, Window } from '../window.ts'
import { ElectronPage, SANDBOXED } from './page.ts'

export class ElectronView implements View {
  readonly page: ElectronPage
  #native: WebContentsView
  #nativeWindow: (window: Window) => BrowserWindow
  #parent: BrowserWindow | undefined

  constructor(
    nativeWindow: (window: Window) => BrowserWindow,
    native = new WebContentsView({ webPreferences: SANDBOXED }),
  ) {
    this.#native = native
    const { webContents } = native
    const { session } = webContents
    this.#nativeWindow = nativeWindow
    this.#native.setBackgroundColor('#000000')
    this.page = new ElectronPage(webContents)
    // The session's event fires for the downloads of all its pages, hence the check of the source.
    // The listener has to go when the page closes, or the session would keep it for as long as it
    // lives.
    const askWhereToSave = (_event: unknown, item: DownloadItem, source: WebContents) => {
      if (source === webContents)
        item.setSaveDialogOptions({ defaultPath: join(app.getPath('downloads'), item.getFilename()) })
    }
    session.on('will-download', askWhereToSave)
    this.page.once('closed', () => {
      session.off('will-download', askWhereToSave)
      this.moveTo(undefined)
    })
  }

  moveTo(window: Window | undefined) {
    const parent = window && this.#nativeWindow(window)
    if (parent !== this.#parent) {
      // The old window may already be gone, and a destroyed BrowserWindow throws when its
      // contentView is used.
      if (this.#parent?.isDestroyed() === false) this.#parent.contentView.removeChildView(this.#native)
      parent?.contentView.addChildView(this.#native)
      this.#parent = parent
    }
    if (!parent) return undefined
    const { width, height } = parent.getContentBounds()
    const isOnScreen = parent.isVisible() && !parent.isMinimized()
    return { size: { width, height }, zoomFactor: parent.webContents.getZoomFactor(), isOnScreen }
  }

  setBounds(bounds: WindowArea) {
    this.#native.setBounds(bounds)
  }

  setVisible(visible: boolean) {
    this.#native.setVisible(visible)
  }

  focus() {
    this.page.contents.focus()
  }
}
