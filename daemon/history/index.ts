import { randomUUID } from 'node:crypto'
import type { FastifyBaseLogger } from 'fastify'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { registerCheckpointRoutes } from './checkpoint-routes/index.ts'
import type { CheckpointRouteServices } from './checkpoint-routes/services.ts'
import { CheckpointStore } from './checkpoint-store/index.ts'
import { fileHistoryRoutes } from './file-history-routes.ts'
import { FileHistorySettingsStore } from './file-history-settings.ts'
import { HistoryUpkeep, type PluginChanges, type WithCanvasLock } from './history-upkeep.ts'
import { ProjectWrites } from './project-writes.ts'
import { readWorkspaceVersion } from './workspace-notice.ts'

interface Needs {
  dataDirectory: string
  events: RuntimeEventBus
  projects: ProjectManager
  log: FastifyBaseLogger
  conversationFolder: (project: ProjectRecord) => string
  /** Whether the project is being published or generates something. */
  isWorking: (projectId: string) => boolean
  withCanvasLock: WithCanvasLock
  pluginChanges: PluginChanges
  removeUntouchedCanvas: CheckpointRouteServices['removeUntouchedCanvas']
  pageToolRunning: CheckpointRouteServices['pageToolRunning']
  later: () => Pick<CheckpointRouteServices, 'agents' | 'conversations' | 'rewind' | 'previews'>
}

export type HistoryServices = ReturnType<typeof createHistoryServices>

/** Checkpoints, the write gate in front of every workspace, and undo. */
export function createHistoryServices(needs: Needs) {
  const { events, projects, log, isWorking, later } = needs
  const checkpoints = new CheckpointStore()
  const writes = new ProjectWrites(log)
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

    /** Hands every project's stored workspace version to the write gate. */
    loadVersions: () => Promise.all(projects.list().map(loadVersion)),

    /** Resolves once a build finds the project's files whole: after the turns' closing snapshots and any restore. */
    async buildable(project: ProjectRecord) {
      await later().agents.turnsClosed(project.id)
      const leave = await writes.enter(project.id, { isRead: true })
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
        removeUntouchedCanvas: needs.removeUntouchedCanvas,
        pageToolRunning: needs.pageToolRunning,
      })
    },
  }
}
