import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import type { ReadableSession } from './session-view.ts'

/** Stands for the first message of a conversation that has none. */
export const NO_MESSAGES = '(no messages)'

export interface SessionInfo {
  path: string
  id: string
  name: string | undefined
  created: string
  /** The latest activity. */
  modified: string
  /** Of every role and branch. */
  messageCount: number
  firstMessage: string
}

/** What a conversation list shows of a session. */
export function sessionInfo(session: ReadableSession, path: string, fileTime: Date): SessionInfo {
  const header = session.getHeader()
  const headerTime = Date.parse(header?.timestamp ?? '')
  const messages = session.getEntries().filter((entry) => entry.type === 'message')

  let latest = Number.NEGATIVE_INFINITY
  let firstMessage = ''
  for (const entry of messages) {
    const { role } = entry.message
    if (role !== 'user' && role !== 'assistant') continue
    const time = entryMessageTime(entry)
    if (time !== undefined) latest = Math.max(latest, time)
    if (role === 'user') firstMessage ||= spacedText(entry.message.content)
  }
  // A new branch is recent, although the messages copied into it are old.
  if (header?.parentSession !== undefined && !Number.isNaN(headerTime)) latest = Math.max(latest, headerTime)

  const fallback = Number.isNaN(headerTime) ? fileTime.getTime() : headerTime
  return {
    path,
    id: session.getSessionId(),
    name: session.getSessionName(),
    created: new Date(fallback).toISOString(),
    modified: new Date(Number.isFinite(latest) ? latest : fallback).toISOString(),
    messageCount: messages.length,
    firstMessage: firstMessage || NO_MESSAGES,
  }
}

function entryMessageTime(entry: SessionEntry & { type: 'message' }): number | undefined {
  const { timestamp } = entry.message as { timestamp?: unknown }
  const time = typeof timestamp === 'number' ? timestamp : Date.parse(entry.timestamp)
  return Number.isFinite(time) ? time : undefined
}

function spacedText(content: string | readonly { type: string; text?: string }[]): string {
  if (typeof content === 'string') return content
  return content
    .filter(({ type }) => type === 'text')
    .map(({ text = '' }) => text)
    .join(' ')
}
