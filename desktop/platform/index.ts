import type { EventEmitter } from 'node:events'
import type { ServiceRuntime } from '#shared/core/runtime-service.ts'
import type { Appearance, WindowArea } from '#shared/desktop/bridge.ts'
import type { SessionProxyConfig } from '../service/desktop-network.ts'
import type { WebTabs } from './web-tab.ts'
import type { Bitmap, Page, ProcessExit, Size, View, Window, WindowOptions } from './window.ts'

/** What the shell stands on. An optional member is an ability that a platform may lack. */
export interface Platform {
  os: NodeJS.Platform
  application: Application
  system: System
  network: Network
  /** Makes the interface's pages available. `runtime` gives the service as it is now. */
  serveInterface(runtime: () => ServiceRuntime): Promise<InterfacePages>
  /** Absent without a browser or a display. */
  windows?: Windows
  /** The last resort when there is no window: the interface in a tab of the person's browser, without a bridge. */
  showInTab?(reason?: string): Promise<void>
  /** Hidden pages need a browser but no display, so they also work beside the plain tab. */
  partitions?: Partitions
  /** The Browser panel's pages. Absent without windows. */
  webTabs?: WebTabs
  capture?: PageCapture
  notifications?: Notifications
  badges?: { setCount(count: number): void; bounceDock(): void }
  /** A platform with it can also hide windows and keep running without one. */
  trays?: Trays
  menus?: { setApplicationMenu(items: MenuItem[]): void; popUp(items: MenuItem[], window: Window): void }
  clipboard?: Clipboard
  gpu?: { disable(): void; onProcessGone(listener: (exit: ProcessExit & { type: string }) => void): void }
  loadUpdateLibrary?: () => Promise<UpdateLibrary>
  /** Starts reporting this process's crashes. Nothing is sent while `isAllowed` says no. */
  startCrashReporter(
    address: string,
    isAllowed: () => boolean,
  ): Promise<{ setEnabled(enabled: boolean): void }>
}

export interface Application extends EventEmitter<ApplicationEvents> {
  version: string
  /** Versions of the platform itself, for diagnostics. */
  versions: Record<string, string>
  args: string[]
  environment: Record<string, string | undefined>
  folders: {
    /** The repository, or the packaged application's code. */
    root: string
    /** The shell's own files. */
    userData: string
    /** The service's. */
    data: string
    /** The built-in agent's. */
    agent: string
    logs: string
    /** Only in a packaged build. */
    resources?: string
  }
  /** What lets this process's executable run the service as a plain script. */
  scriptEnvironment: Record<string, string>
  /** What the executable is given to start the application. Absent in a packaged build, which needs nothing. */
  startScript?: string
  /** False when another instance runs; that one is told with "activated". */
  takeInstanceLock(): Promise<boolean>
  ready(): Promise<void>
  /** Asked on every quit, whoever wants it. Default: it goes ahead. */
  allowsQuit: () => boolean
  quit(): void
  /** The next exit starts the application again. */
  relaunch(): void
  exit(code: number): void
}

export interface ApplicationEvents {
  /** A second start, or a click on the dock icon. */
  activated: []
  'all-windows-closed': []
  /** The process that drew the windows died. */
  'windows-lost': [reason: string]
  /** A second Ctrl+C: the person doesn't want to wait for the page. */
  'quit-forced': []
  /** The shell tells this itself, when it has called off a quit. */
  'quit-cancelled': []
  'will-quit': []
}

export interface InterfacePages {
  /** The address of a page: "index.html", "game-recorder.html", "web-game-host.html". */
  pageUrl(fileName: string): string
  /** What the pages send as `Origin`. */
  origin: string
  /** The same, as a content security policy names it. */
  frameAncestor: string
  /** They come from the development server, which may still be starting. */
  isDevelopment: boolean
  /** Resolves once they can be loaded. */
  built: Promise<unknown>
}

export interface Windows {
  hasIntegratedTitleBar: boolean
  /** Starts what draws the windows, so that it comes up beside the service. */
  prepare(): void
  /** The work area of the display that holds `near`, or else of the one nearest the pointer. */
  workArea(near?: Window): Promise<WindowArea>
  /** An empty window; load its page next. */
  create(options: WindowOptions): Promise<Window>
  /** An empty black view in the main window's storage. Its downloads ask where to save. */
  createView?(): View
  setAppearance(appearance: Appearance): void
  /** Resolves to the index of the pressed button. */
  showMessage(message: MessageDialog, parent?: Window): Promise<number>
  chooseFolder?: (options: FolderDialog, parent: Window) => Promise<string | undefined>
  /** The save dialog, which starts in the downloads folder. */
  chooseSaveFile?: (suggestedName: string, parent: Window) => Promise<string | undefined>
}

export interface MessageDialog {
  type: 'info' | 'warning' | 'error'
  title?: string
  message: string
  detail?: string
  /** The first is the default. */
  buttons: string[]
  /** What Escape and closing the dialog answer. */
  cancelId: number
}

export interface FolderDialog {
  title?: string
  buttonLabel?: string
  canCreate?: boolean
}

export interface Partitions {
  /** Storage of its own, kept until it closes. `proxyServer` also carries loopback traffic. */
  create(options?: { proxyServer?: string; refusesDownloads?: boolean }): Promise<Partition>
}

export interface Partition {
  /** An empty page that draws at full speed although nobody sees it. */
  openPage(size: Size): Promise<HiddenPage>
  /** Ends its pages, also those whose script never returns. */
  close(): Promise<void>
}

export interface HiddenPage extends Page {
  readonly size: Size
  resize(size: Size): Promise<void>
  /** Lets the person watch it in a window. Without a display nothing happens. */
  show(watching: Watching): void
  hide(): void
}

export interface Watching {
  title: string
  /** The person asked for it just now. Otherwise they may be writing, and keep the keyboard. */
  isAsked: boolean
  /** All that closing the window does. */
  onClose: () => void
}

export interface PageCapture {
  /** An empty hidden page that can film `target`, with its sound. */
  openRecorder(target: Page): Promise<Recorder>
}

export interface Recorder {
  page: Page
  /** While `ask` runs, the page's `getDisplayMedia` gets the target without a question. */
  allowCapture<Result>(ask: () => Promise<Result>): Promise<Result>
}

/** Every operation rejects with the system's own words when it fails. */
export interface System {
  openExternal(url: string): Promise<void>
  openPath(path: string): Promise<void>
  /** Shows it selected in its folder. */
  reveal(path: string): Promise<void>
  trash(path: string): Promise<void>
  /** Whether an application is registered for links of this scheme. */
  handlesScheme(scheme: string): Promise<boolean>
  /** Keeps the computer from suspending until the returned function is called. */
  keepAwake?(): () => void
  /** For a failure that leaves no window to tell it in. */
  showError(title: string, message: string): void
}

export interface Network {
  /** The system's rule for an address, such as "DIRECT". Absent where only the environment tells. */
  resolveSystemProxy?: (address: string) => Promise<string>
  /** For the default session, the updater's, and all later ones. */
  setProxy(proxy: ShellProxy): Promise<void>
  /** For the updater's session and later ones only. */
  setUpdateProxy?(proxy: ShellProxy): Promise<void>
}

export interface ShellProxy {
  config: SessionProxyConfig
  credentials(host: string, port: number): { username: string; password: string } | undefined
}

export interface Notifications {
  /** `undefined` when the system has no notifications. `window` is the main one, if it is open. */
  show(
    content: { title: string; body: string },
    handlers: NotificationHandlers,
    window: Window | undefined,
  ): { close(): void } | undefined
}

export interface NotificationHandlers {
  clicked(): void
  accepted(): void
  failed(error: string): void
}

export interface Trays {
  /** The executable's own small icon at its largest scale; `undefined` when it has none. */
  loadIcon(): Promise<Bitmap | undefined>
  create(onClick: () => void): Tray
}

export interface Tray {
  /** `undefined` shows the icon of `loadIcon`. */
  setImage(image: Bitmap | undefined): void
  setToolTip(text: string): void
  setMenu(items: MenuItem[]): void
  destroy(): void
}

export interface MenuItem {
  /** A standard item or menu, which brings its action, shortcut and default label. */
  role?: string
  type?: 'separator'
  label?: string
  enabled?: boolean
  click?: () => void
  submenu?: MenuItem[]
}

export interface Clipboard {
  /** The first of these native formats that the clipboard offers, all from one copy. */
  readFirst(formats: string[]): Promise<{ format: string; bytes: Buffer } | undefined>
  writeText(text: string): void
}

export interface UpdateRelease {
  version: string
  releaseNotes?: string | { version: string; note: string | null }[] | null
}

export interface UpdateLibrary extends EventEmitter<UpdateLibraryEvents> {
  setInstallOnQuit(install: boolean): void
  checkForUpdates(): Promise<unknown>
  downloadUpdate(): Promise<unknown>
  quitAndInstall(): void
}

export interface UpdateLibraryEvents {
  'checking-for-update': []
  'update-not-available': []
  'update-available': [release: UpdateRelease]
  'download-progress': [progress: { percent: number }]
  'update-downloaded': [release: UpdateRelease]
  error: [error: unknown]
  /** These two come from the native updater of macOS. */
  staged: []
  'staging-failed': [error: unknown]
}
