import type { DiffLine, LineCounts } from '#shared/core/line-diff.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { AgentError } from './agent-error.ts'
import type { ApprovalDecision, ApprovalRequest, Question, QuestionnaireAnswer } from './requests.ts'

export interface ConversationSummary {
  id: string
  projectId: string
  title: string
  createdAt: string
  updatedAt: string
  /** Message entries of every role and branch. */
  messageCount: number
}

export interface ConversationTurn {
  id: string
  conversationId: string
  status: TurnStatus
  items: ThreadItem[]
}

export type TurnStatus = 'inProgress' | 'completed' | 'failed' | 'cancelled' | 'interrupted'

/** The unit a conversation shows. Optional fields are left out when empty. */
export type ThreadItem =
  | UserMessageItem
  | ImageReadItem
  | AgentMessageItem
  | ReasoningItem
  | DynamicToolCallItem
  | McpToolCallItem
  | PlanItem
  | ProposedPlanItem
  | ContextCompactionItem
  | ModelChangeItem
  | RetryItem
  | UserInputRequestItem
  | ApprovalRequestItem

interface ItemBase {
  id: string
  turnId: string
  /** Milliseconds. Live items carry none, except the running turn's user message and its images. */
  timestamp?: number
}

export interface UserMessageItem extends ItemBase {
  type: 'userMessage'
  text: string
  source?: PromptSource
  mentions?: PluginMention[]
  images?: PromptImage[]
  attachments?: ConversationAttachment[]
  contexts?: ContextLabel[]
  /** The entry of the snapshot before the turn: the key of its restore, undo and changes. */
  checkpointId?: string
  changes?: TurnChanges
}

/** A message as events and waiting prompts tell of it. */
export interface PromptRecord {
  prompt: string
  source?: PromptSource
  mentions?: PluginMention[]
  images?: PromptImage[]
  attachments?: ConversationAttachment[]
  contexts?: ContextLabel[]
}

export interface ImageReadItem extends ItemBase {
  type: 'imageRead'
  status: 'completed'
  count: number
}

/** One block of the agent's answer, or how a turn ended. */
export interface AgentMessageItem extends ItemBase {
  type: 'agentMessage'
  status: TurnStatus
  text: string
  phase?: AgentMessagePhase
  /** The model reached its output limit here. */
  isCut?: true
  /** The session entry from which a conversation can be branched; final answers only. */
  branchEntryId?: string
  error?: AgentError
}

/** "commentary" is text written between tool calls. */
export type AgentMessagePhase = 'commentary' | 'final_answer'

export interface ReasoningItem extends ItemBase {
  type: 'reasoning'
  status: 'inProgress' | 'completed'
  text: string
}

/** "preparing" while the arguments of the call are streaming. */
export type ToolCallStatus = 'preparing' | 'inProgress' | 'completed' | 'failed'

interface ToolCallBase extends ItemBase, ToolOutput {
  status: ToolCallStatus
  toolCallId: string
  tool: string
  /** Bounded: an object, or the beginning of its JSON text. */
  arguments?: unknown
  /** `output` and `fileDiff` are left out here, and stand in the turn's own items. */
  isResultOmitted?: true
}

export interface DynamicToolCallItem extends ToolCallBase {
  type: 'dynamicToolCall'
}

export interface McpToolCallItem extends ToolCallBase {
  type: 'mcpToolCall'
  server?: string
}

/** What an item shows of a tool's result. */
export interface ToolOutput {
  output?: string
  /** `output` was shortened. */
  truncated?: true
  artifact?: ToolArtifact
  images?: PromptImage[]
  exitCode?: number
  lineChanges?: LineCounts
  fileDiff?: FileDiff
  webSearch?: WebSearchSource
}

export interface PlanItem extends ItemBase {
  type: 'plan'
  plan: AgentPlan
}

/** A plan that an outside coding agent proposed. */
export interface ProposedPlanItem extends ItemBase {
  type: 'proposedPlan'
  markdown: string
}

export interface ContextCompactionItem extends ItemBase {
  type: 'contextCompaction'
  status: 'inProgress' | 'completed' | 'failed' | 'cancelled'
  summary?: string
  tokensBefore?: number
  estimatedTokensAfter?: number
  error?: AgentError
}

export interface ModelChangeItem extends ItemBase {
  type: 'modelChange'
  model: ModelRef
  /** The model's name; stored conversations know only its id. */
  name?: string
}

export interface RetryItem extends ItemBase {
  type: 'retry'
  status: 'inProgress' | 'completed' | 'failed'
  attempt?: number
  maxAttempts?: number
  delayMs?: number
  /** When the next attempt begins, in milliseconds since the epoch. */
  retryAt?: number
  error: AgentError
}

export interface UserInputRequestItem extends ItemBase {
  type: 'userInputRequest'
  status: 'inProgress' | 'completed' | 'cancelled' | 'failed'
  requestId: string
  questions: Question[]
  /** The agent goes on without waiting for the answer. */
  blocking?: false
  /** When the recommended options are chosen automatically, in milliseconds since the epoch. */
  autoAnswerAt?: number
  answers?: QuestionnaireAnswer[]
  autoAnswered?: true
  error?: AgentError
}

export interface ApprovalRequestItem extends ItemBase {
  type: 'approvalRequest'
  status: 'inProgress' | 'completed' | 'cancelled' | 'failed'
  requestId: string
  request: ApprovalRequest
  decision?: ApprovalDecision
}

export interface AgentPlan {
  explanation?: string
  steps: { step: string; status: 'pending' | 'in_progress' | 'completed' }[]
}

export type ToolArtifact =
  | { type: 'image'; path: string; mediaType: 'image/png' | 'image/jpeg' | 'image/webp' }
  | { type: 'model'; path: string; mediaType: 'model/gltf-binary' }
  | { type: 'video'; path: string; mediaType: 'video/mp4' | 'video/webm' }

export const WEB_SEARCH_PROVIDERS = ['exa', 'parallel', 'custom'] as const
export type WebSearchProvider = (typeof WEB_SEARCH_PROVIDERS)[number]

export interface WebSearchSource {
  provider: WebSearchProvider
  providerName: string
  fallbackFrom?: WebSearchProvider
}

export const PROMPT_IMAGE_MEDIA_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const
export type PromptImageMediaType = (typeof PROMPT_IMAGE_MEDIA_TYPES)[number]

export interface PromptImage {
  mediaType: PromptImageMediaType
  /** Base64. Empty in what the service sends out, which has `url` instead. */
  data: string
  url?: string
  /** The attachment's relative path. */
  name?: string
}

export interface PluginMention {
  name: string
  displayName: string
  marketplaceId: string
}

export interface PromptReference {
  type: 'workspace-file'
  /** Relative to the workspace. */
  path: string
}

export const ATTACHMENT_KINDS = [
  'image',
  'text',
  'document',
  'audio',
  'video',
  'model',
  'archive',
  'binary',
] as const
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number]

export interface ConversationAttachment {
  name: string
  relativePath: string
  size: number
  kind: AttachmentKind
  mediaType?: string
}

export const CONTEXT_KINDS = [
  'design-document',
  'canvas-board',
  'preview-element',
  'plugin-panel',
  'skill-request',
] as const

export interface ContextLabel {
  kind: (typeof CONTEXT_KINDS)[number]
  label: string
}

/** The plugin ("publisher/name") that supplied a message instead of the person. */
export interface PromptSource {
  plugin: string
}

/** The file changes of one turn. */
export interface TurnChanges {
  files: number
  items?: TurnChange[]
  /** The file history was cleared since, so the turn's snapshots are gone. */
  cleared?: true
  undone?: true
  /** Files that the undo left as they were. */
  kept?: number
}

export interface TurnChange {
  path: string
  kind: 'added' | 'modified' | 'removed'
  lines?: LineCounts
}

/** A bounded preview of the lines that a tool call changed. */
export interface FileDiff {
  hunks: DiffLine[][]
  truncated?: true
}

/** The item that says how a turn ended when no agent message does. */
export function terminalAgentItemId(turnId: string) {
  return `${turnId}:status`
}

/** Turns in the order of their first items. Every turn but the active one is shown closed. */
export function groupThreadItems(
  conversationId: string,
  items: ThreadItem[],
  activeTurnId?: string,
): ConversationTurn[] {
  return [...Map.groupBy(items, ({ turnId }) => turnId)].map(([id, turnItems]) => {
    if (id === activeTurnId) return { id, conversationId, status: 'inProgress', items: turnItems }
    const status = finishedTurnStatus(turnItems)
    return { id, conversationId, status, items: finalizeTurnItems(turnItems, status) }
  })
}

function finishedTurnStatus(items: ThreadItem[]): TurnStatus {
  const last = items.findLast((item) => item.type === 'agentMessage')
  if (!last) return 'completed'
  return last.status === 'inProgress' ? 'interrupted' : last.status
}

/** Closes what a turn that ended with `status` left open. A waiting approval stays as it is. */
export function finalizeTurnItems(items: ThreadItem[], status: TurnStatus): ThreadItem[] {
  return items.map((item) => closeItem(item, status))
}

function closeItem(item: ThreadItem, turn: TurnStatus): ThreadItem {
  switch (item.type) {
    case 'dynamicToolCall':
    case 'mcpToolCall':
      return item.status === 'preparing' || item.status === 'inProgress'
        ? { ...item, status: 'failed' }
        : item
    case 'reasoning':
      return item.status === 'inProgress' ? { ...item, status: 'completed' } : item
    case 'agentMessage':
      if (item.status !== 'inProgress') return item
      return { ...item, status: turn === 'cancelled' || turn === 'failed' ? turn : 'interrupted' }
    case 'contextCompaction':
      if (item.status !== 'inProgress') return item
      return { ...item, status: turn === 'cancelled' || turn === 'completed' ? turn : 'failed' }
    case 'retry':
      return item.status === 'inProgress' ? { ...item, status: 'failed' } : item
    case 'userInputRequest':
      return item.status === 'inProgress'
        ? { ...item, status: turn === 'cancelled' ? 'cancelled' : 'failed' }
        : item
    case 'userMessage':
    case 'imageRead':
    case 'plan':
    case 'proposedPlan':
    case 'modelChange':
    case 'approvalRequest':
      return item
  }
}
