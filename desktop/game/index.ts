import type { GameRecordingState } from '#shared/desktop/bridge.ts'
import type { GameUseRequest } from '#shared/game/playtest.ts'
import type { Partitions, Windows } from '../platform/index.ts'
import type { ChildRequestHandler } from '../service/child-requests.ts'
import type { Shell } from '../shell.ts'
import { browserService } from './browser/index.ts'
import { CommunityGameWindows } from './community-game-windows.ts'
import {
  communityHandlers,
  gameViewHandlers,
  playtestHandlers,
  playWindowHandlers,
  recordingHandlers,
} from './game-handlers.ts'
import { GameRecorder } from './game-recorder.ts'
import { resolvePlayerTarget, saveGameRecording } from './game-requests.ts'
import { PersonRecordings } from './person-recordings.ts'
import { WebGamePlayerWindows } from './player/index.ts'
import { DesktopPlaytestDriver } from './playtest-driver/index.ts'

/** Something that shows games or web pages beside the interface. The shell tells it what happens around it. */
export interface GameService {
  /** Answers the agent's `game_use`. The service offers that tool only when there is a handler. */
  handlePlaytestRequest?: ChildRequestHandler
  /** The same for `browser_use`. */
  handleBrowserRequest?: ChildRequestHandler
  /** The local service is no longer ready. */
  serviceLost?(): void
  /** The main window was shown, hidden, minimised, restored or resized. */
  mainWindowPlaced?(): void
  /** The interface reloads. */
  mainDocumentChanged?(): void
  /** The interface's process has ended. */
  mainPageGone?(): void
  mainWindowClosed?(): void
  /** Ends all that it has open. It stays usable: the shell goes on after an update that failed. */
  close(): Promise<void> | void
}

/**
 * Builds the game services that this platform can carry, in the order in which they close: player windows, community
 * windows, browser driver, browser views, playtests, recorder. Each registers its channels with `shell.bridge.handle`.
 * It runs before the local service starts, also for the plain tab, where `platform.windows` may be absent while
 * `platform.partitions` is there.
 */
export function createGameServices(shell: Shell): GameService[] {
  const { windows, partitions, capture, webTabs } = shell.platform
  let recordings: PersonRecordings | undefined
  const recorder =
    capture &&
    new GameRecorder({
      capture,
      hostUrl: shell.pages.pageUrl('game-recorder.html'),
      save: async (file, projectId) => await saveGameRecording(gameService(shell), file, projectId),
      onSaving: (id) => recordings?.saving(id),
    })
  const services: GameService[] = []
  if (windows) {
    const player = createPlayer(shell, windows, (projectId) => recordings?.toggle(projectId))
    if (recorder) {
      const onState = (state: GameRecordingState) =>
        shell.mainWindow.send('brivalto:game-recording-state', state)
      recordings = new PersonRecordings({ recorder, player, onState })
      recordingHandlers(shell.bridge, recordings, recorder)
    }
    const close = () => player.close()
    const mainWindowPlaced = () => player.synchronize()
    services.push({
      serviceLost: close,
      mainPageGone: close,
      mainWindowClosed: close,
      mainWindowPlaced,
      close,
    })
    services.push(communityService(shell, windows))
  }
  if (webTabs) services.push(browserService(shell, webTabs))
  if (partitions) services.push(playtestService(shell, partitions, recorder))
  if (recorder) services.push({ serviceLost: () => void recorder.close(), close: () => recorder.close() })
  return services
}

function createPlayer(shell: Shell, windows: Windows, onRecordShortcut: (projectId: string) => void) {
  const { bridge, mainWindow, platform, pages, openInBrowser } = shell
  const player = new WebGamePlayerWindows({
    windows,
    os: platform.os,
    hostUrl: pages.pageUrl('web-game-host.html'),
    labels: () => shell.menuLabels,
    openInBrowser,
    onState: (state) => mainWindow.send('brivalto:web-game-player-state', state),
    onRecordShortcut,
  })
  const targetOf = (projectId: string) => async () => await resolvePlayerTarget(gameService(shell), projectId)
  playWindowHandlers(bridge, { player, targetOf })
  if (windows.createView) gameViewHandlers(bridge, { player, targetOf }, () => mainWindow.current)
  return player
}

function communityService(shell: Shell, windows: Windows): GameService {
  const { bridge, mainWindow, platform, openInBrowser } = shell
  const community = new CommunityGameWindows({
    windows,
    os: platform.os,
    openInBrowser,
    signInIssuer: () => shell.gameSignIn,
    onChange: (gameId, open) => mainWindow.send('brivalto:community-game-window-changed', gameId, open),
  })
  communityHandlers(bridge, community, () => mainWindow.current)
  return { mainWindowClosed: () => void community.closeAll(), close: () => community.closeAll() }
}

function playtestService(shell: Shell, partitions: Partitions, recorder?: GameRecorder): GameService {
  const { bridge, mainWindow } = shell
  const playtests = new DesktopPlaytestDriver({
    partitions,
    recorder,
    labels: () => shell.menuLabels,
    onWatchStateChange: (state) => mainWindow.send('brivalto:agent-playtest-state', state),
  })
  playtestHandlers(bridge, playtests)
  return {
    handlePlaytestRequest: (request, signal) => playtests.request(request as GameUseRequest, signal),
    serviceLost: () => playtests.close(),
    mainWindowClosed: () => void playtests.setVisible(false),
    close: () => playtests.close(),
  }
}

function gameService({ daemon }: Shell) {
  if (!daemon) throw new Error('The game service is unavailable.')
  return daemon.runtime
}
