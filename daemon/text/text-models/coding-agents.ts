import type { ImageContent } from '@earendil-works/pi-ai'
import type { ToolDefinition } from '@earendil-works/pi-coding-agent'
import type { ConversationModel, ModelRef } from '#shared/models/model-ref.ts'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'

/** What one-off answers ask of the outside coding agents. */
export interface CodingAgents {
  isEnabled(runtime: string): boolean
  /** The models of every agent that is on; an agent whose list still loads may be missing. */
  models(): Promise<{ models: CodingAgentModel[] }>
  /** Waits until the agent's list has loaded. */
  model(reference: ConversationModel): Promise<CodingAgentModel | undefined>
  /** One turn outside every project, with nothing but what the request gives. */
  run(request: SealedTurn & SealedModel): Promise<SealedAnswer>
  /** The person's default for conversations. */
  defaultModel(): { model: ModelRef; nativeReasoningLevel?: string } | undefined
}

interface SealedModel {
  runtime: string
  /** Default: the agent's default account. */
  profileId?: string
  model: string
  reasoningLevel?: string
}

export interface SealedTurn {
  instructions: string
  prompt: string
  images?: ImageContent[]
  tools?: ToolDefinition[]
  /** The agent session to resume. */
  resume?: string
  keepSession?: boolean
  onToolCall?: () => void
  /** Called with the whole current text block each time it grows. */
  onText?: (text: string) => void
  signal?: AbortSignal
}

export interface SealedAnswer {
  text: string
  usage?: { input: number; output: number }
  stopReason: 'stop' | 'aborted'
  nativeSession?: string
}
