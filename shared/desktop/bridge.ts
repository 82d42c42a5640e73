import type { AgentNotificationTarget, AgentResultRead } from '#shared/agent/agent-notifications.ts'
import type { PROJECT_FILE_EDITORS, ProjectFileOpenMode } from '#shared/core/contracts.ts'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import type { PreviewColorFilter } from '#shared/preview/preview-filter.ts'
import type { SavedGameRecording } from '../game/game-recording.ts'
import type { BrowserScreenBridge } from './browser-screen.ts'
import type { DesktopUpdateState, UpdateCheckOutcome } from './update-state.ts'

export type ServiceDownloadResult =
  /** `leftOut` names what the service's account may not read, and the file therefore lacks. */
  | { status: 'saved'; leftOut?: string }
  | { status: 'canceled' }
  | { status: 'refused'; code: number; body: unknown }

/** A file that was copied in a file manager. */
export interface ClipboardFile {
  name: string
  /** Begins with the copied folder's name for files of a folder. */
  relativePath: string
  bytes: Uint8Array<ArrayBuffer>
  lastModified: number
}

/** "quiet": without banners. "unavailable" and "unknown": the system doesn't tell. */
export type NotificationPermissionStatus =
  | 'allowed'
  | 'quiet'
  | 'denied'
  | 'not-determined'
  | 'unavailable'
  | 'unknown'

/** A person's recording of a game. */
export interface GameRecordingState {
  projectId: string
  /** "unsaved": the project refused the last recording, and can be offered it again. */
  status: 'idle' | 'recording' | 'saving' | 'unsaved'
  startedAt?: number
  maxSeconds?: number
  /** What came of the last recording. */
  saved?: SavedGameRecording
  error?: string
}

export interface GameRecordingBridge {
  state(projectId: string): Promise<GameRecordingState>
  onState(listener: (state: GameRecordingState) => void): () => void
  /** Resolves once frames are being recorded. */
  start(projectId: string): Promise<unknown>
  stop(projectId: string): Promise<unknown>
  /** Saves the recording that the project refused. */
  save(projectId: string): Promise<unknown>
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
  /** Whether the window exists or is opening. */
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

export interface BrowserTabState {
  id: string
  /** Empty for an empty tab. */
  url: string
  title: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  favicon?: string
  error?: string
}

export interface BrowserState {
  projectId: string
  tabs: BrowserTabState[]
  active?: string
}

export interface SavedBrowserTabs {
  tabs: { id: string; url: string; title: string }[]
  active?: string
  /** The shell ignores them. */
  visits?: unknown[]
}

export type BrowserMenuLabels = Record<
  'openLinkInNewTab' | 'copyLink' | 'back' | 'forward' | 'reload' | 'inspect',
  string
>

export type BrowserCommand = 'focus-address' | 'new-tab' | 'reveal'

/** The pages of the Browser panel. */
export interface BrowserBridge {
  attach(
    projectId: string,
    attachment: string,
    layout: NativeViewLayout,
    saved: SavedBrowserTabs,
    labels: BrowserMenuLabels,
  ): Promise<BrowserState>
  layout(projectId: string, attachment: string, layout: NativeViewLayout): Promise<void>
  ready(projectId: string, attachment: string): Promise<void>
  detach(projectId: string, attachment: string): Promise<void>
  /** JPEG. */
  capture(projectId: string): Promise<Uint8Array<ArrayBuffer>>
  clearData(): Promise<void>
  open(projectId: string, url?: string): Promise<BrowserState>
  navigate(projectId: string, tabId: string, url: string): Promise<void>
  select(projectId: string, tabId: string): Promise<void>
  close(projectId: string, tabId: string): Promise<void>
  back(projectId: string, tabId: string): Promise<void>
  forward(projectId: string, tabId: string): Promise<void>
  reload(projectId: string, tabId: string, stop?: boolean): Promise<void>
  onState(listener: (state: BrowserState) => void): () => void
  onCommand(listener: (projectId: string, command: BrowserCommand) => void): () => void
  /** Absent where the shell lays the page over the window itself. */
  screen?: BrowserScreenBridge
}

export type Appearance = 'light' | 'dark' | 'system'
export type ProjectFileEditor = keyof typeof PROJECT_FILE_EDITORS

/**
 * `brivaltoDesktop`: how the interface reaches the desktop shell. A plain browser tab has none, and what a platform
 * can't do is an absent member, so test for the member you need and never for the bridge.
 */
export interface DesktopBridge {
  runtime: { daemonUrl: string; token: string }
  platform?: string
  /** The window has no title bar of the system: the page leaves room for the window's buttons, or draws them. */
  integratedTitleBar?: boolean
  runtimeService?: {
    state(): Promise<RuntimeServiceState>
    onState(listener: (state: RuntimeServiceState) => void): () => void
    restart(options?: { safeMode?: boolean }): Promise<RuntimeServiceState>
  }
  /** Opens an address in the person's browser. */
  openExternal?(url: string): Promise<void>
  exportDiagnostics?(): Promise<Uint8Array<ArrayBuffer>>
  saveServiceDownload?(route: string, version: string, fileName: string): Promise<ServiceDownloadResult>
  openProjectFile?(projectId: string, path: string, mode?: ProjectFileOpenMode): Promise<void>
  /** Removes a project and moves its folder to the system's trash. */
  removeProject?(projectId: string): Promise<void>
  setAppearance?(appearance: Appearance): Promise<void>
  /** Stores the usage-data consent and returns the value in effect. With `initialize`, an already stored value wins. */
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
    files(): Promise<ClipboardFile[]>
    /** Performs an ordinary paste, as the keyboard shortcut does. */
    paste(): Promise<void>
  }
  updates?: {
    setAutomatic?(enabled: boolean): Promise<void>
    state?(): Promise<DesktopUpdateState | null>
    check?(): Promise<UpdateCheckOutcome | undefined>
    onState?(listener: (state: DesktopUpdateState) => void): () => void
    download?(): Promise<unknown>
    install?(): Promise<unknown>
  }
  notifications?: {
    setPreferences?(preferences: { enabled: boolean; text: Record<string, string> }): Promise<void>
    promptSent?(): Promise<NotificationPermissionStatus>
    requestPermission?(): Promise<NotificationPermissionStatus>
    openSettings?(): Promise<void>
    permission?(): Promise<NotificationPermissionStatus>
    /** What the window shows; null for no conversation. */
    setView?(view: AgentNotificationTarget | null): Promise<void>
    /** The conversation of a clicked notification, once. */
    takeTarget?(): Promise<AgentNotificationTarget | null | undefined>
    onTarget?(listener: () => void): () => void
    markResultRead?(result: AgentResultRead): Promise<void>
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
  browser?: BrowserBridge
  communityGameWindow?: {
    open(gameId: string, url: string, title: string): Promise<boolean>
    isOpen(gameId: string): Promise<boolean>
    close(gameId: string): Promise<boolean>
    onChange(listener: (gameId: string, open: boolean) => void): () => void
  }
  readUsageData?(): Promise<boolean>
  onUsageDataChanged?(listener: (enabled: boolean) => void): void
  restartApp?(): Promise<void>
  /** Lets a frame of the window load this https page's origin, and holds the frame to it. */
  allowLibraryEmbed?(url: string): Promise<void>
  installedEditors?(): Promise<ProjectFileEditor[]>
  browsePluginDirectory?(pluginId: string): Promise<void>
  browseAccountDirectory?(runtimeId: string, profileId: string): Promise<void>
  revealPluginSkill?(pluginId: string, skillId: string): Promise<void>
  revealSkill?(scope: 'global' | 'project', name: string, projectId?: string): Promise<void>
  selectPluginDirectory?(): Promise<string | undefined>
  openLogsDirectory?(): Promise<void>
  backgroundRunning?: { get(): Promise<boolean>; set(enabled: boolean): Promise<boolean> }
  /** `disabled` means software rendering from the next launch. */
  gpuFallback?: {
    get(): Promise<{ disabled: boolean }>
    set(disabled: boolean): Promise<{ disabled: boolean }>
  }
}
