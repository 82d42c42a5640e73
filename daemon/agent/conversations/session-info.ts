import type { FileEntry, SessionMessageEntry } from '@earendil-works/pi-coding-agent'
import { parseUserPrompt, sentText } from '../messages/wire-prompt.ts'

/** Stands for the first message of a conversation that has none. */
export const NO_MESSAGES = '(no messages)'

export interface SessionInfo {
  path: string
  id: string
  name: string | undefined
  created: string
  /** The latest activity. */
  modified: string
  /** The messages of every role and branch. */
  messageCount: number
  /** What the person wrote first, without the context that the agent got with it. */
  firstMessage: string
}

/** Gathers what a conversation list shows from a session file's entries, in their order. */
export class SessionInfoReader {
  #first: FileEntry | undefined
  #name: string | undefined
  #messageCount = 0
  #firstMessage = ''
  #latest = Number.NEGATIVE_INFINITY

  /** A damaged line arrives as `undefined`. A file that doesn't begin with a header is not a session. */
  read(entry: FileEntry | undefined) {
    if (!entry) return
    this.#first ??= entry
    if (entry.type === 'session_info') this.#name = entry.name?.trim()
    if (entry.type === 'message') this.#readMessage(entry)
  }

  /** Counts a tool result without parsing it. */
  countMessage() {
    this.#messageCount++
  }

  info(path: string, fileTime: Date): SessionInfo | undefined {
    const header = this.#first
    if (header?.type !== 'session') return undefined
    const headerTime = Date.parse(header.timestamp)
    const started = Number.isNaN(headerTime) ? fileTime.getTime() : headerTime
    // A new branch is recent, although the messages copied into it are old.
    const isBranch = header.parentSession !== undefined && !Number.isNaN(headerTime)
    const latest = isBranch ? Math.max(this.#latest, headerTime) : this.#latest
    return {
      path,
      id: header.id,
      name: this.#name || undefined,
      created: new Date(started).toISOString(),
      modified: new Date(Number.isFinite(latest) ? latest : started).toISOString(),
      messageCount: this.#messageCount,
      firstMessage: this.#firstMessage || NO_MESSAGES,
    }
  }

  #readMessage(entry: SessionMessageEntry) {
    this.#messageCount++
    const { message } = entry
    if (message.role !== 'user' && message.role !== 'assistant') return
    const sent = Number.isFinite(message.timestamp) ? message.timestamp : entry.timestamp
    const time = new Date(sent).getTime() // NaN for an invalid timestamp
    if (time > this.#latest) this.#latest = time
    if (message.role === 'user') this.#firstMessage ||= parseUserPrompt(sentText(message.content)).text.trim()
  }
}
