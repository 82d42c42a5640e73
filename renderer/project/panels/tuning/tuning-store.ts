/*
 * Holds the tuning panel's view and sends changed values to the service as drafts. A change shows
 * at once as a moved value and waits in a pending set until a request can carry it; the answered
 * state then takes over. Saving first sends what is pending, because the service saves the drafts
 * it has. Each update replaces the view object and tells the listeners.
 */
import {
  gameTuningValue,
  type GameTuningItem,
  type GameTuningState,
  type GameTuningValue,
} from '#shared/preview/game-tuning.ts'
import { errorText } from '../../../client/api-error.ts'

interface TuningRequests {
  read: () => Promise<GameTuningState>
  /** Null goes back to the saved value. */
  draft: (values: Record<string, GameTuningValue | null>) => Promise<GameTuningState>
  save: () => Promise<{ state: GameTuningState; changeId?: string }>
  undo: (changeId: string) => Promise<unknown>
}

interface TuningView {
  state?: GameTuningState
  /** Changed values that the service hasn't confirmed yet. */
  moved: Readonly<Record<string, GameTuningValue>>
  error?: string
  isBusy: boolean
  /** The outcome of the last save. */
  note?: { saved: string; changeId?: string } | 'undone'
}

/** The tuning panel's state. The service keeps the drafts and passes them to the game. */
export class TuningStore {
  #requests: TuningRequests
  #view: TuningView = { moved: {}, isBusy: false }
  #listeners = new Set<() => void>()
  /** Changes that wait for the request in flight. */
  #pending: Record<string, GameTuningValue | null> = {}
  /**
   * Set while drafts are being sent. Callers in that time share this promise.
   */
  #flush: Promise<boolean> | undefined

  constructor(requests: TuningRequests) {
    this.#requests = requests
  }

  readonly getSnapshot = (): TuningView => this.#view

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** States come from answers and events; an older one is dropped. */
  receive(state: GameTuningState) {
    // An equal sequence is accepted, and without a state any from 0 up is.
    if (state.sequence >= (this.#view.state?.sequence ?? 0)) this.#update({ state })
  }

  /** Returns a function that discards the pending answer. */
  load(): () => void {
    let isCurrent = true
    this.#requests.read().then(
      (state) => isCurrent && this.receive(state),
      ({ message }: Error) => isCurrent && this.#update({ error: message }),
    )
    return () => {
      isCurrent = false
    }
  }

  change(id: string, value: GameTuningValue | null) {
    this.#move({ [id]: value })
  }

  revert() {
    // Taken from the rows, so drafts that the service already holds are reverted too, not just
    // values still on their way.
    const changed = tuningRows(this.#view).filter(({ isChanged }) => isChanged)
    this.#move(Object.fromEntries(changed.map(({ item }) => [item.id, null])))
  }

  save() {
    return this.#act(async () => {
      // A failed send has already put its error in the view, so the save stops without another.
      if (!(await this.#send())) return
      const { state, changeId } = await this.#requests.save()
      this.receive(state)
      this.#update({ note: { saved: state.file ?? '', changeId } })
    })
  }

  undo(changeId: string) {
    return this.#act(async () => {
      await this.#requests.undo(changeId)
      // The answer to the undo isn't used, so the state is read anew.
      this.receive(await this.#requests.read())
      this.#update({ note: 'undone' })
    })
  }

  #move(values: Record<string, GameTuningValue | null>) {
    Object.assign(this.#pending, values)
    // Null removes an entry, so the row shows the service's value until the draft is answered.
    const moved = Object.entries({ ...this.#view.moved, ...values })
    this.#update({
      note: undefined,
      moved: Object.fromEntries(moved.filter((move): move is [string, GameTuningValue] => move[1] !== null)),
    })
    void this.#send()
  }

  /** One request at a time, each carrying all changes made meanwhile. Resolves to whether the service has them all. */
  #send(): Promise<boolean> {
    return (this.#flush ??= this.#sendPending().finally(() => {
      this.#flush = undefined
    }))
  }

  async #sendPending() {
    if (Object.keys(this.#pending).length === 0) return true
    try {
      while (Object.keys(this.#pending).length > 0) {
        // Taken out before the wait, so later changes collect in a new object. If a slider passes
        // 430, 440 and 450 while 430 is being sent, the next request carries just 450.
        const values = this.#pending
        this.#pending = {}
        this.receive(await this.#requests.draft(values))
      }
      // Cleared only when nothing is pending; earlier, a slider could jump back to an older
      // answer.
      this.#update({ moved: {}, error: undefined })
      return true
    } catch (error) {
      // A failure drops the unsent changes, and the rows return to the last received state.
      this.#pending = {}
      this.#update({ moved: {}, error: errorText(error) })
      return false
    }
  }

  async #act(action: () => Promise<void>) {
    this.#update({ isBusy: true, error: undefined })
    try {
      await action()
    } catch (error) {
      this.#update({ error: errorText(error) })
    }
    this.#update({ isBusy: false })
  }

  #update(change: Partial<TuningView>) {
    this.#view = { ...this.#view, ...change }
    for (const listener of this.#listeners) listener()
  }
}

export interface TuningRow {
  item: GameTuningItem
  value: GameTuningValue
  isChanged: boolean
}

export function tuningRows({ state, moved }: Pick<TuningView, 'state' | 'moved'>): TuningRow[] {
  if (!state || state.error) return []
  return state.values.map((item) => {
    // A moved false is kept, since only a missing entry falls through to the state.
    const value = moved[item.id] ?? gameTuningValue(state, item)
    return { item, value, isChanged: value !== item.value }
  })
}
