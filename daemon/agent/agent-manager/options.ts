import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import type { ScheduledMessage } from '#shared/agent/conversation-view.ts'
import type { TurnChange } from '#shared/agent/turns.ts'
import type { ComposerSkill } from '#shared/plugins/composer-capabilities.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { ReportedCall } from '../../history/agent-work/index.ts'
import type { ReplacedTurn, TurnRange, TurnWork } from '../../history/checkpoint-extension.ts'
import type { StoredConversation } from '../conversations/index.ts'
import type { TurnMode } from './active-turn.ts'
import type { AgentSession } from './agent-session.ts'

export type RunOutcome = 'completed' | 'cancelled'

/** The manager's collaborators. */
export interface AgentManagerOptions {
  /** Opens the session that the conversation's model asks for. */
  createSession: (project: ProjectRecord, conversation: StoredConversation) => Promise<AgentSession>
  /** Opens the file of a conversation without a session, or `undefined` when it is gone. */
  openFile: (project: ProjectRecord, conversation: StoredConversation) => Promise<SessionManager | undefined>
  /**
   * The project's other conversations that changed since a time, archived ones included. Each with the entries of its
   * branch, and what opens its file.
   */
  otherConversations: (
    project: ProjectRecord,
    conversation: StoredConversation,
    since: number,
  ) => Promise<
    { conversation: StoredConversation; branch: SessionEntry[]; open: () => Promise<SessionManager> }[]
  >
  /** Skills of a conversation that has no session loaded. */
  loadSkills: (project: ProjectRecord, conversation: StoredConversation) => Promise<ComposerSkill[]>
  /** The tools that a run may use. */
  activeToolNames: (mode: TurnMode, session: AgentSession) => string[]
  checkpoints: {
    /** Snapshots the project's files; returns the commit. The signal ends the wait for those who write to them. */
    snapshot(project: ProjectRecord, signal?: AbortSignal): Promise<string>
    /** What the agent changed in a turn, with the one that it replaced; `undefined` when nobody knows. */
    changed(project: ProjectRecord, turn: TurnRange, replaced?: ReplacedTurn): Promise<TurnWork | undefined>
  }
  /** The project's design context for the agent. `given`: this session has received one before. */
  designContext: (project: ProjectRecord, given: boolean) => Promise<string | undefined>
  waitingMessages: WaitingMessages
  /** Delay of automatic answers; 0 for none. */
  questionTimeoutSeconds: () => number
  onActivityChange: () => void
  onLimitChange: (projectId: string, conversationId: string, limitReached: boolean) => void
  onMcpToolFailed: (server: string, tool: string, message: string) => void
  errorDiagnostics: () => Record<string, unknown>
  /** Cleans up after a run before the snapshot that closes it. */
  onRunFinished: (project: ProjectRecord, conversationId: string) => Promise<void>
  onRunCompleted: (project: ProjectRecord) => void
  /** A run is over. `isRecorded`: the ends of its turns are in the conversation's file. */
  onRunClosed: (projectId: string, conversationId: string, isRecorded: boolean) => void
  /** An outside agent has begun to run a tool. The built-in one waits until its session has told of it. */
  onCallStarted: (projectId: string, call: ReportedCall) => void
  onCallEnded: (projectId: string, callId: string) => void
  onTurnEnded: (
    project: ProjectRecord,
    turn: { conversationId: string; status: RunOutcome | 'failed'; changes: TurnChange[] },
  ) => void
  /** Failures that must not stop a turn from being closed. */
  warn: (message: string, error?: unknown) => void
}

/** What is kept of a message, so that it can be written again. */
export type WaitingMessage = Omit<ScheduledMessage, 'at' | 'missed'> & {
  projectId: string
  conversationId: string
}

/**
 * Persists a message until its conversation has stored it. If that never happens (a run failed or was stopped, or the
 * service died), the conversation shows the message as not sent.
 */
export interface WaitingMessages {
  /** Resolves once the message is on disk. */
  keep(message: WaitingMessage): Promise<void>
  /** Call when the conversation has stored the message, or the person withdrew it. */
  forget(id: string): void
  giveBack(id: string): void
}
