/*
 * Turns a thread's items into the user and assistant messages handed out by `recentMessages`. It
 * walks from the newest item back, so that whatever doesn't fit is older than everything kept, and
 * `messageOf` shapes each one for its role.
 */
import type { AgentMessageItem, ThreadItem, UserMessageItem } from '#shared/agent/turns.ts'
import { definedOnly } from '#shared/core/record.ts'
import { textStart } from '#shared/core/text-start.ts'

const MAX_MESSAGES = 200
const MAX_TOTAL_TEXT = 256_000
const MAX_TEXT = 32_000
const MAX_ERROR = 2000

/** The newest messages that fit the limits, oldest first. `truncated` says that anything was left out or cut. */
export function recentMessages(items: readonly ThreadItem[]) {
  const all = items.filter((item) => item.type === 'userMessage' || item.type === 'agentMessage')
  const messages = []
  let budget = MAX_TOTAL_TEXT
  let isCut = false
  for (const item of all.toReversed()) {
    if (messages.length === MAX_MESSAGES || budget === 0) break
    // With twelve texts of 30,000 characters, eight use 240,000 of the budget, the ninth is cut to
    // 16,000, and the loop then stops at 0.
    const length = Math.min(item.text.length, MAX_TEXT, budget)
    budget -= length
    const errorLength = item.type === 'agentMessage' ? (item.error?.message.length ?? 0) : 0
    // Covers only messages that were kept; the final count comparison finds those left out.
    isCut ||= length < item.text.length || errorLength > MAX_ERROR
    messages.push(messageOf(item, textStart(item.text, length)))
  }
  return { messages: messages.reverse(), truncated: isCut || messages.length < all.length }
}

function messageOf(item: UserMessageItem | AgentMessageItem, text: string) {
  const { id, turnId } = item
  if (item.type === 'userMessage') return definedOnly({ id, turnId, role: 'user', text, source: item.source })
  const error =
    item.error && definedOnly({ message: textStart(item.error.message, MAX_ERROR), code: item.error.code })
  return definedOnly({ id, turnId, role: 'assistant', text, status: item.status, error })
}
