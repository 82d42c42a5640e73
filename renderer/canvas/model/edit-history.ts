/** Changes that follow each other faster than this undo as one step. */
const BURST_PAUSE = 450

/** What to put in the place of `from`. */
interface Step<Content> {
  from: Content
  to: Content
}

interface HistoryRules<Content> {
  maxSteps: number
  isSame: (one: Content, other: Content) => boolean
  /** Does to `current` what leads from `from` to `to`. Gives `undefined` where that can't be done any more. */
  replay: (step: Step<Content>, current: Content) => Content | undefined
}

/**
 * Undo and redo of one person's changes. A step is replayed on the content as it stands, so that it takes back nothing
 * that others have changed since.
 */
export class EditHistory<Content> {
  readonly #rules: HistoryRules<Content>
  #undo: readonly Step<Content>[] = []
  #redo: readonly Step<Content>[] = []
  #burstEnd = 0

  constructor(rules: HistoryRules<Content>) {
    this.#rules = rules
  }

  get canUndo(): boolean {
    return this.#undo.length > 0
  }

  get canRedo(): boolean {
    return this.#redo.length > 0
  }

  record(before: Content, after: Content) {
    const { isSame, maxSteps } = this.#rules
    if (isSame(before, after)) return
    const last = this.#undo.at(-1)
    const joins = last && Date.now() < this.#burstEnd && isSame(last.from, before)
    const steps = joins ? this.#undo.slice(0, -1) : this.#undo
    this.#undo = [...steps, { from: after, to: joins ? last.to : before }].slice(-maxSteps)
    this.#redo = []
    this.#burstEnd = Date.now() + BURST_PAUSE
  }

  /** Ends the burst, so that the next change is a step of its own. */
  commit() {
    this.#burstEnd = 0
  }

  /** Gives the content to show. */
  undo(current: Content): Content | undefined {
    const moved = this.#move(this.#undo, current)
    this.#undo = moved.rest
    if (moved.step) this.#redo = [...this.#redo, moved.step]
    return moved.step?.from
  }

  redo(current: Content): Content | undefined {
    const moved = this.#move(this.#redo, current)
    this.#redo = moved.rest
    if (moved.step) this.#undo = [...this.#undo, moved.step]
    return moved.step?.from
  }

  /** Passes over the steps that no longer change anything. Its step leads back. */
  #move(steps: readonly Step<Content>[], current: Content) {
    const { isSame, replay } = this.#rules
    this.commit()
    for (let at = steps.length - 1; at >= 0; at--) {
      const step = steps[at]!
      const content = isSame(step.from, current) ? step.to : replay(step, current)
      if (content === undefined || isSame(content, current)) continue
      return { rest: steps.slice(0, at), step: { from: content, to: current } }
    }
    return { rest: [], step: undefined }
  }
}
