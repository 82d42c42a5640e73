import type { AgentError } from '#shared/agent/agent-error.ts'
import { terminalAgentItemId, type ThreadItem } from '#shared/agent/turns.ts'
import type { ActiveTurn } from '../agent-manager/active-turn.ts'

export type RunStatus = 'completed' | 'cancelled' | 'failed'

/** An item as a run with this outcome closes it, or `undefined` when it isn't open. */
export function closedItem(
  item: ThreadItem,
  { turnId, retryItemId }: Pick<ActiveTurn, 'turnId' | 'retryItemId'>,
  status: RunStatus,
  error: AgentError | undefined,
): { item: ThreadItem; remove?: true } | undefined {
  const withError = error && { error }
  switch (item.type) {
    case 'agentMessage':
      // This item only showed a failure that an outside agent reported while it was still running.
      if (item.id === terminalAgentItemId(turnId))
        return { item: { ...item, status: 'completed' }, remove: true }
      if (item.status !== 'inProgress') return undefined
      return { item: { ...item, status, ...(status === 'failed' && withError) } }
    case 'reasoning':
      return item.status === 'inProgress' ? { item: { ...item, status: 'completed' } } : undefined
    case 'dynamicToolCall':
    case 'mcpToolCall':
      return item.status === 'preparing' || item.status === 'inProgress'
        ? { item: { ...item, status: 'failed' } }
        : undefined
    case 'contextCompaction':
      return item.status === 'inProgress' ? { item: { ...item, status, ...withError } } : undefined
    case 'retry': {
      if (item.id !== retryItemId) return undefined
      const settled = status === 'completed' || (status === 'cancelled' && item.status === 'failed')
      return settled
        ? { item: { ...item, status: 'completed', ...withError }, remove: true }
        : { item: { ...item, status: 'failed', ...withError } }
    }
    case 'approvalRequest':
      return item.status === 'inProgress'
        ? { item: { ...item, status: status === 'failed' ? 'failed' : 'cancelled' } }
        : undefined
    case 'userInputRequest':
      return item.status === 'inProgress'
        ? { item: { ...item, status: status === 'cancelled' ? 'cancelled' : 'failed', ...withError } }
        : undefined
    case 'userMessage':
    case 'imageRead':
    case 'plan':
    case 'proposedPlan':
    case 'modelChange':
      return undefined
  }
}
