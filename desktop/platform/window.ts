import type { EventEmitter } from 'node:events'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import type { BridgeMessages, MessageChannel } from '#shared/desktop/channels.ts'
import type { BridgeFacts } from '#shared/desktop/create-bridge.ts'
import type { DevToolsSession } from './devtools.ts'

export interface Size {
  width: number
  height: number
}

export interface Frame {
  readonly url: string
  /** The awaited value of an expression, run as if by a user gesture. A page that hangs never answers. */
  run(expression: string): Promise<unknown>
  /** As `run`, in an isolated world: with the same document, but out of reach of what the page's scripts have defined. */
  runIsolated(expression: string): Promise<unknown>
}

/** Web content: of a window, or hidden in a partition. It is sandboxed and has no access to Node. */
export interface Page extends EventEmitter<PageEvents>, Frame {
  readonly devtools: DevToolsSession
  readonly isCrashed: boolean
  readonly isClosed: boolean
  /** Resolves once the page has loaded. The navigation guard is asked about its redirects only. */
  load(url: string): Promise<void>
  reload(): void
  /** A PNG of an area, in the page's own pixels. */
  capture(area: WindowArea): Promise<Uint8Array<ArrayBuffer>>
  /** All that it shows, in the display's pixels. */
  captureJpeg(quality: number): Promise<Uint8Array<ArrayBuffer>>
  /** The top frame's direct children. */
  childFrames(): Frame[]
  /** Prepares its DevTools session, and that of every frame that later starts in another process. */
  forEachSession(prepare: (session: DevToolsSession) => Promise<unknown>): Promise<void>
  /** Takes matching keys before any frame gets them. Call it before loading; `matches` may be sent into the page as text. */
  reserveShortcut(matches: (key: KeyPress) => boolean, pressed: () => void): Promise<void>
  /** Tells of every key, button and touch with which the person presses in any frame. Call it before loading. */
  watchPresses(pressed: () => void): Promise<void>
  /** Default: what a game needs. Asked only on a platform that would otherwise grant everything; a browser refuses the rest itself. */
  allowsPermission?: (request: PermissionRequest) => boolean
  /** Absent where hidden pages are silent anyway. */
  setMuted?(muted: boolean): void
  /** Asked for every navigation and redirect of every frame. Default: all are allowed. */
  allowsNavigation: (navigation: Navigation) => boolean
  /** Asked when the page wants a new window; `undefined` refuses it. Default: all are refused. */
  decidePopup: (request: PopupRequest) => AllowedPopup | undefined
  /** Absent where the browser handles zoom and paste itself. */
  zoomBy?(levels: number): void
  paste?(): void
  /** Closes it, and its window, without asking anybody. */
  destroy(): void
}

export interface PageEvents {
  /** The top frame goes to another document; a reload counts. */
  'document-changed': []
  /** Any frame has a new address. */
  'frame-navigated': []
  /** Only for a view, which must then cover its window. */
  'fullscreen-changed': [isFullscreen: boolean]
  console: [message: { level: string; message: string; sourceId?: string; lineNumber?: number }]
  'process-gone': [exit: ProcessExit]
  /** Only on a platform with `menus`. */
  'context-menu': [click: ContextClick]
  /** Before the page gets the key. Only on a platform with `menus`. */
  'key-down': [key: KeyPress, preventDefault: () => void]
  closed: []
}

export interface ProcessExit {
  /** "clean-exit" for a process that ended normally. */
  reason: string
  exitCode?: number
}

export interface ContextClick {
  linkURL: string
  isEditable: boolean
  selectionText: string
  editFlags: Record<'canCut' | 'canCopy' | 'canPaste' | 'canSelectAll', boolean>
}

export interface KeyPress {
  key: string
  isAutoRepeat: boolean
  control: boolean
  meta: boolean
  alt: boolean
  shift: boolean
}

export interface Navigation {
  url: string
  isMainFrame: boolean
  /** What the frame shows now. */
  from: string
  /** Only for a redirect: the address that this navigation started with. */
  startedWith?: string
}

export interface PermissionRequest {
  permission: string
  /** The address of the frame that asks. */
  url: string
  isMainFrame: boolean
}

export interface PopupRequest {
  url: string
  frameName: string
}

export interface AllowedPopup {
  options: WindowOptions
  /** Called before the popup loads anything. */
  created(window: Window): void
}

export interface WindowOptions extends Size {
  x?: number
  y?: number
  /** The size is that of the content, without the frame. */
  useContentSize?: boolean
  /** Until the page has one. */
  title?: string
  backgroundColor?: string
  minWidth?: number
  minHeight?: number
  autoHideMenuBar?: boolean
  /** Hides the system's title bar, where `Windows.hasIntegratedTitleBar` says it can be. */
  integratedTitleBar?: boolean
  bridge?: BridgeEndpoint
}

/** The shell's end of `brivaltoDesktop`. */
export interface BridgeEndpoint {
  /** Only the top frame gets the bridge, and only while it shows this address; the fragment doesn't count. */
  pageUrl: string
  facts: BridgeFacts
  /** `isTrusted`: the call came from that frame at that address. */
  call(channel: string, args: unknown[], isTrusted: boolean): Promise<unknown>
}

export interface Window extends EventEmitter<WindowEvents> {
  readonly page: Page
  readonly isVisible: boolean
  readonly isFocused: boolean
  /** Asked when the person closes the window. Default: it closes. */
  allowsClose: () => boolean
  /** Restores it if it is minimised, shows it and gives it the focus. */
  bringForward(): void
  contentSize(): Promise<Size>
  /** In place of the page's own, from now on. */
  setTitle(title: string): void
  /** Reaches the bridge of the page; a window without one ignores it. */
  send<Channel extends MessageChannel>(channel: Channel, ...data: BridgeMessages[Channel]): void
  /** Absent where the frame is the browser's own. */
  readonly frame?: WindowFrame
}

export interface WindowEvents {
  focused: []
  shown: []
  /** It was shown, hidden, minimised, restored or resized. */
  placed: []
  'maximized-changed': [maximized: boolean]
  closed: []
}

export interface WindowFrame {
  hide(): void
  minimize(): void
  isMaximized(): boolean
  setMaximized(maximized: boolean): void
  /** As the window's close button does. */
  requestClose(): void
  flash(flashing: boolean): void
  /** The taskbar button's overlay, on Windows. */
  setOverlay(image: Bitmap | undefined, description: string): void
}

/** A page that lies over a window's own, and can move to another window without reloading. It ends with its page. */
export interface View {
  readonly page: Page
  /** Tells what that window is like now. Without a window it is in none. */
  moveTo(window: Window | undefined): Surface | undefined
  /** In the pixels of the window's content. */
  setBounds(bounds: WindowArea): void
  setVisible(visible: boolean): void
  focus(): void
}

export interface Surface {
  size: Size
  /** The zoom of the window's own page. */
  zoomFactor: number
  /** Shown, and not minimised. */
  isOnScreen: boolean
}

/** Four bytes a pixel: blue, green, red, premultiplied alpha. */
export interface Bitmap extends Size {
  pixels: Buffer
  scaleFactor: number
}

export function withoutFragment(url: string): string {
  return url.split('#', 1)[0]!
}
