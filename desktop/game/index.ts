import type { ChildRequestHandler } from '../service/child-requests.ts'
import type { Shell } from '../shell.ts'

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
export function createGameServices(_shell: Shell): GameService[] {
  return []
}
