import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { AccountRuntimeId } from './agent-runtimes.ts'
import type { UsageLimit } from './limit-resume.ts'
import type { NativeActivity } from './native-activity.ts'
import type {
  ContextLabel,
  ConversationAttachment,
  ConversationSummary,
  ConversationTurn,
  PluginMention,
  PromptImage,
  PromptReference,
} from './turns.ts'

/** A conversation at one moment. The interface shows it, and replays the events after `cursor`. */
export interface ConversationView {
  conversation: ConversationSummary
  agent: AgentState
  settings: ConversationSettings
  turns: ConversationTurn[]
  cursor: number
  /** The cursor is valid only within this run of the service. */
  eventEpoch: string
  pendingPrompts: PendingPrompt[]
  scheduledMessages: ScheduledMessage[]
  /** What an outside agent does in the background. */
  nativeActivity?: NativeActivity
}

export type AgentState = { status: 'idle' | 'running' | 'cancelling' } | { status: 'error'; error: string }

/** What is chosen for a conversation, as far as its model offers it. */
export interface ConversationSettings {
  /** Only while an account other than the system's own is chosen. */
  accountProfiles?: Partial<Record<AccountRuntimeId, string>>
  model?: ModelRef
  reasoningLevel?: AgentReasoningLevel
  nativeReasoningLevel?: string
  fastMode?: true
}

/** A message that waits for the running turn to end. */
export interface PendingPrompt {
  turnId: string
  prompt: string
  mode?: 'normal' | 'planning'
  images: PromptImage[]
  mentions?: PluginMention[]
  references?: PromptReference[]
  attachments?: ConversationAttachment[]
  contexts?: ContextLabel[]
  /** The agent reads it at its next step. */
  steering?: true
}

export interface ScheduledMessage {
  id: string
  prompt: string
  at: number
  /** The application wasn't running at that time, or the message waited for a turn that was stopped. */
  missed?: true
  mentions?: PluginMention[]
  references?: PromptReference[]
  contexts?: ContextLabel[]
  /** Files that the project still has. */
  attachments?: StoredAttachment[]
}

/** A file of a message as the project stores it. */
export type StoredAttachment = Pick<ConversationAttachment, 'relativePath' | 'size'> & {
  id: string
  batchId: string
}

export interface ContextUsage {
  /** Unknown right after the context was compacted. */
  tokens: number | null
  contextWindow: number
  percent: number | null
  limits?: UsageLimit[]
  limitResume?: LimitResume
  lastResponse?: ResponseFigures
}

/** Whether, and when, the agent goes on after a usage limit stopped it. */
export interface LimitResume {
  at: number
  state: 'armed' | 'skipped' | 'off'
}

/** What is known of the latest answer. A figure with the scope "turn" is the whole turn's. */
export interface ResponseFigures {
  outputTokens: number
  tokensPerSecond?: number
  speedScope?: 'turn'
  cacheHitPercent?: number
  cacheScope?: 'turn'
}
