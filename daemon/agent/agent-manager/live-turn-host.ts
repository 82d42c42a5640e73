import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ActiveTurn, AgentState, QueuedPrompt } from './active-turn.ts'
import type { AgentSession } from './agent-session.ts'

/** What the agent manager gives the live thread items, which turn session events into items and events. */
export interface LiveTurnHost {
  events: Pick<RuntimeEventBus, 'publish' | 'expireThrough'>
  activeTurn(projectId: string, conversationId: string): ActiveTurn | undefined
  loadedSession(projectId: string, conversationId: string): AgentSession | undefined
  /** The waiting message that begins with this text. */
  nextQueued(projectId: string, conversationId: string, text: string): QueuedPrompt | undefined
  /** Takes that message off its list. */
  takeQueued(projectId: string, conversationId: string, message: QueuedPrompt): void
  /** The conversation's file has the turn's message from here on. */
  messageStored?(turnId: string): void
  setState(projectId: string, conversationId: string, state: AgentState, limitReached?: boolean): void
  onMcpToolFailed?: (server: string, tool: string, message: string) => void
  errorDiagnostics?: () => Record<string, unknown>
  warn?: (message: string, error?: unknown) => void
}
