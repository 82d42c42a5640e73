import type { AgentMessageItem } from '#shared/agent/turns.ts'
import type { ActiveTurn } from '../agent-manager/active-turn.ts'
import type { LiveItems } from './index.ts'

// A request whose answer broke off is sent again. Of its half answers at most one stands in the turn, the longest, and
// none once an attempt is whole.

/** The request will be sent again. Calls that the answer had begun never run. */
export function keepHalfAnswer(items: LiveItems, turn: ActiveTurn) {
  turn.halfAnswer = []
  for (const item of turn.items.values()) {
    if (item.type === 'agentMessage' && item.error && item.error === turn.lastError)
      turn.halfAnswer.push(item)
    const isCall = item.type === 'dynamicToolCall' || item.type === 'mcpToolCall'
    if (isCall && item.status === 'preparing') items.removeItem(turn, item.id)
  }
}

/** The next attempt shows its own text. */
export function hideHalfAnswer(items: LiveItems, turn: ActiveTurn) {
  for (const { id } of turn.halfAnswer ?? []) if (turn.items.has(id)) items.removeItem(turn, id)
}

/** The next attempt answers another message, so this turn shows no failure. */
export function dropEmptyAnswer(items: LiveItems, turn: ActiveTurn) {
  for (const { id, text } of turn.halfAnswer ?? [])
    if (!text && turn.items.has(id)) items.removeItem(turn, id)
}

/** The next attempt has ended, with these texts. */
export function settleHalfAnswer(items: LiveItems, turn: ActiveTurn, texts: AgentMessageItem[]) {
  const { halfAnswer: before, lastError: error } = turn
  turn.halfAnswer = undefined
  if (!before) return
  const status = texts[0]?.status ?? 'completed' // a whole answer can be a call alone
  const isLonger = status !== 'completed' && textLength(before) > textLength(texts)
  for (const { id } of isLonger ? texts : before) if (turn.items.has(id)) items.removeItem(turn, id)
  if (isLonger) for (const item of before) items.completeItem(turn, { ...item, status, error })
}

function textLength(texts: AgentMessageItem[]) {
  return texts.reduce((length, { text }) => length + text.length, 0)
}
