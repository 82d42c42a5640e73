/*
 * Registers the bridge channels for play windows, previews, recordings, published games and
 * playtests, and holds the checks that other services share. Arguments arrive as `unknown`, and a
 * handler narrows them or throws before it calls the service behind it. Channels about one project
 * go through `handleForProject`, which refuses a bad project id before the handler runs. Each
 * group is registered by its own function, so a platform can leave out those it doesn't support.
 */
import { asRecord } from '#shared/core/record.ts'
import type { NativeViewLayout } from '#shared/desktop/bridge.ts'
import type { BridgeAnswers, RequestChannel } from '#shared/desktop/channels.ts'
import { isPreviewColorFilter } from '#shared/preview/preview-filter.ts'
import { validRouteId, type BridgeHost } from '../bridge/bridge-host.ts'
import type { Window } from '../platform/window.ts'
import { isValidPlaytestViewport } from '../windows/bounds.ts'
import type { CommunityGameWindows } from './community-game-windows.ts'
import type { GameRecorder } from './game-recorder.ts'
import type { PersonRecordings } from './person-recordings.ts'
import type { ResolveTarget } from './player/game.ts'
import type { WebGamePlayerWindows } from './player/index.ts'
import type { DesktopPlaytestDriver } from './playtest-driver/index.ts'

const INVALID_SOURCE = 'Invalid game player source'
const MAX_BOUND = 32_768

interface PlayerNeeds {
  player: WebGamePlayerWindows
  /**
   * Called anew for each open, refresh and attach, so no target is kept here between calls.
   */
  targetOf: (projectId: string) => ResolveTarget
}

/** Registers a channel whose first argument is a project's id. */
export function handleForProject<Channel extends RequestChannel>(
  bridge: BridgeHost,
  channel: Channel,
  handler: (
    projectId: string,
    ...args: unknown[]
  ) => BridgeAnswers[Channel] | Promise<BridgeAnswers[Channel]>,
) {
  // A bad project id is refused with the same text that is registered for the channel. Only the id
  // is narrowed; the handler must check the remaining arguments itself.
  bridge.handle(channel, INVALID_SOURCE, (projectId, ...args) =>
    handler(requireId(projectId, INVALID_SOURCE), ...args),
  )
}

/**
 * Returns the value it was given, now typed as a string, so a check can stand inside a call's
 * arguments.
 */
export function requireId(value: unknown, refusal: string): string {
  if (!validRouteId(value)) throw new Error(refusal)
  return value
}

export function requirePreviewLayout(value: unknown): NativeViewLayout {
  const { bounds, visible } = asRecord(value)
  const { x, y, width, height } = asRecord(bounds)
  // The comparisons also refuse NaN and Infinity, which `typeof` lets through. Fractions pass, and
  // both ends are included: 0 and 32768 are accepted, -1 and 32769 are not.
  const isBound = (bound: unknown): bound is number =>
    typeof bound === 'number' && bound >= 0 && bound <= MAX_BOUND
  if (typeof visible !== 'boolean' || !isBound(x) || !isBound(y) || !isBound(width) || !isBound(height)) {
    throw new Error('Invalid game preview bounds')
  }
  // Builds a new object, so extra fields sent by the caller go no further.
  return { bounds: { x, y, width, height }, visible }
}

export function playWindowHandlers(bridge: BridgeHost, { player, targetOf }: PlayerNeeds) {
  handleForProject(bridge, 'brivalto:web-game-player-state', (projectId) => player.state(projectId))
  handleForProject(bridge, 'brivalto:open-web-game-player', (projectId, request) => {
    const { path, viewport } = asRecord(request)
    // A path of exactly 2000 characters still passes.
    if (typeof path !== 'string' || path.length > 2000 || !isValidPlaytestViewport(viewport))
      throw new Error('Invalid game player target')
    return player.open(projectId, { path, viewport }, targetOf(projectId))
  })
  handleForProject(bridge, 'brivalto:close-web-game-player', (projectId) => player.closeProject(projectId))
  // The default covers only a missing argument; `null` is refused like any other value that isn't
  // a boolean.
  handleForProject(bridge, 'brivalto:refresh-web-game-player', (projectId, reload = false) => {
    if (typeof reload !== 'boolean') throw new Error('Invalid game player refresh')
    return player.refresh(projectId, targetOf(projectId), reload)
  })
  handleForProject(bridge, 'brivalto:filter-web-game-player', (projectId, filter) => {
    // `null` is the caller's way to remove the filter, and is passed on as `undefined`. A missing
    // filter isn't `null`, so it has to pass the colour check.
    if (filter !== null && !isPreviewColorFilter(filter)) throw new Error('Invalid game filter')
    player.setFilter(projectId, filter ?? undefined)
  })
}

/** Only for a platform with views. */
export function gameViewHandlers(
  bridge: BridgeHost,
  { player, targetOf }: PlayerNeeds,
  mainWindow: () => Window | undefined,
) {
  const attachment = (id: unknown) => requireId(id, 'Invalid game preview attachment')
  handleForProject(bridge, 'brivalto:attach-web-game-preview', (projectId, id, url, layout) => {
    // Asked at each call, because the main window can be absent or replaced between two of them.
    const window = mainWindow()
    if (!window) throw new Error(INVALID_SOURCE)
    if (!validRouteId(id) || typeof url !== 'string' || url.length > 4000)
      throw new Error('Invalid game preview target')
    return player.attach(
      projectId,
      { id, window, url, layout: requirePreviewLayout(layout) },
      targetOf(projectId),
    )
  })
  handleForProject(bridge, 'brivalto:layout-web-game-preview', (projectId, id, layout) =>
    player.layout(projectId, attachment(id), requirePreviewLayout(layout)),
  )
  handleForProject(bridge, 'brivalto:detach-web-game-preview', (projectId, id) =>
    player.detach(projectId, attachment(id)),
  )
  handleForProject(bridge, 'brivalto:capture-web-game-preview', (projectId) => player.capture(projectId))
}

export function recordingHandlers(bridge: BridgeHost, recordings: PersonRecordings, recorder: GameRecorder) {
  handleForProject(bridge, 'brivalto:start-game-recording', (projectId) =>
    recordings.startGameRecording(projectId),
  )
  // Stopping goes straight to the recorder, while starting, saving and reading the state go
  // through `recordings`.
  handleForProject(bridge, 'brivalto:stop-game-recording', (projectId) => recorder.stop(projectId))
  handleForProject(bridge, 'brivalto:save-game-recording', (projectId) =>
    recordings.saveGameRecording(projectId),
  )
  handleForProject(bridge, 'brivalto:game-recording-state', (projectId) => recordings.state(projectId))
}

export function communityHandlers(
  bridge: BridgeHost,
  community: CommunityGameWindows,
  mainWindow: () => Window | undefined,
) {
  bridge.handle(
    'brivalto:community-game-window',
    'Invalid game window source',
    async (action, id, url, title) => {
      // Needed for every action, so it is checked first. The address and title go on as they came,
      // because `CommunityGameWindows.open` checks both itself.
      const gameId = requireId(id, 'Invalid game')
      if (action === 'isOpen') return community.isOpen(gameId)
      // Waits for the game's first load when this opens the window, so a failed load reaches the
      // caller. The main window is passed along for the new window's scale.
      if (action === 'open') await community.open(gameId, url, title, mainWindow())
      else if (action === 'close') await community.close(gameId)
      else throw new Error('Invalid game window action')
      // After `close` this doesn't promise that the window is gone: one with a frame has only been
      // asked to close.
      return true
    },
  )
}

export function playtestHandlers(bridge: BridgeHost, playtests: DesktopPlaytestDriver) {
  // One text serves both refusals, the channel's own and that of a value that isn't a boolean.
  const invalidVisibility = 'Invalid Agent playtest visibility'
  bridge.handle('brivalto:agent-playtest-state', 'Invalid Agent playtest source', () =>
    playtests.watchState(),
  )
  bridge.handle('brivalto:set-agent-playtest-visible', invalidVisibility, (visible) => {
    if (typeof visible !== 'boolean') throw new Error(invalidVisibility)
    return playtests.setVisible(visible)
  })
}
