import type { CanvasNodeType } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { AgentErrorCode } from '../agent/agent-error.ts'
import type { KnownError } from '../core/known-errors.ts'
import type { ToolRun } from './tool-run.ts'

export const MEDIA_JOB_STATUSES = ['running', 'succeeded', 'failed', 'cancelled'] as const

/** One run of a canvas node, as the interface and the agent see it. */
export interface CanvasGenerationJob {
  id: string
  /** One of `TOOL_IDS`, or "plugin-node". Older histories hold others. */
  toolId: string
  createdAt: string
  status: (typeof MEDIA_JOB_STATUSES)[number]
  title?: string
  context?: { projectId: string; boardId: string; nodeId: string }
  /** The output key of each source node when the job started. It tells later whether the output is stale. */
  upstream?: Record<string, string>
  model?: ModelRef
  /** Absent when a person started it. */
  by?: 'agent'
  /** Once it succeeded; never for a plugin's node. */
  run?: ToolRun
  error?: string
  /** What kind of refusal a provider gave. */
  errorCode?: AgentErrorCode
  /** A failure that the interface words itself, and what its sentence names. */
  known?: KnownError
}

/** A job as its file holds it. */
export interface MediaJob extends CanvasGenerationJob {
  /** Names the journals of its paid steps. */
  recoveryId?: string
  /** The hash of what it was asked for. A node's output is reused only while this stays the same. */
  inputRevision?: string
  /** As `inputRevision`, with the files named by their asset ids instead of their paths. Absent when it names none. */
  assetRevision?: string
  /** What a plugin's node gave: "asset:" and an asset id, or "text:" and a hash. */
  pluginOutput?: string
  /** The hash of what its node held, without its output and the nodes that it read. A move to another board keeps it. */
  nodeRevision?: string
  /** The other boards that had a node of this id when the run began. Theirs is another node, and gets no output of it. */
  othersOn?: string[]
  /** What came while its node was gone. The node gets it once it is back. */
  late?: NodeOutput
}

/** What a run gives its node: a file, or a plugin's text. */
export interface NodeOutput {
  type: CanvasNodeType
  /** For a plugin's node, its `node`. */
  kind?: string
  data: { assetId: string } | { text: string }
}

/** `reused` when nothing new started: the node was already running, or its output came from the same request. */
export interface StartedJob extends CanvasGenerationJob {
  reused?: 'running' | 'output'
}
