import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import type { AgentError } from '#shared/agent/agent-error.ts'
import type { StoredAttachment } from '#shared/agent/conversation-view.ts'
import type {
  AgentMessageItem,
  ConversationAttachment,
  PluginMention,
  PromptImage,
  PromptReference,
  ThreadItem,
} from '#shared/agent/turns.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { StoredConversation } from '../conversations/index.ts'
import type { AssistantTextStreamNormalizer } from '../messages/assistant-thinking.ts'

/** A planning turn may only read. */
export type TurnMode = 'normal' | 'planning'

/** What a message carries, from the moment it is sent to the end of its turn. */
export interface TurnMessage {
  prompt: string
  mentions: PluginMention[]
  references: PromptReference[]
  images: PromptImage[]
  attachments: ConversationAttachment[]
  /** The same files as the project stores them, for a message that has to be written again. */
  uploads: StoredAttachment[]
  /** The private context: attached files and editor contexts, for the agent alone. */
  attachmentContext: string
}

/** A message that waits behind a running turn. */
export interface QueuedPrompt extends TurnMessage {
  turnId: string
  /** The text handed to the session. */
  wirePrompt: string
  queuedEventId: number
}

/** A conversation's turn in progress. One run can hold several: a queued message begins as the next one. */
export interface ActiveTurn extends TurnMessage, StreamState {
  project: ProjectRecord
  projectId: string
  conversationId: string
  conversation: StoredConversation
  turnId: string
  source?: { plugin: string }
  /** Set for a turn that an outside coding agent began by itself. */
  initiator?: 'agent'
  mode: TurnMode
  status: 'running' | 'cancelling'
  /** Aborts when the person stops the turn. */
  stop: AbortController
  /** The run is over; the turn stays listed until it is closed. */
  ended: boolean
  startedEventId?: number
  startedAt?: number
  /** Checkpoint entry of the current turn's message. */
  checkpointId?: string
  /** A checkpoint was taken before one of the run's messages. */
  hasCheckpoint: boolean
  /** The branch before an edit of the last message, kept until the edited message has been stored. */
  left?: SessionEntry[]
  userMessageStarted: boolean
  /** The turn's message has started but isn't stored yet. It never is when its checkpoint or the write fails. */
  isUnstored?: boolean
  /** Last entry of the branch when the current message started. */
  entryBeforeMessage?: string
  /** An outside agent's own next turn, held until this one is closed. */
  nextAgentTurn?: () => boolean
}

/** State of the streamed answer; reset for each turn. */
interface StreamState {
  items: Map<string, ThreadItem>
  assistantItemIds: Map<number, string>
  assistantTextNormalizers: Map<number, AssistantTextStreamNormalizer>
  completedAssistantIndexes: Set<number>
  assistantSequence: number
  thinkingItemId?: string
  thinkingSequence: number
  preparingToolItemIds: Map<number, string>
  toolItemIds: Map<string, string>
  retryItemId?: string
  retryAttempts?: number
  lastError?: AgentError
  /** What there is of an answer that broke off, while its request is sent again. */
  halfAnswer?: AgentMessageItem[]
}

export function emptyStreamState(): StreamState {
  return {
    items: new Map(),
    assistantItemIds: new Map(),
    assistantTextNormalizers: new Map(),
    completedAssistantIndexes: new Set(),
    assistantSequence: 0,
    thinkingItemId: undefined,
    thinkingSequence: 0,
    preparingToolItemIds: new Map(),
    toolItemIds: new Map(),
    retryItemId: undefined,
    retryAttempts: undefined,
    lastError: undefined,
    halfAnswer: undefined,
  }
}
