import { isRecord } from '#shared/core/record.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import { GenerationShutdown, mediaTaskJournal, type MediaTaskJournal } from './media-task-journal/index.ts'
import { fitsAsJson, hashJson } from './media-task-journal/record.ts'

const MAX_VALUE_BYTES = 16 * 1024

/** Must answer exactly `true` (still valid) or `false` (confirmed expired). The signal is the shutdown's. */
type Validate<Value> = (previous: Value, signal: AbortSignal) => Promise<unknown>
/** Records its paid steps through the journal's `submit`. The signal is the shutdown's. */
type Create<Value> = (journal: MediaTaskJournal, signal: AbortSignal) => Promise<Value>

/** Paid work that many jobs need first, such as a character's rig: created once for a scope, and kept over restarts. */
export class MediaTaskReuse {
  #directory: string
  #running = new Map<string, Promise<unknown>>()
  #shutdown = new AbortController()

  constructor(directory: string) {
    this.#directory = directory
  }

  /** `waiter` ends only this caller's wait: the work goes on for the others, and its value is recorded. */
  async use<Value>(
    scope: unknown,
    validate: Validate<Value>,
    create: Create<Value>,
    waiter?: AbortSignal,
  ): Promise<Value> {
    waiter?.throwIfAborted()
    this.#shutdown.signal.throwIfAborted()
    const normalized = withSortedFields(scope)
    const key = hashJson(normalized)
    let work = this.#running.get(key)
    if (!work) {
      work = this.#obtain({ key, scope: normalized, validate, create }).finally(() =>
        this.#running.delete(key),
      )
      this.#running.set(key, work)
    }
    return structuredClone(await (waiter ? untilAborted(work, waiter) : work)) as Value
  }

  async close(): Promise<void> {
    this.#shutdown.abort(new GenerationShutdown())
    await Promise.allSettled(this.#running.values())
  }

  async #obtain<Value>(task: {
    key: string
    scope: unknown
    validate: Validate<Value>
    create: Create<Value>
  }) {
    for (;;) {
      const journal = mediaTaskJournal(this.#directory, task.key)
      try {
        const start = await journal.begin(task.scope)
        if (start.state === 'new') return await this.#create(journal, task.create)
        if (start.state !== 'done')
          throw new Error(
            'The shared paid task cannot safely be recreated; check the provider before retrying',
          )
        if (await this.#isValid(start.outputs as Value, task.validate)) return start.outputs
        // Cleared under the lease, so that nobody removes a newer value on a stale view of the expiry.
        await journal.clear()
      } finally {
        await journal.settled()
        journal.release()
      }
    }
  }

  async #isValid<Value>(saved: Value, validate: Validate<Value>): Promise<boolean> {
    const { signal } = this.#shutdown
    const verdict = await validate(structuredClone(saved), signal)
    signal.throwIfAborted()
    if (typeof verdict !== 'boolean') throw new Error('Shared task validation must confirm valid or expired')
    return verdict
  }

  async #create<Value>(journal: MediaTaskJournal, create: Create<Value>): Promise<Value> {
    try {
      const value = await create(journal, this.#shutdown.signal)
      if (!fitsAsJson(value, MAX_VALUE_BYTES)) throw new Error('Shared task value must fit in 16 KB of JSON')
      await journal.finish(value)
      return value
    } catch (error) {
      await journal.settled() // a step that is still queued may yet be paid for
      if (!journal.hasSubmissions()) await journal.clear()
      throw error
    }
  }
}

/** The order of an object's fields carries no meaning; an array's may. */
function withSortedFields(scope: unknown): unknown {
  const sorted = (_name: string, value: unknown) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value
  return JSON.parse(JSON.stringify(scope, sorted))
}
