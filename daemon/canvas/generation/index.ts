import { randomUUID } from 'node:crypto'
import { join, posix } from 'node:path'
import type { CanvasChain, CanvasNodeVersion } from '#shared/canvas/api.ts'
import type { CanvasBoard } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { CanvasGenerationJob, MediaJob, StartedJob } from '#shared/media/media-job.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { adoptAssetId, projectAssetAt, readProjectAssets } from '../../projects/asset-registry/index.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import { holdSame } from '../../projects/project-manager/media.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import type {
  GenerationCanvas,
  GenerationNodeType,
  NodeAddress,
  NodeSettings,
  Placement,
  StartOptions,
} from '../../tools/media-tools/canvas-run.ts'
import { readCanvasIndex } from '../canvas-workspace/files.ts'
import type { CanvasPluginRunner } from './canvas-plugin-runner.ts'
import { chainPlan, isRunnable, nodeTool, type RunnableNode } from './chain-plan.ts'
import { jobAssetId, jobTitle, publicJob, type JobHistory } from './job-history.ts'
import { prepareMediaRun, resumedMediaRun, type MediaRunNeeds } from './media-run.ts'
import { nodeReads } from './node-inputs.ts'
import { placeGeneration } from './placement.ts'
import { preparePluginRun } from './plugin-run.ts'
import { CanvasRuns, type RunNeeds } from './runs.ts'

const LISTED_FINISHED_JOBS = 80

export interface JobMigrations {
  /** Gives a failed job of a vendor that has moved to a plugin that vendor's notice as its error. */
  mediaJobNotice(job: CanvasGenerationJob): CanvasGenerationJob
}

export interface CanvasGenerationNeeds extends Omit<RunNeeds, 'resume' | 'tools'>, MediaRunNeeds {
  projects: Pick<ProjectManager, 'get' | 'addMedia' | 'touch'>
  plugins: CanvasPluginRunner | undefined
  mediaMigrations: JobMigrations
}

/** Generation on a project's boards. A start answers at once with its job, and the run goes on in the background. */
export class CanvasGeneration implements GenerationCanvas {
  #needs: CanvasGenerationNeeds
  #runs: CanvasRuns
  /** The project of each chain that still has steps to start. */
  #chains = new Map<AbortController, string>()

  constructor(needs: CanvasGenerationNeeds) {
    this.#needs = needs
    this.#runs = new CanvasRuns({ ...needs, resume: (project, job) => resumedMediaRun(needs, project, job) })
  }

  /** Goes on with the paid generations that the end of an earlier process cut off, whether or not their project opens. */
  async resume(): Promise<void> {
    const { projects, tools, warn } = this.#needs
    for (const projectId of [...tools.orderingProjects()].filter((id) => projects.get(id)))
      await this.#runs
        .withHistory(projectId, () => {})
        .catch((error: unknown) => warn("Could not go on with a project's generations", error))
  }

  /** The running jobs, then the newest finished ones. For a board: its own, then what made its nodes' outputs before. */
  jobs(projectId: string, boardId?: string): Promise<CanvasGenerationJob[]> {
    if (boardId !== undefined) return this.#boardJobs(projectId, boardId)
    return this.#runs.withHistory(projectId, (history) => recentJobs(history).map((job) => this.#listed(job)))
  }

  async #boardJobs(projectId: string, boardId: string) {
    const { board } = await this.#needs.store.board(projectId, boardId)
    const jobs = await this.#runs.withHistory(projectId, (history) => {
      const recent = recentJobs(history).filter(({ context }) => context?.boardId === boardId)
      const older = history.made(projectId, board).filter((job) => !recent.includes(job))
      // A board can have 2,000 of them, and is asked for them after each run.
      const short = older.map(({ run: _run, title: _title, ...job }) => job)
      return [...recent, ...short].map((job) => this.#listed(job))
    })
    this.followNodes(projectId, board)
    return jobs
  }

  /** Nodes that came back to a board, or were moved to it, take their runs along. */
  followNodes(projectId: string, board: CanvasBoard) {
    this.#runs.followNodes(projectId, board)
  }

  /**
   * Copies a media file of another project into this one. It keeps its id there, if that is free, and the job that made
   * it: a node that shows it is not ordered again here.
   */
  async copyAsset(projectId: string, source: ProjectRecord, path: string): Promise<string> {
    const { store, warn } = this.#needs
    const { absolutePath, relativePath } = await getWorkspaceMedia(source.workspacePath, path)
    const known = await readProjectAssets(source.workspacePath).then(
      ({ assets }) => projectAssetAt(assets, relativePath)?.id,
      () => undefined, // the file can be copied all the same
    )
    const { workspacePath } = store.project(projectId)
    if (known && (await holdsAsset(workspacePath, known, absolutePath))) return known
    const { id } = await store.addAsset(projectId, posix.basename(relativePath), { file: absolutePath })
    if (!known || !(await adoptAssetId(workspacePath, id, known))) return id
    await this.#runs
      .withHistory(source.id, (history) => history.madeAsset(known))
      .then((job) => job && this.#runs.withHistory(projectId, (history) => history.adopt(job)))
      .catch((error: unknown) => warn('Could not keep how a copied file was made', error))
    return known
  }

  async finishedJob(projectId: string, jobId: string, signal?: AbortSignal) {
    await this.#runs.finished(jobId, signal)
    return this.#runs.withHistory(projectId, (history) => {
      const job = history.find(jobId)
      return job && this.#listed(job)
    })
  }

  /** Every output of each node of a board, oldest first. */
  versions(projectId: string, boardId: string): Promise<Record<string, CanvasNodeVersion[]>> {
    return this.#runs.withHistory(projectId, ({ jobs }) => {
      const versions = new Map<string, CanvasNodeVersion[]>()
      for (const job of jobs.toReversed()) {
        const { id: jobId, status, context, createdAt, by } = job
        const assetId = jobAssetId(job)
        if (status !== 'succeeded' || context?.boardId !== boardId || !assetId) continue
        if (!versions.has(context.nodeId)) versions.set(context.nodeId, [])
        versions.get(context.nodeId)!.push(definedOnly({ jobId, assetId, createdAt, by }))
      }
      return Object.fromEntries(versions)
    })
  }

  async nodes(projectId: string, boardId: string) {
    return (await this.#needs.store.board(projectId, boardId)).board.nodes
  }

  /** On the first board when none is named. It creates no canvas. */
  node(projectId: string, boardId: string | undefined, nodeId: string) {
    const { store } = this.#needs
    return store.locked(projectId, async (project) => {
      const index = await readCanvasIndex(project.workspacePath)
      const listed = index?.boards.find(({ id }) => boardId === undefined || id === boardId)
      const stored = listed && (await store.openBoard(project, listed.id))
      return stored?.detail.board.nodes.find(({ id }) => id === nodeId)
    })
  }

  placeGeneration<Type extends GenerationNodeType>(
    projectId: string,
    { boardId, nodeId, title }: Placement,
    type: Type,
    settings: NodeSettings<Type>,
  ) {
    const needs = { ...this.#needs, runs: this.#runs }
    return placeGeneration(needs, projectId, { boardId, nodeId, title, type }, settings)
  }

  async generateNode(
    { projectId, boardId, nodeId }: NodeAddress,
    options: StartOptions = {},
  ): Promise<StartedJob> {
    const { store, plugins } = this.#needs
    const nodes = await this.nodes(projectId, boardId)
    const reads = nodeReads(nodes, nodeId)
    if (options.reads !== undefined && options.reads !== reads)
      throw new CanvasError(
        `Node ${nodeId} was changed by another call before it started. Read the board and call again.`,
        409,
      )
    const node = nodes.find(({ id }) => id === nodeId)
    if (!node || !isRunnable(node)) throw new CanvasError('Choose a media generation node')

    const project = store.project(projectId)
    const prepare = async () => {
      if (node.type !== 'plugin') return prepareMediaRun(this.#needs, { project, nodes, node }, options.by)
      if (!plugins) throw new CanvasError("Plugin nodes can't run here", 409)
      return preparePluginRun(plugins, { project, nodes, node })
    }
    return this.#runs.start({ projectId, boardId, nodeId }, prepare, { ...options, reads })
  }

  /** Runs a node again, and then one after the other the nodes that depend on it. The first failure ends the chain. */
  async regenerateFrom(from: NodeAddress): Promise<CanvasChain> {
    const [first, ...rest] = chainPlan(await this.nodes(from.projectId, from.boardId), from.nodeId)
    const job = await this.generateNode({ ...from, nodeId: first.id })

    const chain = new AbortController()
    this.#chains.set(chain, from.projectId)
    const driving = this.#drive(from, job, rest, chain.signal).catch((error: unknown) => {
      if (!chain.signal.aborted) this.#needs.warn('A chain of canvas nodes stopped', error)
    })
    this.#runs.track(
      from.projectId,
      driving.finally(() => this.#chains.delete(chain)),
    )
    return { nodes: [first, ...rest].map(({ id }) => id), job }
  }

  cancel(projectId: string, jobId: string): Promise<CanvasGenerationJob> {
    return this.#runs.cancel(projectId, jobId)
  }

  /** Ends a project's chains and runs, and waits until none of them can write to it any more. */
  async cancelProject(project: ProjectRecord): Promise<void> {
    // Chains first: one between two steps has no running job, and would pay for its next.
    for (const [chain, projectId] of this.#chains) if (projectId === project.id) chain.abort()
    await this.#runs.cancelProject(project)
    await this.#runs.waitForProject(project.id)
  }

  /** For a project whose files are deleted. Otherwise its orders wait until its folder is opened again. */
  endOrders(projectId: string): Promise<void> {
    return this.#needs.tools
      .endOrders(projectId)
      .catch((error: unknown) => this.#needs.warn("Could not remove a project's orders", error))
  }

  isProjectBusy(projectId: string): boolean {
    return this.#runs.isProjectBusy(projectId)
  }

  /** The title of the job that has been running longest. */
  generating(projectId: string): string | undefined {
    return this.#runs.generating(projectId)
  }

  /** Running jobs end as interrupted, and nothing starts any more. */
  close(): Promise<void> {
    for (const chain of this.#chains.keys()) chain.abort()
    return this.#runs.close()
  }

  async #drive(from: NodeAddress, first: CanvasGenerationJob, rest: RunnableNode[], signal: AbortSignal) {
    const { projectId } = from
    let previous = first
    for (const node of rest) {
      if ((await this.finishedJob(projectId, previous.id, signal))?.status !== 'succeeded') return
      const address = { ...from, nodeId: node.id }
      // A run that is already going may have read the old inputs.
      const going = await this.#runs.withHistory(projectId, (history) => history.runningOn(address))
      if (going) await this.#runs.finished(going.id, signal)
      try {
        previous = await this.generateNode(address, { reuse: true, signal })
      } catch (error) {
        signal.throwIfAborted()
        return this.#recordFailedStep(address, node, error)
      }
    }
  }

  /** Nobody waits for a later step's refusal, so the node shows it as a failed job. */
  #recordFailedStep(context: NodeAddress, node: RunnableNode, error: unknown) {
    return this.#runs.withHistory(context.projectId, (history) =>
      history.add({
        id: randomUUID(),
        toolId: nodeTool(node),
        createdAt: new Date().toISOString(),
        status: 'failed',
        error: errorMessage(error),
        title: jobTitle(node.title?.trim() || node.type),
        context,
      }),
    )
  }

  #listed(job: MediaJob) {
    return this.#needs.mediaMigrations.mediaJobNotice(publicJob(job))
  }
}

/** Whether the project has this file under this id, as after an earlier copy. */
async function holdsAsset(workspace: string, id: string, file: string): Promise<boolean> {
  const asset = await readProjectAssets(workspace).then(
    ({ assets }) => ownEntry(assets, id),
    () => undefined,
  )
  return asset !== undefined && holdSame(file, join(workspace, asset.path))
}

function recentJobs(history: JobHistory): MediaJob[] {
  const finished = history.jobs.filter(({ status }) => status !== 'running').slice(0, LISTED_FINISHED_JOBS)
  return [...history.running(), ...finished]
}
