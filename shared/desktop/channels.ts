import type { AgentNotificationTarget } from '#shared/agent/agent-notifications.ts'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import type {
  AgentPlaytestView,
  BrowserCommand,
  BrowserState,
  ClipboardFile,
  GamePlayerState,
  GameRecordingState,
  NotificationPermissionStatus,
  ProjectFileEditor,
  ServiceDownloadResult,
} from './bridge.ts'
import type { ScreenMessage } from './browser-screen.ts'
import type { DesktopUpdateState, UpdateCheckOutcome } from './update-state.ts'

type Bytes = Uint8Array<ArrayBuffer>

/** The page's requests, each with its answer. Arguments have no type here: the shell checks whatever arrives. */
export interface BridgeAnswers {
  'brivalto:set-appearance': void
  'brivalto:window-control': void
  'brivalto:window-state': { maximized: boolean }
  'brivalto:set-application-menu-labels': void
  'brivalto:focus-window': void
  'brivalto:restart-app': void
  'brivalto:ready-to-close': void
  'brivalto:library-embed': void
  'brivalto:capture-page': Bytes

  'brivalto:installed-editors': ProjectFileEditor[]
  'brivalto:open-project-file': void
  'brivalto:browse-plugin-directory': void
  'brivalto:browse-account-directory': void
  'brivalto:reveal-plugin-skill': void
  'brivalto:reveal-skill': void
  'brivalto:select-plugin-directory': string | undefined
  'brivalto:select-project-directory': string | undefined
  'brivalto:remove-project': void
  'brivalto:save-service-download': ServiceDownloadResult
  'brivalto:clipboard-files': ClipboardFile[]
  'brivalto:paste-native': void

  'brivalto:read-usage-data': boolean
  'brivalto:update-usage-data': boolean
  'brivalto:set-keep-awake': void
  'brivalto:background-running': boolean
  'brivalto:gpu-fallback': { disabled: boolean }

  'brivalto:runtime-state': RuntimeServiceState
  'brivalto:restart-runtime': RuntimeServiceState
  'brivalto:open-logs-directory': void
  'brivalto:export-diagnostics': Bytes

  'brivalto:notification-preferences': void
  'brivalto:notification-view': void
  'brivalto:notification-result-read': void
  'brivalto:take-notification-target': AgentNotificationTarget | undefined
  'brivalto:notification-permission': NotificationPermissionStatus
  'brivalto:request-notification-permission': NotificationPermissionStatus
  'brivalto:notification-prompt-sent': NotificationPermissionStatus
  'brivalto:open-notification-settings': void

  'brivalto:update-state': DesktopUpdateState | null
  'brivalto:check-for-update': UpdateCheckOutcome | undefined
  'brivalto:download-update': void
  'brivalto:install-update': void
  'brivalto:set-automatic-updates': void

  'brivalto:open-auth-url': void
  'brivalto:auth-callback-url': string
  'brivalto:take-auth-callback': string | undefined
  'brivalto:cancel-auth': void

  'brivalto:web-game-player-state': GamePlayerState
  'brivalto:open-web-game-player': void
  'brivalto:close-web-game-player': void
  'brivalto:refresh-web-game-player': void
  'brivalto:filter-web-game-player': void
  'brivalto:attach-web-game-preview': void
  'brivalto:layout-web-game-preview': void
  'brivalto:detach-web-game-preview': void
  'brivalto:capture-web-game-preview': Bytes
  'brivalto:start-game-recording': void
  'brivalto:stop-game-recording': void
  'brivalto:save-game-recording': void
  'brivalto:game-recording-state': GameRecordingState
  'brivalto:community-game-window': boolean
  'brivalto:agent-playtest-state': AgentPlaytestView
  'brivalto:set-agent-playtest-visible': AgentPlaytestView

  'brivalto:attach-browser': BrowserState
  'brivalto:layout-browser': void
  'brivalto:browser-ready': void
  'brivalto:detach-browser': void
  'brivalto:capture-browser': Bytes
  'brivalto:clear-browser-data': void
  'brivalto:browser-open': BrowserState
  'brivalto:browser-tab': void
  'brivalto:browser-input': void
}
export type RequestChannel = keyof BridgeAnswers

/** The shell's messages to the page, each with its data. */
export interface BridgeMessages {
  'brivalto:runtime-state': [state: RuntimeServiceState]
  'brivalto:window-state': [state: { maximized: boolean }]
  'brivalto:prepare-close': [id: number]
  /** Without either when the page saved but the quit was declined. */
  'brivalto:cancel-close': [id?: number, error?: string]
  'brivalto:update-state': [state: DesktopUpdateState]
  'brivalto:notification-target': []
  'brivalto:auth-callback': []
  'brivalto:usage-data-changed': [enabled: boolean]
  'brivalto:browser-state': [state: BrowserState]
  'brivalto:browser-screen': [tabId: string, message: ScreenMessage]
  'brivalto:browser-command': [projectId: string, command: BrowserCommand]
  'brivalto:web-game-player-state': [state: GamePlayerState]
  'brivalto:agent-playtest-state': [state: AgentPlaytestView]
  'brivalto:community-game-window-changed': [gameId: string, open: boolean]
  'brivalto:game-recording-state': [state: GameRecordingState]
}
export type MessageChannel = keyof BridgeMessages
