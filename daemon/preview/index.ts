import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { GameTuning } from './game-tuning/index.ts'
import { tuningRoutes, type TuningRouteServices } from './game-tuning/tuning-routes.ts'
import { PreviewManager } from './preview-manager/index.ts'
import type { BuildWebVersion } from './preview-manager/web-builds.ts'
import { previewRoutes } from './preview-routes.ts'
import { DependencyInstalls } from './project-dependencies/index.ts'

interface Needs {
  events: RuntimeEventBus
  projects: ProjectManager
  pluginWrites: TuningRouteServices['pluginWrites']
  webBuild: BuildWebVersion
  restoreLocalMultiplayer: (project: ProjectRecord) => Promise<void>
  isAgentWorking: (projectId: string) => boolean
  interfaceOrigins?: string[]
}

/** The projects' running games and their tuning values. */
export function createPreviewServices({
  events,
  projects,
  pluginWrites,
  webBuild,
  restoreLocalMultiplayer,
  isAgentWorking,
  interfaceOrigins,
}: Needs) {
  const tuning = new GameTuning({
    push: (project, values) => manager.setTuning(project, values),
    publish: (project, state) => void events.publish(project.id, 'preview.tuning', state),
  })
  const installs = new DependencyInstalls()
  const manager = new PreviewManager(events, {
    webBuild,
    tuning,
    beforeAutomaticStart: restoreLocalMultiplayer,
    installs,
    isAgentWorking,
    interfaceOrigins,
  })

  return {
    manager,
    tuning,
    installs,

    async release(project: ProjectRecord) {
      await manager.forget(project)
      tuning.forget(project)
    },

    routes(server: HttpServer) {
      previewRoutes(server, { projects, previews: manager, restoreLocalMultiplayer })
      tuningRoutes(server, { projects, tuning, pluginWrites })
    },
  }
}
