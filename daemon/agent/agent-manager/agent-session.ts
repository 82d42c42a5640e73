import type { AgentMessage } from '@earendil-works/pi-agent-core'
import type { ImageContent, Model } from '@earendil-works/pi-ai'
import type { ContextUsage, SessionManager } from '@earendil-works/pi-coding-agent'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import type { NativeActivity } from '#shared/agent/native-activity.ts'
import type { ApprovalDecision } from '#shared/agent/requests.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ComposerSkill } from '#shared/plugins/composer-capabilities.ts'

/** A conversation's agent, built in or outside. Callers refuse a request for an optional operation that it lacks. */
export interface AgentSession {
  /** Runs a message, and whatever is queued meanwhile, to the end of the run. */
  prompt(text: string, options?: { images?: ImageContent[]; context?: string }): Promise<void>
  /** Queues a message that begins after the current turn. */
  followUp?(text: string, images?: ImageContent[]): Promise<unknown>
  /** Queues a message that begins before every follow-up. */
  steer?(text: string, images?: ImageContent[]): Promise<unknown>
  /**
   * Returns the messages that were still queued, if the agent knows them. A message that is about to start isn't
   * included.
   */
  clearQueue?(): HeldMessages | void
  /** Completes when the run has stopped. */
  abort(): Promise<void>
  compact?(instructions?: string): Promise<unknown>
  abortCompaction?(): void
  setModel?(model: Model<string>): Promise<void>
  setThinkingLevel?(level: AgentReasoningLevel): void
  readonly thinkingLevel?: AgentReasoningLevel
  navigateTree?(entryId: string, options: { summarize: false }): Promise<{ cancelled: boolean }>
  setActiveToolsByName?(names: string[]): void
  getAllTools?(): { name: string }[]
  getContextUsage?(): AgentContextUsage | undefined
  getSkills?(): ComposerSkill[]
  nativeActivity?(): NativeActivity | undefined
  cancelNativeTask?(taskId: string): Promise<void>
  /** Returns whether the agent accepted the answer to one of its background approvals. */
  answerNativeApproval?(requestId: string, decision: ApprovalDecision): boolean
  /** Registers what to do when an outside agent wants a turn of its own. */
  onAgentTurnReady?(schedule: (start: StartAgentTurn) => void): void
  subscribe(listener: (event: AgentSessionEvent) => void): () => void
  dispose(): Promise<void> | void
  /** Absent for the built-in agent. */
  readonly runtime?: string
  /** An outside agent has a process, which may be at work of its own. The session stops it once it is idle. */
  readonly isAgentRunning?: boolean
  readonly profileId?: string
  readonly messages: readonly AgentMessage[]
  readonly model?: Model<string>
  readonly sessionManager: SessionManager
  /** The session also emits a message-start event for the run's first message. */
  readonly emitsInitialUserMessage?: boolean
}

export interface HeldMessages {
  steering: readonly unknown[]
  followUp: readonly unknown[]
}

/** Listeners tell events apart by `type`, and read only the fields that they know. */
export interface AgentSessionEvent {
  type: string
}

/** Starts an outside agent's own turn; false when the offer no longer holds. */
export type StartAgentTurn = () => boolean

export interface AgentContextUsage extends ContextUsage {
  /** Usage-limit windows that an outside agent's account reported. */
  limits?: UsageLimit[]
}
