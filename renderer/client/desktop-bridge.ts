import type { ProjectFileOpenMode } from '#shared/core/contracts.ts'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import type { PreviewColorFilter } from '#shared/preview/preview-filter.ts'

export type ServiceDownload =
  | { status: 'saved' | 'canceled' }
  | { status: 'refused'; code: number; body: unknown }

/** A file that was copied in a file manager. */
export interface CopiedFile {
  name: string
  /** Begins with the copied folder's name for files of a folder. */
  relativePath: string
  bytes: Uint8Array<ArrayBuffer>
  lastModified: number
}

/** "quiet": without banners. "unavailable" and "unknown": the system doesn't tell. */
export type NotificationPermissionState =
  | 'allowed'
  | 'quiet'
  | 'denied'
  | 'not-determined'
  | 'unavailable'
  | 'unknown'

interface ConversationAddress {
  projectId: string
  conversationId: string
}

/** A person's recording of a game. */
export interface GameRecordingState {
  projectId: string
  status: 'idle' | 'recording' | 'saving'
  startedAt?: number
  maxSeconds?: number
  /** What came of the last recording. */
  saved?: { path: string; name: string; duration: number; bytes: number }
  error?: string
}

export interface GameRecordingBridge {
  state(projectId: string): Promise<GameRecordingState>
  onState(listener: (state: GameRecordingState) => void): () => void
  /** Settles once frames are being recorded. */
  start(projectId: string): Promise<unknown>
  stop(projectId: string): Promise<unknown>
}

export interface UpdateState {
  currentVersion: string
  status:
    | { type: 'idle' | 'checking' | 'up-to-date' | 'error' }
    | { type: 'available' | 'ready' | 'installing'; version: string }
    | { type: 'downloading'; version: string; percent: number }
}

/** In the page's pixels. */
export interface WindowArea {
  x: number
  y: number
  width: number
  height: number
}

/** A game's window. */
export interface GamePlayerState {
  projectId: string
  /** It exists or is opening. */
  open: boolean
  /** Names the game's view to the service. */
  client?: string
  error?: string
}

export interface GameWindowRequest {
  path: string
  viewport: { width: number; height: number }
}

/** Plays games in windows of their own. */
export interface GamePlayer {
  state(projectId: string): Promise<GamePlayerState>
  onState(listener: (state: GamePlayerState) => void): () => void
  open(projectId: string, request: GameWindowRequest): Promise<unknown>
  close(projectId: string): Promise<unknown>
  /** Follows the game to where it runs now. With `reload` its page loads again. */
  refresh(projectId: string, reload?: boolean): Promise<unknown>
}

export interface NativeViewLayout {
  bounds: WindowArea
  visible: boolean
}

/** The shell's own view of the game, which it lays over the window's page. */
export interface NativeGameView {
  attach(projectId: string, attachment: string, url: string, layout: NativeViewLayout): Promise<unknown>
  layout(projectId: string, attachment: string, layout: NativeViewLayout): Promise<unknown>
  detach(projectId: string, attachment: string): Promise<unknown>
  /** JPEG. */
  capture(projectId: string): Promise<Uint8Array<ArrayBuffer>>
}

export interface WebGamePlayerBridge extends GamePlayer {
  recording?: GameRecordingBridge
  setFilter?(projectId: string, filter: PreviewColorFilter | null): Promise<unknown>
  /** Absent where the page shows the game in a frame. */
  preview?: NativeGameView
}

/** The windows in which agents play. They are hidden until the person looks. */
export interface AgentPlaytestView {
  visible: boolean
  activeSessions: number
}

/** What the interface uses of the desktop shell. In a plain browser there is no bridge, and any member may be missing. */
export interface DesktopBridge {
  runtime: { daemonUrl: string; token: string }
  platform?: string
  runtimeService?: {
    state(): Promise<RuntimeServiceState>
    onState(listener: (state: RuntimeServiceState) => void): () => void
    restart(options?: { safeMode?: boolean }): Promise<RuntimeServiceState>
  }
  /** Opens an address in the person's browser. */
  openExternal?(url: string): Promise<void>
  exportDiagnostics?(): Promise<Uint8Array<ArrayBuffer>>
  saveServiceDownload?(route: string, version: string, fileName: string): Promise<ServiceDownload>
  openProjectFile?(projectId: string, path: string, mode?: ProjectFileOpenMode): Promise<void>
  /** Removes a project and moves its folder to the system's trash. */
  removeProject?(projectId: string): Promise<void>
  setAppearance?(appearance: 'light' | 'dark' | 'system'): Promise<void>
  /** Keeps whether usage data may be sent, and answers what holds. A first value gives way to one that is kept. */
  updateUsageData?(enabled: boolean, initialize: boolean): Promise<boolean>
  /** Signing in through the person's browser, which comes back to an address of the shell. */
  auth?: {
    callbackUrl(): Promise<string>
    /** The address that the browser came back to, once. */
    takeCallback(): Promise<string | null | undefined>
    onCallback(listener: () => void): () => void
    openUrl(url: string): Promise<void>
    cancel(): Promise<void>
  }
  /** While it is on, the computer doesn't fall asleep. */
  setKeepAwake?(on: boolean): Promise<void>
  focusWindow?(): Promise<void>
  zoom?: { get(): number; set(factor: number): void }
  clipboard?: {
    files(): Promise<CopiedFile[]>
    /** Pastes what a page may see, as the keys do. */
    paste(): Promise<void>
  }
  updates?: {
    setAutomatic?(enabled: boolean): Promise<void>
    state?(): Promise<UpdateState>
    onState?(listener: (state: UpdateState) => void): () => void
    download?(): Promise<unknown>
    install?(): Promise<unknown>
  }
  notifications?: {
    setPreferences?(preferences: { enabled: boolean; text: Record<string, string> }): Promise<void>
    promptSent?(): Promise<void>
    permission?(): Promise<NotificationPermissionState>
    /** What the window shows; null for no conversation. */
    setView?(view: ConversationAddress | null): Promise<void>
    /** The conversation of a clicked notification, once. */
    takeTarget?(): Promise<ConversationAddress | null | undefined>
    onTarget?(listener: () => void): () => void
    markResultRead?(result: {
      projectId: string
      conversationId: string
      epoch: string
      eventId: number
    }): Promise<void>
  }
  windowMenu?: { setLabels(labels: Record<string, string>): Promise<void> }
  /** Only where the interface draws the window's frame itself. */
  windowControls?: {
    minimize(): Promise<void>
    toggleMaximize(): Promise<void>
    close(): Promise<void>
    state(): Promise<{ maximized: boolean }>
    onState(listener: (state: { maximized: boolean }) => void): () => void
  }
  /** Asked before the window closes; a rejection keeps it open. */
  onPrepareClose?(handler: () => Promise<void>): () => void
  /** The close was stopped, with the reason if there is one to tell. */
  onCancelClose?(handler: (message?: string) => void): () => void
  /** A picture of a part of the window, as PNG. */
  capturePage?(area: WindowArea): Promise<Uint8Array<ArrayBuffer>>
  webGamePlayer?: WebGamePlayerBridge
  agentPlaytests?: {
    state(): Promise<AgentPlaytestView>
    setVisible(visible: boolean): Promise<AgentPlaytestView>
    onState(listener: (state: AgentPlaytestView) => void): () => void
  }
  selectProjectDirectory?(): Promise<string | undefined>
  pathForFile?(file: File): string
  browser?: object
}

declare global {
  var brivaltoDesktop: DesktopBridge | undefined
}

export function desktopBridge(): DesktopBridge | undefined {
  return globalThis.brivaltoDesktop
}
