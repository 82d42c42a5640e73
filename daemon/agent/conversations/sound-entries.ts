import type { FileEntry, SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import { record } from '../messages/json-values.ts'

// A crash, a full disk or a manual copy can leave invalid lines in a session file, and entries whose parent is gone.
// The rest of the conversation is still shown, and still sent to the agent.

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
 * Re-parents an entry whose parent is missing to the previous entry; otherwise one damaged line would hide everything
 * before it. Duplicate entries are dropped.
 */
export function linkEntries(entries: readonly SessionEntry[]): SessionEntry[] {
  const linked = new Map<string, SessionEntry>()
  let last: string | null = null
  for (const entry of entries) {
    if (typeof entry.id !== 'string') continue
    const first = linked.get(entry.id)
    if (first) {
      entry.parentId = first.parentId // the framework follows the duplicate, and would loop forever
      continue
    }
    if (entry.parentId !== null && !linked.has(entry.parentId)) entry.parentId = last
    linked.set(entry.id, entry)
    last = entry.id
  }
  return [...linked.values()]
}

/**
 * Repairs the loaded entries so that an agent continues from the last valid one with the full history. The file is not
 * changed.
 */
export function mendSession(session: SessionManager): SessionManager {
  const last = linkEntries(session.getEntries().filter(isSoundEntry) as SessionEntry[]).at(-1)
  if (!last) session.resetLeaf()
  else if (last.id !== session.getLeafId()) session.branch(last.id)
  return session
}
