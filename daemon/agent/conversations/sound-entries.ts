import type { FileEntry, SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import { record } from '../messages/json-values.ts'

// A crash, a full disk or a copy made by hand leaves lines in a session file that are no entries, and entries whose
// parent is gone. What is left of the conversation is still worth showing, and worth the agent's knowing.

/** Whether a line of a session file holds what its kind of entry must have. */
export function isSoundEntry(value: unknown): value is FileEntry {
  const entry = record(value)
  switch (entry?.type) {
    case 'session':
      return typeof entry.id === 'string'
    case 'session_info':
      return entry.name === undefined || typeof entry.name === 'string'
    case 'message':
      return isSoundMessage(record(entry.message))
    case 'custom_message':
      return hasSoundBlocks(entry)
    case 'context_edit':
      return hasSoundBlocks(record(entry.replacement))
    default:
      return typeof entry?.type === 'string'
  }
}

function isSoundMessage(message: Record<string, unknown> | undefined): boolean {
  if (typeof message?.role !== 'string' || !hasSoundBlocks(message)) return false
  const { role, content, usage } = message
  if (role === 'assistant') return Array.isArray(content) && record(usage) !== undefined
  return role !== 'user' || typeof content === 'string' || Array.isArray(content)
}

function hasSoundBlocks(message: Record<string, unknown> | undefined): boolean {
  return !Array.isArray(message?.content) || message.content.every(isSoundBlock)
}

function isSoundBlock(value: unknown): boolean {
  const block = record(value)
  switch (block?.type) {
    case 'text':
      return typeof block.text === 'string'
    case 'thinking':
      return typeof block.thinking === 'string'
    case 'toolCall':
      return typeof block.id === 'string' && typeof block.name === 'string'
    default:
      return typeof block?.type === 'string'
  }
}

/**
 * Ties every entry to one that stands before it: where the parent is missing, to the last one that is there. Without
 * that, one damaged line would hide all that came before it. Repeated entries are left out.
 */
export function linkEntries(entries: readonly SessionEntry[]): SessionEntry[] {
  const linked = new Map<string, SessionEntry>()
  let last: string | null = null
  for (const entry of entries) {
    if (typeof entry.id !== 'string') continue
    const first = linked.get(entry.id)
    if (first) {
      entry.parentId = first.parentId // the framework follows the repeated one, and would walk in circles
      continue
    }
    if (entry.parentId !== null && !linked.has(entry.parentId)) entry.parentId = last
    linked.set(entry.id, entry)
    last = entry.id
  }
  return [...linked.values()]
}

/** Lets an agent go on from the last sound entry, with all that came before it. The file itself stays as it is. */
export function mendSession(session: SessionManager): SessionManager {
  const last = linkEntries(session.getEntries().filter(isSoundEntry) as SessionEntry[]).at(-1)
  if (!last) session.resetLeaf()
  else if (last.id !== session.getLeafId()) session.branch(last.id)
  return session
}
