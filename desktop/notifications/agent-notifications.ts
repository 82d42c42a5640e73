/*
 * Turns the service's notices into system notifications and two published counts, of waiting
 * conversations and of unread results. A poll asks for what came after the last sequence number:
 * news of the known epoch is announced, while a new epoch only sets the starting point and clears
 * what was shown. The page's waiting list then closes notifications whose request is gone. The
 * interface supplies the view, focus, read results and preferences. Shown, unread and seen entries
 * share one conversation key, so a newer notification replaces the conversation's earlier one.
 */
import type { AgentNotice, AgentNoticePage, WaitingRequest } from '#shared/agent/agent-notices.ts'
import {
  DEFAULT_AGENT_NOTIFICATION_PREFERENCES,
  type AgentNotificationPreferences,
  type AgentNotificationTarget,
  type AgentResultRead,
} from '#shared/agent/agent-notifications.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { NotificationPermissionStatus } from '#shared/desktop/bridge.ts'

const POLL_MS = 2000

export interface AgentNotificationHost {
  /** `undefined` or a failure means no news this time. */
  notices(after: number): Promise<AgentNoticePage | undefined>
  /** Whether the main window is in front. */
  focused(): boolean
  permission(): Promise<NotificationPermissionStatus>
  /** `undefined` when the system has no notifications. */
  show(content: { title: string; body: string }, onClick: () => void): { close(): void } | undefined
  showWaiting(count: number, description: string): void
  showUnread(count: number, description: string): void
  requestAttention(): void
  log(message: string): void
  open(target: AgentNotificationTarget): void
}

/**
 * Polls the service's notices. A request is notified unless the person is looking at that very conversation; a result
 * only while the window isn't in front.
 */
export class AgentNotifications {
  #host: AgentNotificationHost
  #pollMs: number
  /**
   * Also the identity of the current run: each `start` makes a new object, by which a loop can
   * tell that it has been stopped or replaced.
   */
  #polling: { timer?: NodeJS.Timeout } | undefined
  #epoch: string | undefined
  #after = 0
  #view: AgentNotificationTarget | null = null
  #preferences = DEFAULT_AGENT_NOTIFICATION_PREFERENCES
  /** By conversation. */
  #shown = new Map<string, { close(): void; waitingId: string | undefined }>()
  /** The event id of each conversation's newest unread result. */
  #unread = new Map<string, number>()
  /** The highest event id seen, by epoch and conversation: the interface may learn of a new epoch before the poll does. */
  #seen = new Map<string, Map<string, number>>()
  /**
   * The counts last given to the host, so that it is called only when one changes.
   */
  #published = { waiting: 0, unread: 0 }

  constructor(host: AgentNotificationHost, pollMs = POLL_MS) {
    this.#host = host
    this.#pollMs = pollMs
  }

  start() {
    if (this.#polling) return
    const polling: { timer?: NodeJS.Timeout } = (this.#polling = {})
    const next = async () => {
      await this.poll().catch((error) => this.#host.log(`The notice poll failed: ${errorMessage(error)}`))
      // Scheduled only after the poll has ended, so a slow poll delays the next one instead of
      // overlapping it. The comparison ends a loop whose poll was still running when `stop` was
      // called, even if `start` has followed since.
      if (this.#polling === polling) polling.timer = setTimeout(() => void next(), this.#pollMs)
    }
    void next()
  }

  stop() {
    clearTimeout(this.#polling?.timer)
    this.#polling = undefined
  }

  async poll() {
    const page = await this.#host.notices(this.#after).catch(() => undefined)
    if (!page) return
    // `#epoch` is undefined at first, so the first page begins an epoch and announces nothing.
    if (page.epoch === this.#epoch) await this.#announceNews(page)
    else this.#beginEpoch(page)
    this.#synchronizeWaiting(page.waiting)
  }

  setView(view: AgentNotificationTarget | null) {
    this.#view = view
    this.focusChanged()
  }

  focusChanged() {
    if (this.#view && this.#host.focused()) this.#close(conversationKey(this.#view))
  }

  markResultRead(result: AgentResultRead) {
    const key = conversationKey(result)
    const seen = this.#seen.get(result.epoch) ?? new Map<string, number>()
    // The mark only rises: a repeated or late report of an older result changes nothing.
    if (result.eventId <= (seen.get(key) ?? 0)) return
    this.#seen.set(result.epoch, seen.set(key, result.eventId))
    // If result 7 is unread and 5 was read, 7 stays unread. `Infinity` makes a conversation
    // without an unread result return here too.
    if (result.epoch !== this.#epoch || (this.#unread.get(key) ?? Infinity) > result.eventId) return
    this.#unread.delete(key)
    this.#publishUnread()
  }

  setPreferences(preferences: AgentNotificationPreferences) {
    this.#preferences = preferences
    if (preferences.enabled) return
    // Unread results are forgotten for good, while the waiting count comes back with the first
    // poll after notifications are turned on again.
    this.#clear()
    this.#publishWaiting(0)
  }

  /** What the service recorded before anybody listened is not news. */
  #beginEpoch({ epoch, latestSeq }: AgentNoticePage) {
    this.#epoch = epoch
    this.#after = latestSeq
    // Keeps what the interface already reported as read in the new epoch and drops the marks of
    // other epochs, whose event ids can't be compared with these.
    this.#seen = new Map([...this.#seen].filter(([seenIn]) => seenIn === epoch))
    this.#clear()
  }

  async #announceNews({ notices, latestSeq, waiting }: AgentNoticePage) {
    // A request that is no longer in the page's waiting list was settled before this poll, so its
    // notice is skipped.
    const isStillOpen = ({ waitingId }: AgentNotice) =>
      !waitingId || waiting.some(({ id }) => id === waitingId)
    const news = notices.filter((notice) => notice.seq > this.#after && isStillOpen(notice))
    // Moved on in the same step as the filter, before anything is awaited, so that an overlapping
    // poll can't announce these notices again.
    this.#after = Math.max(this.#after, latestSeq)
    const asks = news.length > 0 && this.#preferences.enabled
    // Asked once for the whole page, and only if there is something to show. A failed query gives
    // `undefined`, which doesn't count as denied, so the notices are still tried.
    const permission = asks ? await this.#host.permission().catch(() => undefined) : undefined
    for (const notice of news) this.#announce(notice, permission)
  }

  #announce(notice: AgentNotice, permission: NotificationPermissionStatus | undefined) {
    const { seq, kind, projectId, conversationId, resultEventId, waitingId } = notice
    const log = (outcome: string) =>
      this.#host.log(`Agent notice ${seq} (${kind}, project ${projectId}) ${outcome}`)
    const { enabled, text } = this.#preferences
    if (!enabled) return log('not shown: notifications are off')
    // The system would drop it silently, and still report it as shown.
    if (permission === 'denied') log('not shown: the system blocks notifications')

    const key = conversationKey(notice)
    const focused = this.#host.focused()
    const isWaiting = kind === 'approval' || kind === 'question'
    if (!isWaiting && resultEventId !== undefined) {
      // With result 5 seen and 7 unread, a notice for 6 is old: only a result above both marks
      // goes on.
      const known = Math.max(this.#seen.get(this.#epoch!)?.get(key) ?? 0, this.#unread.get(key) ?? 0)
      if (resultEventId <= known) return
      if (!focused) this.#unread.set(key, resultEventId)
      this.#publishUnread()
    }
    // Returns only now, because the unread count above has to rise even when the system blocks
    // notifications.
    if (permission === 'denied') return
    const isViewed = this.#view !== null && conversationKey(this.#view) === key
    if (focused && (!isWaiting || isViewed)) return log('not shown: the window is in front')

    // Closed before the new one is stored under the same key; otherwise the handle of the earlier
    // notification would be lost and nothing could close it.
    this.#close(key)
    const notification = this.#host.show(
      { title: notice.projectName || text.fallbackTitle, body: text[kind] },
      () => {
        this.#shown.delete(key)
        this.#host.open({ projectId, conversationId })
      },
    )
    if (!notification) return log('not shown: notifications are not supported')
    log('sent to the system')
    this.#shown.set(key, { close: () => notification.close(), waitingId })
    if (isWaiting && !focused) this.#host.requestAttention()
  }

  #synchronizeWaiting(waiting: WaitingRequest[]) {
    for (const [key, { waitingId }] of this.#shown) {
      // Notifications without a `waitingId` stay until their conversation is viewed or everything
      // is cleared. Deleting the current entry while iterating over a `Map` is allowed.
      if (waitingId && !waiting.some(({ id }) => id === waitingId)) this.#close(key)
    }
    // Counts conversations, not requests: two requests waiting in one conversation give 1.
    this.#publishWaiting(this.#preferences.enabled ? new Set(waiting.map(conversationKey)).size : 0)
  }

  #clear() {
    for (const key of this.#shown.keys()) this.#close(key)
    this.#unread.clear()
    this.#publishUnread()
  }

  #close(key: string) {
    this.#shown.get(key)?.close()
    this.#shown.delete(key)
  }

  #publishWaiting(count: number) {
    if (count === this.#published.waiting) return
    this.#published.waiting = count
    this.#host.showWaiting(count, this.#preferences.text.waiting)
  }

  #publishUnread() {
    if (this.#unread.size === this.#published.unread) return
    this.#published.unread = this.#unread.size
    this.#host.showUnread(this.#unread.size, this.#preferences.text.unread)
  }
}

function conversationKey({ projectId, conversationId }: AgentNotificationTarget) {
  return `${projectId}:${conversationId}`
}
