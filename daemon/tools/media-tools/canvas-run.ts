import type {
  AssetCanvasNode,
  CanvasNodeData,
  CanvasReference,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { knownError, type KnownErrorCode } from '#shared/core/known-errors.ts'
import type { CanvasGenerationJob, StartedJob } from '#shared/media/media-job.ts'
import { GenerationShutdown } from '../../media/jobs/media-task-journal/index.ts'

/** The reason of an abort that ends a generation itself. With any other, the caller only stopped waiting. */
export const CANCEL_GENERATION = Symbol('cancel generation')

export type GenerationNodeType = 'image' | 'video' | 'audio' | 'model-3d' | 'animate-3d'

export interface Placement {
  boardId?: string
  /** A node to redo. */
  nodeId?: string
  title?: string
}

/** Builds a node's data. `reference` turns a workspace path into an input; `current` is the node being redone. */
export type NodeSettings<Type extends GenerationNodeType> = (
  reference: (path: string) => Promise<CanvasReference>,
  current: CanvasNodeData<Type> | undefined,
) => Promise<CanvasNodeData<Type>>

export interface NodeAddress {
  projectId: string
  boardId: string
  nodeId: string
}

export interface StartOptions {
  /** Follow a run that is already going, or hand back output that came from the same request. */
  reuse?: boolean
  /** What `placeGeneration` returned: nothing starts when the node has changed since. */
  reads?: string
  /** Once it is aborted no run starts. It doesn't stop one. */
  signal?: AbortSignal
  by?: 'agent'
}

export interface GenerationCanvas {
  placeGeneration<Type extends GenerationNodeType>(
    projectId: string,
    target: Placement,
    type: Type,
    settings: NodeSettings<Type>,
  ): Promise<{ boardId: string; nodeId: string; reads: string | undefined }>
  generateNode(node: NodeAddress, options: StartOptions): Promise<StartedJob>
  /** Resolves when the job no longer runs; with `undefined` when it is gone. */
  finishedJob(
    projectId: string,
    jobId: string,
    signal?: AbortSignal,
  ): Promise<CanvasGenerationJob | undefined>
  cancel(projectId: string, jobId: string): Promise<unknown>
  nodes(projectId: string, boardId: string): Promise<AssetCanvasNode[]>
  node(projectId: string, boardId: string | undefined, nodeId: string): Promise<AssetCanvasNode | undefined>
}

/** The wait for a generation was ended, but not the generation: it is paid for, and its output still comes. */
export class StillGenerating extends Error {
  constructor({ boardId, nodeId }: NodeAddress) {
    super(
      `The wait was stopped, but this generation goes on and is paid for. Its output will be on the canvas: board ${boardId}, node ${nodeId}. Look there before generating it again.`,
    )
  }
}

/**
 * Generates a node and waits for its job. An abort leaves the job running, since it is paid for, unless its reason is
 * `CANCEL_GENERATION`. `failed` is said after the error of a failed job.
 */
export async function runCanvasNode(
  canvas: GenerationCanvas,
  node: NodeAddress,
  { failed, ...options }: Pick<StartOptions, 'reuse' | 'reads'> & { failed?: string },
  signal?: AbortSignal,
) {
  signal?.throwIfAborted()
  const start = () => canvas.generateNode(node, { ...options, by: 'agent', signal })
  // Another node's output can land on the board between reading this node and starting it.
  const { id, reused } = await start().catch((error: unknown) => {
    if (knownError(error)?.code === ('node_changed' satisfies KnownErrorCode)) return start()
    throw error
  })

  const job = await canvas.finishedJob(node.projectId, id, signal).catch(async (error: unknown) => {
    const reason: unknown = signal?.reason
    if (reason === CANCEL_GENERATION && !reused) await canvas.cancel(node.projectId, id).catch(() => {})
    const goesOn = signal?.aborted && reason !== CANCEL_GENERATION && !(reason instanceof GenerationShutdown)
    throw goesOn ? new StillGenerating(node) : error
  })
  if (!job) throw new Error('Generation job is no longer available')
  if (job.status === 'succeeded') return { job, reused }
  if (job.status === 'running') throw new StillGenerating(node) // Brivalto closes, and goes on with it at its next start
  const message = job.error || 'Generation failed'
  throw new Error(job.status === 'failed' && failed ? `${message}\n${failed}` : message)
}
