import type { ContextCompactionItem, RetryItem } from '#shared/agent/turns.ts'
import { normalizeAgentError } from '../agent-errors/index.ts'
import type { ActiveTurn } from '../agent-manager/active-turn.ts'
import type { LiveItems } from './index.ts'

// Items for what interrupts the agent's steps: retries of failed requests, and compactions.

export interface RetryStart {
  attempt?: number
  maxAttempts?: number
  delayMs?: number
  errorMessage?: string
}

export function startRetry(items: LiveItems, turn: ActiveTurn, event: RetryStart) {
  turn.retryAttempts = (turn.retryAttempts ?? 0) + 1
  const { turnId } = turn
  const { attempt, maxAttempts, delayMs, errorMessage } = event
  const item: RetryItem = {
    id: `${turnId}:retry`,
    turnId,
    type: 'retry',
    status: 'inProgress',
    ...(attempt !== undefined && { attempt }),
    ...(maxAttempts !== undefined && { maxAttempts }),
    ...(delayMs !== undefined && { delayMs, retryAt: Date.now() + delayMs }),
    error: items.retryError(turn, errorMessage),
  }
  turn.retryItemId = item.id
  items.updateItem(turn, item)
}

export function endRetry(
  items: LiveItems,
  turn: ActiveTurn,
  { success, finalError }: { success: boolean; finalError?: string },
) {
  const item = turn.items.get(turn.retryItemId ?? '')
  turn.retryItemId = undefined
  if (item?.type !== 'retry') return
  if (success || turn.status === 'cancelling') {
    items.completeItem(turn, { ...item, status: 'completed' })
    turn.items.delete(item.id)
    return
  }
  const error = items.retryError(turn, finalError ?? turn.lastError?.message ?? item.error.message)
  items.completeItem(turn, { ...item, status: 'failed', error })
}

/** An outside agent tells of a failure. Whether the turn failed is decided by how its run ends. */
export function failNativeTurn(items: LiveItems, turn: ActiveTurn, message: string) {
  if (turn.status === 'cancelling') return
  const error = items.retryError(turn, message)
  const item = turn.items.get(turn.retryItemId ?? '')
  if (item?.type === 'retry') items.completeItem(turn, { ...item, status: 'failed', error })
  else items.ensureTerminalAgentItem(turn, 'failed', error)
}

export function startCompaction(items: LiveItems, turn: ActiveTurn) {
  const started = items.startItem(turn, { ...compactionItem(turn), status: 'inProgress' })
  if (turn.startedEventId !== undefined) return
  // A manual compaction is a turn of its own, and this event announces it.
  turn.startedEventId = started.id
  turn.startedAt = Date.parse(started.timestamp)
}

interface CompactionEnd {
  aborted: boolean
  willRetry: boolean
  errorMessage?: string
  result?: { summary: string; tokensBefore: number; estimatedTokensAfter?: number }
}

export function endCompaction(items: LiveItems, turn: ActiveTurn, event: CompactionEnd) {
  const { aborted, errorMessage, result } = event
  const cancelled = aborted && turn.status === 'cancelling'
  const error = errorMessage ?? (aborted ? abortedMessage(event, cancelled) : undefined)
  const { summary, tokensBefore, estimatedTokensAfter } = result ?? {}
  items.completeItem(turn, {
    ...compactionItem(turn),
    status: cancelled ? 'cancelled' : error === undefined ? 'completed' : 'failed',
    ...(summary !== undefined && { summary }),
    ...(tokensBefore !== undefined && { tokensBefore }),
    ...(estimatedTokensAfter !== undefined && { estimatedTokensAfter }),
    ...(error !== undefined && { error: normalizeAgentError(error) }),
  })
}

function abortedMessage({ willRetry }: CompactionEnd, cancelled: boolean) {
  if (willRetry) return 'Context compaction interrupted; retrying'
  return cancelled ? 'Context compaction stopped' : 'Context compaction interrupted'
}

function compactionItem({ turnId }: ActiveTurn): Omit<ContextCompactionItem, 'status'> {
  return { id: `${turnId}:compaction`, turnId, type: 'contextCompaction' }
}
