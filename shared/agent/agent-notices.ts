/** Something to notify the person of: the agent is waiting for them, or has finished. */
export interface AgentNotice {
  /** From 1 at each start of the service. */
  seq: number
  kind: AgentNoticeKind
  projectId: string
  conversationId: string
  /** Null for a project that is gone. */
  projectName: string | null
  /** The event that ended the turn; of results only. */
  resultEventId?: number
  /** The waiting request; of approvals and questions only. */
  waitingId?: string
  at: number
}

export type AgentNoticeKind = 'approval' | 'question' | 'plan' | 'completed' | 'failed'

export interface WaitingRequest {
  id: string
  kind: 'approval' | 'question'
  projectId: string
  conversationId: string
}

export interface AgentNoticePage {
  /** A new epoch means that the service restarted and counts from 1 again. */
  epoch: string
  latestSeq: number
  notices: AgentNotice[]
  /** Every request that waits now, in order. */
  waiting: WaitingRequest[]
}
