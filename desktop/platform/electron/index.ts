/*
 * Assembles the Electron implementation of `Platform`, mostly as thin adapters around Electron's
 * modules. One network object is shared between the platform and the update library, so that the
 * updater's proxy logins are answered with the credentials the application has set. The update
 * library and the crash reporter are imported when first asked for, and each gets a small wrapper:
 * the former an emitter with methods, the latter a switch. Trays keep state between calls, as an
 * icon has to be loaded before a tray is created.
 */
import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  app,
  autoUpdater as nativeUpdater,
  clipboard,
  dialog,
  Menu,
  nativeImage,
  Notification,
  powerSaveBlocker,
  shell,
  Tray,
  type MenuItemConstructorOptions,
  type NativeImage,
} from 'electron'
import { ROOT } from '../checkout-folders.ts'
import { gatedTransport, NO_PERSONAL_DATA, setEnabled, usageDataIntegration } from '../crash-reporter.ts'
import type {
  Clipboard,
  InterfacePages,
  MenuItem,
  Notifications,
  Platform,
  System,
  Trays,
  UpdateLibrary,
  UpdateLibraryEvents,
} from '../index.ts'
import { ElectronApplication } from './application.ts'
import { createNetwork, type ElectronNetwork } from './network.ts'
import { electronCapture, electronPartitions } from './partitions.ts'
import { createWebTabs } from './web-tabs.ts'
import { electronWindows, nativeWindow, toNativeImage } from './windows.ts'

const DEVELOPMENT_RENDERER_URL = 'http://127.0.0.1:43120'
/** The crash reporter's `IPCMode` is a bit mask, which has no name for none. */
const NO_IPC: number = 0

/**
 * Has side effects beyond building an object: the `ElectronApplication` made here sets the user
 * data folder and subscribes to Electron's events.
 */
export function createElectronPlatform(): Platform {
  const network = createNetwork()
  return {
    os: process.platform,
    application: new ElectronApplication(),
    system,
    network,
    serveInterface: async () => interfacePages(),
    windows: electronWindows,
    partitions: electronPartitions,
    webTabs: createWebTabs(),
    capture: electronCapture,
    notifications,
    badges: {
      setCount: (count) => app.setBadgeCount(count),
      // `app.dock` exists on macOS alone; elsewhere this does nothing.
      bounceDock: () => app.dock?.bounce('informational'),
    },
    trays: createTrays(),
    menus: {
      setApplicationMenu: (items) => Menu.setApplicationMenu(buildMenu(items)),
      popUp: (items, window) => buildMenu(items).popup({ window: nativeWindow(window) }),
    },
    clipboard: systemClipboard,
    gpu: {
      disable: () => app.disableHardwareAcceleration(),
      onProcessGone: (listener) => app.on('child-process-gone', (_event, details) => listener(details)),
    },
    // Only a package that was built with a feed has this file; without one there is nowhere to look.
    loadUpdateLibrary:
      !app.isPackaged || existsSync(join(process.resourcesPath, 'app-update.yml'))
        ? () => loadUpdateLibrary(network)
        : undefined,
    startCrashReporter,
  }
}

/**
 * Chooses between built files on disk and a development server. A package always takes the files,
 * a checkout does so with `--built-renderer`. Pages from `file:` have an opaque origin, which
 * browsers write as the string "null"; that is why `origin` and `frameAncestor` differ in this
 * case but agree for a server.
 */
function interfacePages(): InterfacePages {
  const built = Promise.resolve()
  if (app.isPackaged || process.argv.includes('--built-renderer')) {
    const pageUrl = (fileName: string) => pathToFileURL(join(ROOT, 'dist', 'renderer', fileName)).href
    return { pageUrl, origin: 'null', frameAncestor: 'file:', isDevelopment: false, built }
  }
  const server = new URL(process.env.BRIVALTO_RENDERER_URL ?? DEVELOPMENT_RENDERER_URL)
  // The base must end in a slash, or `URL` replaces its last segment: "index.html" against a base
  // path of "/app" gives "/index.html", against "/app/" it gives "/app/index.html". The pattern
  // adds a missing slash and leaves an existing one single.
  const pageUrl = (fileName: string) => new URL(fileName, server.href.replace(/\/?$/, '/')).href
  return { pageUrl, origin: server.origin, frameAncestor: server.origin, isDevelopment: true, built }
}

const system: System = {
  openExternal: (url) => shell.openExternal(url),
  async openPath(path) {
    // Electron reports a failure by resolving with a message instead of rejecting, so it is turned
    // into an error here.
    const problem = await shell.openPath(path)
    if (problem) throw new Error(problem)
  },
  reveal: async (path) => shell.showItemInFolder(path),
  trash: (path) => shell.trashItem(path),
  handlesScheme: async (scheme) => app.getApplicationNameForProtocol(`${scheme}://`) !== '',
  // Every call starts a blocker of its own, and the returned function stops just that one, so
  // overlapping callers don't end each other's. The display may still turn off; what is prevented
  // is the suspension of the application.
  keepAwake() {
    const keepAwakeBlocker = powerSaveBlocker.start('prevent-app-suspension')
    return () => powerSaveBlocker.stop(keepAwakeBlocker)
  },
  showError: (title, message) => dialog.showErrorBox(title, message),
}

const notifications: Notifications = {
  show(content, handlers) {
    if (!Notification.isSupported()) return undefined
    const notification = new Notification(content)
    notification.on('click', () => handlers.clicked())
    notification.on('show', () => handlers.accepted())
    notification.on('failed', (_event, error) => handlers.failed(error))
    notification.show()
    return notification
  },
}

const systemClipboard: Clipboard = {
  // The caller's order of formats decides, not the clipboard's. For `['image/png', 'text/plain']`
  // four types are tried: the prefixed and the bare name of the first, then both of the second.
  // Content that isn't a `Blob` is passed over, and the result names the format as the caller
  // wrote it, without the prefix.
  async readFirst(formats) {
    const items = await clipboard.read()
    for (const format of formats) {
      for (const type of [`electron application/osclipboard;format="${format}"`, format]) {
        const content = await items.find((item) => item.types.includes(type))?.getType(type)
        if (content instanceof Blob) return { format, bytes: Buffer.from(await content.arrayBuffer()) }
      }
    }
    return undefined
  },
  writeText: (text) => void clipboard.writeText(text),
}

/**
 * The items go to Electron unchanged behind the cast, so the fields of `MenuItem` must keep the
 * names and meanings of Electron's template.
 */
function buildMenu(items: MenuItem[]) {
  return Menu.buildFromTemplate(items as MenuItemConstructorOptions[])
}

/**
 * `loadIcon` must have finished before `create` is called: it fills `plain`, which new trays start
 * with and which `setImage` returns to when it gets no image.
 */
function createTrays(): Trays {
  let plain: NativeImage
  return {
    async loadIcon() {
      plain = await app.getFileIcon(process.execPath, { size: 'small' })
      if (plain.isEmpty()) return undefined
      // The sharpest version available; the 1 also covers an empty list. A 16-unit icon with
      // factors 1 and 1.25 gives 1.25, so the PNG below measures 20 by 20.
      const scaleFactor = Math.max(1, ...plain.getScaleFactors())
      // The size in device-independent units rounds on fractional scaling; the PNG has the true one.
      const size = nativeImage.createFromBuffer(plain.toPNG({ scaleFactor })).getSize()
      // The bitmap must be taken at the same factor as the PNG that was measured, or its length
      // won't match width and height: 20 by 20 pixels of four bytes make 1600.
      return { ...size, scaleFactor, pixels: plain.toBitmap({ scaleFactor }) }
    },
    create(onClick) {
      const tray = new Tray(plain).on('click', onClick)
      return {
        setImage: (image) => tray.setImage(image ? toNativeImage(image) : plain),
        setToolTip: (text) => tray.setToolTip(text),
        setMenu: (items) => tray.setContextMenu(buildMenu(items)),
        destroy: () => tray.destroy(),
      }
    },
  }
}

/**
 * Sets the updater up before anyone can start a check, then repeats its events on an emitter of
 * the application's own.
 */
async function loadUpdateLibrary(network: ElectronNetwork): Promise<UpdateLibrary> {
  const { autoUpdater } = (await import('electron-updater')).default
  // A check merely announces an update; fetching it takes a call of `downloadUpdate`.
  autoUpdater.autoDownload = false
  autoUpdater.autoRunAppAfterInstall = true
  autoUpdater.allowPrerelease = true
  autoUpdater.channel = 'latest'
  autoUpdater.allowDowngrade = false // setting the channel turns it on
  // Its requests don't raise the application's "login" event, and wait for ever unless this one is answered.
  autoUpdater.on('login', (challenge, answer) => {
    const credentials = network.credentialsFor(challenge)
    if (credentials) answer(credentials.username, credentials.password)
    else (answer as () => void)() // Electron's own callback, which cancels when it gets no arguments
  })
  const events = new EventEmitter<UpdateLibraryEvents>()
  autoUpdater.on('checking-for-update', () => events.emit('checking-for-update'))
  autoUpdater.on('update-not-available', () => events.emit('update-not-available'))
  autoUpdater.on('update-available', (release) => events.emit('update-available', release))
  autoUpdater.on('download-progress', (progress) => events.emit('download-progress', progress))
  autoUpdater.on('update-downloaded', (release) => events.emit('update-downloaded', release))
  // Node throws when `error` is emitted without a listener, so the owner of the returned object
  // has to add one.
  autoUpdater.on('error', (error) => events.emit('error', error))
  // On macOS the downloaded file is handed on to Electron's native updater, which prepares it
  // separately. Its success and failure get names of their own, so they can't be confused with the
  // end of the download.
  if (process.platform === 'darwin') {
    nativeUpdater.on('update-downloaded', () => events.emit('staged'))
    nativeUpdater.on('error', (error) => events.emit('staging-failed', error))
  }
  return Object.assign(events, {
    setInstallOnQuit: (install: boolean) => void (autoUpdater.autoInstallOnAppQuit = install),
    checkForUpdates: () => autoUpdater.checkForUpdates(),
    downloadUpdate: () => autoUpdater.downloadUpdate(),
    // The installer isn't silent, and the application is started again afterwards.
    quitAndInstall: () => autoUpdater.quitAndInstall(false, true),
  })
}

/**
 * `isAllowed` is consulted at two points: once during setup, for the initial state of the client,
 * and again for each envelope about to be sent. The returned switch changes the client while it
 * runs.
 */
async function startCrashReporter(dsn: string, isAllowed: () => boolean) {
  const Sentry = await import('@sentry/electron/main')
  // Holds envelopes back until Electron is ready, so `isAllowed` isn't asked for an upload before
  // that.
  const mayUpload = () => app.whenReady().then(isAllowed)
  Sentry.init({
    dsn,
    // Only this process reports. By default every page, a stranger's game too, gets channels to the reporter.
    ipcMode: NO_IPC,
    ...NO_PERSONAL_DATA,
    integrations: (defaults) => [usageDataIntegration(isAllowed), ...defaults],
    transport: (options) => gatedTransport(Sentry.makeElectronTransport(options), mayUpload),
  })
  return { setEnabled: (enabled: boolean) => setEnabled(Sentry.getClient(), enabled) }
}
