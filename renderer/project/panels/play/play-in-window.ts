import { errorMessage } from '#shared/core/error-message.ts'
import type { GamePlayer, GamePlayerState, GameWindowRequest } from '#shared/desktop/bridge.ts'
import { errorText } from '../../../client/api-error.ts'

export interface PlayInWindowState extends GamePlayerState {
  /** The player hasn't reported yet whether a window is open. */
  checking: boolean
  /** The person's last action is under way. */
  pending: boolean
  /** The window is one that the browser opened. */
  isPopup: boolean
}

/** The browser's own player knows at once whether a window is open. */
type Player = GamePlayer & { isOpen?: (projectId: string) => boolean }

/** How the players report that the person closed the window, or stopped the game, before it had loaded. */
const ENDED_BY_PERSON = [
  'Game launch was cancelled.',
  'The game window was closed.',
  'Preview start superseded or cancelled',
]

/** One project's game in a window of its own. */
export class PlayInWindow {
  #projectId: string
  #player: Player
  #state: PlayInWindowState
  #listeners = new Set<() => void>()
  /** Counts the player's pushed updates, so that a reply requested before one is discarded. */
  #news = 0
  #seenRevision: { value: number | undefined } | undefined

  constructor(projectId: string, player: Player) {
    this.#projectId = projectId
    this.#player = player
    this.#state = {
      projectId,
      open: player.isOpen?.(projectId) ?? false,
      checking: !player.isOpen,
      pending: false,
      isPopup: player.isOpen !== undefined,
    }
  }

  readonly getSnapshot = (): PlayInWindowState => this.#state

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Follows the window until the returned function is called. */
  follow(): () => void {
    const stop = this.#player.onState((state) => {
      if (state.projectId !== this.#projectId) return
      this.#news += 1
      this.#update({ ...state, checking: false })
    })
    this.#read().catch((error: Error) => this.#update({ error: error.message, checking: false }))
    return stop
  }

  play(request: GameWindowRequest) {
    return this.#act(() => this.#player.open(this.#projectId, request))
  }

  reload() {
    return this.#act(() => this.#player.refresh(this.#projectId, true))
  }

  close() {
    return this.#player.close(this.#projectId)
  }

  /** Points an open window at the game's current address, and reloads it when the game was restarted. */
  followGame(revision: number | undefined) {
    const reload = this.#seenRevision !== undefined && this.#seenRevision.value !== revision
    this.#seenRevision = { value: revision }
    this.#player.refresh(this.#projectId, reload).catch((error: unknown) => this.#failed(error))
  }

  async #act(action: () => Promise<unknown>) {
    if (this.#state.pending) return
    this.#update({ pending: true, error: undefined })
    try {
      await action()
      await this.#read()
    } catch (error) {
      this.#failed(error)
    }
    this.#update({ pending: false })
  }

  async #read() {
    const news = this.#news
    const state = await this.#player.state(this.#projectId)
    if (news === this.#news) this.#update({ ...state, checking: false })
  }

  #failed(error: unknown) {
    if (!ENDED_BY_PERSON.includes(errorMessage(error))) this.#update({ error: errorText(error) })
  }

  #update(change: Partial<PlayInWindowState>) {
    this.#state = { ...this.#state, ...change }
    for (const listener of this.#listeners) listener()
  }
}
