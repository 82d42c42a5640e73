import type { LimitResume } from '#shared/agent/conversation-view.ts'
import { limitResumeAt, type UsageLimit } from '#shared/agent/limit-resume.ts'
import { conversationKey } from '../conversation-key.ts'

/** The longest interval between two looks at the clock: a timer stands still while the computer sleeps. */
const CHECK_MS = 30_000

/** A conversation on an outside coding agent, as it is now. */
export interface LimitSnapshot {
  /** Names the agent and its account. */
  account: string
  /** As the account last reported them. */
  limits?: UsageLimit[]
  /** The person lets this agent continue by itself. */
  enabled: boolean
  projectBusy: boolean
  /** Sends the continuation. */
  send(): void
}

interface Schedule {
  projectId: string
  conversationId: string
  failedAt: number
  /** The person began to write a message. */
  skipped: boolean
  account?: string
  at?: number
  timer?: NodeJS.Timeout
}

interface LimitContinuationsOptions {
  /** `undefined` when the conversation is gone or can't continue by itself. */
  lookup(projectId: string, conversationId: string): Promise<LimitSnapshot | undefined>
  warn(message: string, error: unknown): void
}

/** Continues turns that a usage limit stopped, once the limit has reset, while the application is open. */
export class LimitContinuations {
  readonly #options: LimitContinuationsOptions
  readonly #schedules = new Map<string, Schedule>()

  constructor(options: LimitContinuationsOptions) {
    this.#options = options
  }

  /** Any change of a conversation's state cancels its schedule; reaching a limit starts a new one. */
  changed(projectId: string, conversationId: string, limitReached: boolean) {
    const key = conversationKey(projectId, conversationId)
    this.#end(key)
    if (!limitReached) return
    const schedule = { projectId, conversationId, failedAt: Date.now(), skipped: false }
    this.#schedules.set(key, schedule)
    this.#settleSoon(schedule)
  }

  /** Re-checks the schedules: the limits that explain a failure may be reported after it. */
  limitsReported() {
    for (const schedule of this.#schedules.values()) if (schedule.at === undefined) this.#settleSoon(schedule)
  }

  async status(projectId: string, conversationId: string): Promise<LimitResume | undefined> {
    const schedule = this.#schedules.get(conversationKey(projectId, conversationId))
    const snapshot = schedule && (await this.#settle(schedule))
    if (!snapshot || schedule.at === undefined) return undefined
    return { at: schedule.at, state: !snapshot.enabled ? 'off' : schedule.skipped ? 'skipped' : 'armed' }
  }

  skip(projectId: string, conversationId: string) {
    const schedule = this.#schedules.get(conversationKey(projectId, conversationId))
    if (schedule) schedule.skipped = true
  }

  close() {
    for (const key of this.#schedules.keys()) this.#end(key)
  }

  #settleSoon(schedule: Schedule) {
    this.#settle(schedule).catch((error: unknown) => {
      this.#options.warn('Could not schedule the continue after a usage limit', error)
    })
  }

  async #settle(schedule: Schedule): Promise<LimitSnapshot | undefined> {
    const snapshot = await this.#look(schedule)
    if (!snapshot) return undefined
    schedule.at ??= limitResumeAt(snapshot.limits ?? [], schedule.failedAt)
    if (schedule.at !== undefined && !schedule.timer) this.#wait(schedule, schedule.at - Date.now())
    return snapshot
  }

  /** Looks the conversation up. Cancels the schedule when it is gone or uses another account. */
  async #look(schedule: Schedule): Promise<LimitSnapshot | undefined> {
    const { projectId, conversationId } = schedule
    const snapshot = await this.#options.lookup(projectId, conversationId)
    const key = conversationKey(projectId, conversationId)
    if (this.#schedules.get(key) !== schedule) return undefined
    if (!snapshot || snapshot.account !== (schedule.account ?? snapshot.account)) {
      this.#end(key)
      return undefined
    }
    schedule.account = snapshot.account
    return snapshot
  }

  #wait(schedule: Schedule, milliseconds: number) {
    schedule.timer = setTimeout(
      () => {
        this.#continue(schedule).catch((error: unknown) => {
          schedule.timer = undefined // the next check tries again
          this.#options.warn('Could not continue after a usage limit', error)
        })
      },
      Math.min(milliseconds, CHECK_MS),
    )
    schedule.timer.unref()
  }

  async #continue(schedule: Schedule) {
    const left = (schedule.at ?? 0) - Date.now()
    if (left > 0) return this.#wait(schedule, left)
    const snapshot = await this.#look(schedule)
    if (!snapshot) return
    const willSend = snapshot.enabled && !schedule.skipped
    if (willSend && snapshot.projectBusy) return this.#wait(schedule, CHECK_MS)
    this.#end(conversationKey(schedule.projectId, schedule.conversationId))
    if (willSend) snapshot.send()
  }

  #end(key: string) {
    clearTimeout(this.#schedules.get(key)?.timer)
    this.#schedules.delete(key)
  }
}
