/*
 * Keeps the running web games, one per project id, and moves each between a panel of the editor
 * and a Play window. Attaching and opening look up the project's `Game` and start one when there
 * is none; the other calls work only on a game that already runs. Games report back through the
 * callbacks set up in `#start`, and the resulting state goes out by `onState`. Filters sit in a
 * map of their own, which the games read through such a callback. A game leaves the map only
 * through its own end callback, so ending it is the way to remove it.
 */
import type { GamePlayerState, GameWindowRequest, NativeViewLayout } from '#shared/desktop/bridge.ts'
import type { PreviewColorFilter } from '#shared/preview/preview-filter.ts'
import { previewPagePath } from '#shared/preview/preview-page.ts'
import { webGamePlayerUrl } from '#shared/preview/web-game-player-url.ts'
import type { Window } from '../../platform/window.ts'
import { Game, UNAVAILABLE, type Filming, type GameOptions, type ResolveTarget } from './game.ts'

const CAPTURE_JPEG_QUALITY = 90

interface PlayerOptions extends Pick<GameOptions, 'windows' | 'os' | 'hostUrl' | 'labels' | 'openInBrowser'> {
  onState(state: GamePlayerState): void
  onRecordShortcut(projectId: string): void
}

interface Attaching {
  id: string
  window: Window
  url: string
  layout: NativeViewLayout
}

/** The running game of each project. After every wait, an operation goes on only while its game hasn't ended. */
export class WebGamePlayerWindows {
  #options: PlayerOptions
  #games = new Map<string, Game>()
  /** Apart from the games, so that a filter chosen earlier applies when its game starts. */
  #filters = new Map<string, PreviewColorFilter>()

  constructor(options: PlayerOptions) {
    this.#options = options
  }

  state(projectId: string): GamePlayerState {
    const game = this.#games.get(projectId)
    return { projectId, open: game?.isInWindow ?? false, client: game?.client, error: game?.error }
  }

  /** Shows the game in the panel, starting it if need be. */
  async attach(projectId: string, { id, window, url, layout }: Attaching, resolve: ResolveTarget) {
    const requestedPath = previewPagePath(url)
    const game = this.#games.get(projectId) ?? this.#start(projectId, url, resolve)
    // Worked out before the panel is replaced below. Only the same attachment asking for another
    // page counts as a navigation: panel `a` going from `/one` to `/two` does, while a panel with
    // a new id takes the game over on the page where it is.
    const hasChanged = game.panel?.id === id && game.panel.requestedPath !== requestedPath
    const panel = { id, window, requestedPath, ...layout }
    // Compares the object itself, not the id, so a later attach stops this one after its next wait
    // even if both have the same id. `layout` changes the panel in place for that reason: a resize
    // must not call off an attach.
    const isCurrent = () => !game.hasEnded && game.panel === panel
    game.panel = panel
    game.place()
    await game.ready
    if (!isCurrent()) return

    if (new URL(url).origin !== game.origin) {
      const target = await resolve()
      if (!isCurrent()) return
      webGamePlayerUrl(target.url, url) // throws for a page of another server
      await game.navigate(target.url, hasChanged ? requestedPath : game.path)
    } else if (hasChanged && game.path !== requestedPath) {
      await game.navigate(game.origin, requestedPath)
    }
    game.place()
    this.#publish(projectId)
  }

  layout(projectId: string, attachmentId: string, layout: NativeViewLayout) {
    const game = this.#games.get(projectId)
    // A late call from a panel that has since been replaced carries the old id and changes
    // nothing.
    if (game?.panel?.id !== attachmentId) return
    Object.assign(game.panel, layout)
    game.place()
  }

  detach(projectId: string, attachmentId: string) {
    const game = this.#games.get(projectId)
    if (game?.panel?.id !== attachmentId) return
    game.panel = undefined
    // Losing its panel ends a game unless its Play window still shows it.
    if (game.isInWindow) game.place()
    else game.end()
  }

  /** Moves the game into its Play window. A game that runs keeps its page. */
  async open(projectId: string, { path, viewport }: GameWindowRequest, resolve: ResolveTarget) {
    const game = this.#games.get(projectId) ?? this.#start(projectId, path, resolve, viewport)
    await game.openWindow(viewport)
  }

  closeProject(projectId: string) {
    this.#games.get(projectId)?.closeWindow()
  }

  /** Restarts a game that crashed, and follows one whose server has moved. */
  async refresh(projectId: string, resolve: ResolveTarget, reload = false) {
    const game = this.#games.get(projectId)
    // The game is looked up before the wait, so a game that replaces it meanwhile is left alone.
    await game?.settled()
    if (!game || game.hasEnded) return
    const target = await resolve()
    if (game.hasEnded) return
    // A game that runs is loaded again only for another origin: a move from port 5000 to 5001
    // counts, another path on the same server doesn't.
    if (!reload && !game.hasCrashed && new URL(game.url).origin === new URL(target.url).origin) return
    await game.navigate(target.url, game.path)
    this.#publish(projectId)
  }

  /** As shown, with its filter. JPEG, because encoding blocks the shell and a PNG takes seven times as long. */
  async capture(projectId: string) {
    const { contents } = await this.recordingTarget(projectId)
    return await contents.captureJpeg(CAPTURE_JPEG_QUALITY)
  }

  async recordingTarget(projectId: string) {
    const game = this.#games.get(projectId)
    await game?.settled()
    if (!game || game.hasCrashed) throw new Error(UNAVAILABLE)
    return { contents: game.page, title: game.title }
  }

  async setRecording(projectId: string, filming: Filming | undefined) {
    await this.#games.get(projectId)?.setRecording(filming)
  }

  setFilter(projectId: string, filter: PreviewColorFilter | undefined) {
    // The map changes before `applyFilter`, because the game gets its filter by asking the
    // callback from `#start`.
    if (filter) this.#filters.set(projectId, filter)
    else this.#filters.delete(projectId)
    void this.#games.get(projectId)?.applyFilter()
  }

  synchronize() {
    for (const game of this.#games.values()) game.place()
  }

  close() {
    // Ending a game may delete its entry during the loop, which a Map's iterator allows.
    for (const game of this.#games.values()) game.end()
  }

  #start(
    projectId: string,
    address: string,
    resolve: ResolveTarget,
    viewport?: GameWindowRequest['viewport'],
  ) {
    const { windows, os, hostUrl, labels, openInBrowser } = this.#options
    const game = new Game(
      {
        windows,
        os,
        hostUrl,
        labels,
        openInBrowser,
        filter: () => this.#filters.get(projectId),
        onChange: () => this.#publish(projectId),
        onEnd: () => this.#games.delete(projectId),
        onRecordShortcut: () => this.#options.onRecordShortcut(projectId),
      },
      { address, resolve, viewport },
    )
    this.#games.set(projectId, game)
    return game
  }

  #publish(projectId: string) {
    this.#options.onState(this.state(projectId))
  }
}
