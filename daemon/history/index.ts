import { randomUUID } from 'node:crypto'
import type { FastifyBaseLogger } from 'fastify'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { AgentWork } from './agent-work/index.ts'
import type { ReplacedTurn, TurnRange, TurnWork } from './checkpoint-extension.ts'
import { registerCheckpointRoutes } from './checkpoint-routes/index.ts'
import type { CheckpointRouteServices } from './checkpoint-routes/services.ts'
import { CheckpointStore } from './checkpoint-store/index.ts'
import { fileHistoryRoutes } from './file-history-routes.ts'
import { FileHistorySettingsStore } from './file-history-settings.ts'
import { HistoryUpkeep, type PluginChanges, type WithCanvasLock } from './history-upkeep.ts'
import { ProjectWrites } from './project-writes.ts'
import { readWorkspaceVersion } from './workspace-notice.ts'

/** The next message waits while a turn's changed lines are counted. */
const LINE_COUNT_LIMIT = 2_000

interface Needs {
  dataDirectory: string
  events: RuntimeEventBus
  projects: ProjectManager
  log: FastifyBaseLogger
  conversationFolder: (project: ProjectRecord) => string
  /** Whether the project is being published or generates something. */
  isWorking: (projectId: string) => boolean
  generating: CheckpointRouteServices['generating']
  withCanvasLock: WithCanvasLock
  /** Whether an agent's tool may write files that the service doesn't learn of. */
  mayWriteUnseen: (tool: string) => boolean
  pluginChanges: PluginChanges
  removeUntouchedCanvas: CheckpointRouteServices['removeUntouchedCanvas']
  later: () => Pick<CheckpointRouteServices, 'agents' | 'conversations' | 'rewind' | 'previews'>
}

export type HistoryServices = ReturnType<typeof createHistoryServices>

/** Checkpoints, the write gate in front of every workspace, and undo. */
export function createHistoryServices(needs: Needs) {
  const { events, projects, log, isWorking, later } = needs
  const checkpoints = new CheckpointStore()
  const writes = new ProjectWrites(log)
  const agentWork = new AgentWork(checkpoints, needs.mayWriteUnseen)
  const settings = new FileHistorySettingsStore(needs.dataDirectory)
  const upkeep = new HistoryUpkeep({
    store: checkpoints,
    writes,
    settings,
    events,
    projects,
    conversationFolder: needs.conversationFolder,
    isAgentWorking: (projectId) => later().agents.isProjectBusy(projectId),
    isWorking,
    withCanvasLock: needs.withCanvasLock,
    pluginChanges: needs.pluginChanges,
    warn: (message, err, projectId) => log.warn({ err, projectId }, message),
  })

  async function loadVersion(project: ProjectRecord) {
    const version = await readWorkspaceVersion(project).catch((err: unknown) => {
      log.warn({ err, projectId: project.id }, "Could not read the version of the project's files")
      return randomUUID() // no window has this version, so each reloads the files before it writes
    })
    writes.initialize(project.id, version)
  }

  return {
    checkpoints,
    writes,
    upkeep,
    agentWork,

    /** Snapshots the project's files as a turn begins or ends. */
    turnSnapshot: (project: ProjectRecord, signal?: AbortSignal) =>
      agentWork.turnSnapshot(project, (beginsRun) => upkeep.snapshot(project, signal, beginsRun)),

    /** What the agent changed in a turn, with the one that it replaced; `undefined` when nobody knows. */
    async turnWork(
      project: ProjectRecord,
      turn: TurnRange,
      replaced?: ReplacedTurn,
    ): Promise<TurnWork | undefined> {
      const own = await agentWork.rangeOf(project, turn)
      if (!own) return undefined
      const isHeld = async ({ before, after }: TurnRange) =>
        (await checkpoints.held(project, before)) && (await checkpoints.held(project, after))
      // The person may have cleared the file history since.
      const isJoined = replaced !== undefined && (await isHeld(replaced))
      const { before, after, asked } = isJoined ? await agentWork.joined(project, replaced, own) : own
      const changes = await checkpoints.summarize(project, before, after, LINE_COUNT_LIMIT)
      return { ...(before !== turn.before && { before }), ...(asked && { asked }), commit: after, ...changes }
    },

    /** Hands every project's stored workspace version to the write gate. */
    loadVersions: () => Promise.all(projects.list().map(loadVersion)),

    /** Resolves once a build finds the project's files whole: after the turns' closing snapshots and any restore. */
    async buildable(project: ProjectRecord) {
      await later().agents.turnsClosed(project.id)
      const leave = await writes.enter(project.id, { isRead: true, isWhole: true })
      leave()
      if ((await checkpoints.unfinished(project)) !== undefined)
        throw new RequestError(409, 'Recover the interrupted file restore before building')
    },

    async clearOldHistory() {
      if ((await settings.get()).autoClearDays > 0) await upkeep.pruneAll()
    },

    routes(server: HttpServer) {
      const { agents, conversations, rewind, previews } = later()
      fileHistoryRoutes(server, settings, upkeep)
      registerCheckpointRoutes(server, {
        store: checkpoints,
        writes,
        events,
        projects,
        conversations,
        agents,
        rewind,
        previews,
        snapshot: (project) => upkeep.snapshot(project),
        history: (project, before) => upkeep.named(project, before),
        settle: (project) => needs.pluginChanges.settle(project),
        busy: (project) => isWorking(project.id),
        generating: needs.generating,
        removeUntouchedCanvas: needs.removeUntouchedCanvas,
      })
    },
  }
}
