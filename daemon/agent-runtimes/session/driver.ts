import type { ImageContent, TextContent } from '@earendil-works/pi-ai'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import type { NativeActivity } from '#shared/agent/native-activity.ts'
import type {
  ApprovalDecision,
  ApprovalRequest,
  QuestionnaireAnswer,
  QuestionnaireReply,
  QuestionnaireRequest,
} from '#shared/agent/requests.ts'
import type { BridgeCall, BridgeOutcome, ToolBridge } from './tool-bridge.ts'

/** What a planning turn answers to a request for approval, so that the agent goes on reading instead of stopping. */
export const PLANNING_DENIAL =
  'This is a planning turn: do not change anything. Read files and run only commands that need no approval.'

/** What a sealed turn, which works with our tools alone, answers when the agent would use one of its own. */
export const SEALED_DENIAL = 'Only the tools Brivalto provides are available here.'

/**
 * Runs one outside agent for one session. Creating it starts nothing; the agent starts with the first `warm`,
 * `runTurn` or `compact`. Callers never overlap `runTurn`, `runAgentTurn` and `compact`.
 */
export interface NativeDriver {
  /**
   * Settles when the agent has ended the turn. When `signal` aborts, the caller also calls `interrupt`. A start-up
   * failure may be thrown. Throws `NativeSessionExpiredError` when the agent no longer has the session to resume.
   */
  runTurn(input: NativeTurnInput, sink: NativeTurnSink, signal: AbortSignal): Promise<NativeTurnOutcome>
  /** Asks the agent to stop its turn, without waiting for the turn's end. Does nothing between turns. */
  interrupt(): Promise<void>
  /** Stops the process; a pending operation settles soon after, as aborted. May be called at any time, repeatedly. */
  dispose(): Promise<void>
  /** Starts the agent ahead of its first turn. */
  warm?(): Promise<void>
  /** Reports `compaction` "start" first and "end" last, and throws when the compaction failed. */
  compact?(sink: NativeTurnSink, signal: AbortSignal, instructions?: string): Promise<void>
  /** The handler is told once of each turn that the agent begins by itself, and returns whether the session takes it. */
  onAgentTurn?(handler: (() => boolean) | undefined): void
  /** Runs the turn that the agent began, beginning with what it has sent so far. Completes at once if none waits. */
  runAgentTurn?(readOnly: boolean, sink: NativeTurnSink, signal: AbortSignal): Promise<NativeTurnOutcome>
  agentTurnPending?(): boolean
  /** While true, the session doesn't stop the idle agent. */
  hasBackgroundWork?(): boolean
  nativeActivity?(): NativeActivity | undefined
  /** Returns whether the request belonged to one of the driver's background tasks. */
  answerNativeApproval?(requestId: string, decision: ApprovalDecision): boolean
  cancelNativeTask?(id: string): Promise<void>
}

/** The native session to resume no longer exists. The message is the agent's own. */
export class NativeSessionExpiredError extends Error {}

/** What a driver is built with. It never changes during the driver's life. */
export interface DriverContext {
  binaryPath: string
  workspacePath: string
  /** The whole environment of every child process. */
  env: Record<string, string>
  /** An agent that can wait runs its tools only after this, so that the person's last changes aren't taken for its own. */
  beforeTool?: (tool: string) => Promise<void>
  /** Call when a turn is stopped, if a tool may run since then that the agent hasn't reported yet. */
  onUnreportedTool?: (since: number) => void
  /** A hook of the person's own runs in the turn, for this event of the agent. */
  onHook?: (event: string, id: string, phase: 'start' | 'end') => void
  /** Receives `undefined` once the driver has let go of the agent. */
  onNativeActivity?: (activity: NativeActivity | undefined) => void
  /** For generated configuration and staged Skills; removed when the session is disposed. */
  privateDirectory: string
  /** Where child processes are recorded for crash recovery. */
  processDirectory: string
  instructions: string
  bridge: ToolBridge
  /** Stores a picture as a project asset and returns its path in the workspace. */
  saveGeneratedImage?: (fileName: string, bytes: Uint8Array, prompt?: string) => Promise<string>
  permissionMode: string
  /** Codex only: the app server that conversations share. */
  codexServer?: { key: string; directory: string; idleMs?: number }
  skillDirectories: string[]
  /** Serves `bridge` on the service's MCP endpoint, for an agent that reaches tools over HTTP. */
  httpBridge: (handlers: BridgeHandlers) => BridgeRegistration
  model: string
  /** In tokens. */
  contextWindow?: number
  reasoningLevel?: string
  fastMode?: true
  /** The native session to continue. */
  resume?: string
  /** The agent may use none of its own tools, MCP servers, hooks, Skills or configured instructions. */
  sealed?: { ephemeral: boolean }
}

export interface BridgeHandlers {
  /** Aborting it revokes the registration. */
  signal: AbortSignal
  /** Whether a turn runs. Between turns every tool call is refused. */
  active: () => boolean
  observe: (call: BridgeCall, outcome: BridgeOutcome) => void
  /** The signal that stops a call, when it isn't `signal`. */
  callSignal?: () => AbortSignal | undefined
  /** Lists every tool instead of the active ones. */
  listAll?: boolean
  onStart?: (call: BridgeCall) => void
}

export interface BridgeRegistration {
  url: string
  token: string
  /** Whether the agent has connected. */
  wasReached: () => boolean
  revoke: () => void
}

export interface NativeTurnInput {
  text: string
  images: ImageContent[]
  /** A planning turn: the driver keeps the agent from changing anything and refuses approvals with `PLANNING_DENIAL`. */
  readOnly: boolean
  /** The application's Skills that the message names, in order of first appearance. */
  skills?: string[]
  projectSkills?: ProjectSkill[]
}

/** A Skill that an agent finds by itself in the project's folder. */
export interface ProjectSkill {
  /** What a message writes after "$". */
  name: string
  displayName?: string
  description: string
  /** Absolute path of its `SKILL.md` or command file. */
  file: string
}

export type NativeTurnOutcome = (
  | { status: 'completed' | 'aborted' }
  | { status: 'failed'; error: string }
) & {
  /** The native session can take another turn after this stop or failure. */
  resumable?: boolean
  /** False when the agent certainly never received the message. */
  inputAccepted?: boolean
  /** The agent would refuse the message again, so the next one doesn't repeat it. */
  isFinal?: true
}

/** The turn was stopped before the agent received its message, so the native session is as it was. */
export const STOPPED_UNSENT: NativeTurnOutcome = { status: 'aborted', resumable: true, inputAccepted: false }

/** How a driver reports a turn. Repeats, and reports about a call that was never announced, are ignored. */
export interface NativeTurnSink {
  text(key: string, delta: string): void
  /** `text` is the block's whole text, and overrides the streamed deltas. */
  textDone(key: string, text?: string): void
  thinking(key: string, delta: string): void
  thinkingDone(key: string, text?: string): void
  /**
   * Announces a call, with name and arguments as the conversation shows them. `onlyReads` is needed where the name doesn't
   * tell.
   */
  toolCall(callId: string, name: string, args: Record<string, unknown>, onlyReads?: boolean): void
  /** `began`: the earliest time at which the call may have begun, where that is known. */
  toolStarted(callId: string, began?: number): void
  toolUpdate(callId: string, result: NativeToolResult): void
  toolResult(callId: string, result: NativeToolResult, isError: boolean): void
  proposedPlan(callId: string, markdown: string): void
  /** The latest request's counts, for the context meter. `contextTokens` defaults to input plus both caches. */
  usage(usage: NativeUsage, contextWindow?: number, contextTokens?: number, turnFigures?: TurnFigures): void
  /** Tokens spent since the last report. Statistics add these up, so never report the same tokens twice. */
  spent(usage: NativeUsage, model?: string): void
  compaction(phase: 'start' | 'end', result?: CompactionResult): void
  /** Report the id as soon as it is known, on start and on resume. */
  nativeSession(sessionId: string): void
  requestUserInput(request: QuestionnaireRequest, options: UserInputOptions): Promise<QuestionnaireReply>
  /** A request that is withdrawn or never answered resolves to "deny". */
  requestApproval(
    details: ApprovalRequest,
    options?: { callId?: string; signal?: AbortSignal },
  ): Promise<ApprovalDecision>
  limits?(limits: UsageLimitWindow[]): void
  /** A failure that the agent doesn't retry. The outcome still decides how the turn ends. */
  error?(message: string): void
  retryStart?(details: RetryDetails): void
  retryRecovered?(): void
}

export interface NativeToolResult {
  content: (TextContent | ImageContent)[]
  details?: unknown
}

export interface NativeUsage {
  input: number
  /** Includes reasoning tokens. */
  output: number
  cacheRead: number
  cacheWrite: number
}

/** Measured over a whole turn. */
export interface TurnFigures {
  tokensPerSecond?: number
  cacheHitPercent?: number
}

export type UsageLimitWindow = UsageLimit

export interface CompactionResult {
  summary?: string
  tokensBefore?: number
  error?: string
  /** Set by the session, not by drivers. */
  aborted?: boolean
}

export interface RetryDetails {
  attempt?: number
  maxAttempts?: number
  delayMs?: number
  errorMessage: string
}

export interface UserInputOptions {
  /** Unique within the driver, such as "codex:" and the protocol's request id. */
  callId: string
  /** Withdraws the questions. */
  signal: AbortSignal
  /** False forbids choosing the recommended options after the person's timeout. */
  allowAutomatic?: boolean
  /** Hands the answers to an agent that didn't wait for them; they count as given once this resolves. */
  deliver?: (answers: QuestionnaireAnswer[]) => Promise<void>
}
