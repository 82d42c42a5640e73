import type { SessionManager } from '@earendil-works/pi-coding-agent'
import type { TurnChange } from '#shared/agent/turns.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { StoredConversation } from '../conversations/index.ts'
import type { TurnMode } from './active-turn.ts'
import type { AgentSession, AgentSkill } from './agent-session.ts'

export type RunOutcome = 'completed' | 'cancelled'

/** What surrounds the turns. The manager runs without any of it but the sessions. */
export interface AgentManagerOptions {
  /** Opens the session that the conversation's model asks for. */
  createSession: (project: ProjectRecord, conversation: StoredConversation) => Promise<AgentSession>
  /** Opens the file of a conversation without a session, or nothing when it is gone. */
  openFile?: (project: ProjectRecord, conversation: StoredConversation) => Promise<SessionManager | undefined>
  /** Skills of a conversation that has no session loaded. */
  loadSkills?: (project: ProjectRecord, conversation: StoredConversation) => Promise<AgentSkill[]>
  /** The tools that a run may use. */
  activeToolNames?: (mode: TurnMode, session: AgentSession) => string[]
  /** With checkpoints, one conversation of a project works at a time. */
  checkpoints?: {
    /** Snapshots the project's files; gives the commit. */
    snapshot(project: ProjectRecord): Promise<string>
    changed(
      project: ProjectRecord,
      from: string,
      to: string,
    ): Promise<{ files: number; items?: TurnChange[] }>
  }
  /** What the agent is told of the project's design; `given`: this session was told before. */
  designContext?: (project: ProjectRecord, given: boolean) => Promise<string | undefined>
  waitingMessages?: WaitingMessages
  /** Delay of automatic answers; 0 for none. */
  questionTimeoutSeconds?: () => number
  onActivityChange?: () => void
  onLimitChange?: (projectId: string, conversationId: string, limitReached: boolean) => void
  onMcpToolFailed?: (server: string, tool: string, message: string) => void
  errorDiagnostics?: () => Record<string, unknown>
  /** Cleans up after a run before the snapshot that closes it. */
  onRunFinished?: (project: ProjectRecord, conversationId: string) => Promise<void>
  onRunCompleted?: (project: ProjectRecord) => void
  onTurnEnded?: (
    project: ProjectRecord,
    turn: { conversationId: string; status: RunOutcome | 'failed'; changes: TurnChange[] },
  ) => void
  /** Failures that must not stop a turn from being closed. */
  warn?: (message: string, error?: unknown) => void
}

/**
 * Keeps the text of a message on disk until its conversation has it. One that never gets there, because its run or the
 * one before it failed or was stopped, or the service died, comes back to the person in its conversation.
 */
export interface WaitingMessages {
  /** Settles once the text is on the disk. */
  keep(message: { id: string; projectId: string; conversationId: string; prompt: string }): Promise<void>
  /** The conversation has it, or the person took it back. */
  forget(id: string): void
  giveBack(id: string): void
}
