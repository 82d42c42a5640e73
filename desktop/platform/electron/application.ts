/*
 * Puts Electron's `app` behind the `Application` interface and passes its life-cycle events on
 * under the application's own names. Constructing the class already has lasting effects: it
 * chooses the folders, creates the one for user data and points Electron to it. It therefore has
 * to be built before `takeInstanceLock` is called.
 */
import { EventEmitter } from 'node:events'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import packageInfo from '../../../package.json' with { type: 'json' }
import { checkoutFolders, ROOT } from '../checkout-folders.ts'
import type { Application, ApplicationEvents } from '../index.ts'

/** Also `appId` in `electron-builder.config.mjs`: Windows notifies only for the id of the installer's shortcut. */
const APP_ID = 'brivalto.desktop'

export class ElectronApplication extends EventEmitter<ApplicationEvents> implements Application {
  readonly version = packageInfo.version
  readonly versions = { electron: process.versions.electron, chrome: process.versions.chrome }
  readonly args = process.argv.slice(1)
  readonly environment = process.env
  readonly scriptEnvironment = { ELECTRON_RUN_AS_NODE: '1' }
  readonly startScript = app.isPackaged ? undefined : join(ROOT, 'dist', 'electron', 'main.js')
  readonly folders = app.isPackaged ? packagedFolders() : checkoutFolders(process.env)
  /**
   * Asked during each `before-quit`. The answer has to be synchronous, since the event can't be
   * prevented later.
   */
  allowsQuit = () => true

  constructor() {
    super()
    mkdirSync(this.folders.userData, { recursive: true, mode: 0o700 }) // `setPath` throws for a missing folder
    app.setPath('userData', this.folders.userData) // the instance lock and the web storage live there
    if (process.platform === 'win32') app.setAppUserModelId(APP_ID)
    app.on('activate', () => this.emit('activated'))
    app.on('second-instance', () => this.emit('activated'))
    // Merely listening here turns off Electron's default of quitting with the last window.
    app.on('window-all-closed', () => this.emit('all-windows-closed'))
    app.on('will-quit', () => this.emit('will-quit'))
    app.on('before-quit', (event) => {
      if (!this.allowsQuit()) event.preventDefault()
    })
  }

  async takeInstanceLock() {
    return app.requestSingleInstanceLock()
  }

  ready() {
    return app.whenReady()
  }

  quit() {
    app.quit()
  }

  relaunch() {
    // Schedules a new start for when this process ends, but doesn't end it: `quit` or `exit` has
    // to follow.
    app.relaunch()
  }

  exit(code: number) {
    // Skips `before-quit` and `will-quit`, so `allowsQuit` has no say.
    app.exit(code)
  }
}

function packagedFolders(): Application['folders'] {
  const userData = app.getPath('userData')
  return {
    root: ROOT,
    userData,
    data: process.env.BRIVALTO_DATA_DIR ?? join(userData, 'data'),
    agent: join(userData, 'agent'),
    logs: app.getPath('logs'),
    resources: process.resourcesPath,
  }
}
