import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ActiveTurn, AgentState, QueuedPrompt } from './active-turn.ts'
import type { AgentSession } from './agent-session.ts'

/** What the agent manager gives the live thread items, which turn session events into items and events. */
export interface LiveTurnHost {
  events: Pick<RuntimeEventBus, 'publish' | 'expireThrough'>
  activeTurn(projectId: string, conversationId: string): ActiveTurn | undefined
  loadedSession(projectId: string, conversationId: string): AgentSession | undefined
  /** The message that begins next: the first steering one, else the first pending one. */
  nextQueued(projectId: string, conversationId: string): QueuedPrompt | undefined
  /** Takes that message off its list. */
  takeQueued(projectId: string, conversationId: string): void
  setState(projectId: string, conversationId: string, state: AgentState, limitReached?: boolean): void
  onMcpToolFailed?: (server: string, tool: string, message: string) => void
  errorDiagnostics?: () => Record<string, unknown>
  warn?: (message: string, error?: unknown) => void
}
