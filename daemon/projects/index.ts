import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { removeCutOffWrites } from '../core/files/atomic-file.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { ProjectActivity } from '../core/http/project-activity.ts'
import { ExampleStore, type PageServer } from './examples/index.ts'
import { ProjectManager, type ProjectManagerOptions } from './project-manager/index.ts'
import type { PluginProjectTypes } from './project-types/index.ts'
import { leaveProject } from './requests/leaving-project.ts'
import { ProjectNaming, type GenerateName } from './requests/project-naming.ts'
import type { FileRouteServices } from './routes/file-routes.ts'
import { registerProjectRoutes } from './routes/index.ts'
import type { ProjectRouteServices } from './routes/project-routes.ts'

/** Any file's name, also one with a dot, which "*" leaves out. */
const TEMPORARY = '{,.}*.tmp'
const CUT_OFF_IN_DATA = [`**/${TEMPORARY}`]
/** The file history clears its own, projects have their own rule, and the shell's browsers write what is theirs. */
const NOT_IN_DATA = [
  'projects/*/{checkpoints,workspace}',
  'shell/{partitions,window-profile}',
  '**/node_modules',
]
/** The service's own folders, and as deep as the person's files mostly lie. */
const CUT_OFF_IN_WORKSPACE = [`{canvas,.brivalto}/**/${TEMPORARY}`, `{,*/,*/*/}${TEMPORARY}`]
const NOT_IN_WORKSPACE = ['node_modules', '.git']

interface Needs extends Pick<
  ProjectManagerOptions,
  'onEngaged' | 'onAssetAdded' | 'recognizesEngine' | 'migrateMediaModel' | 'canvas' | 'keepMessageFiles'
> {
  dataDirectory: string
  examplesDirectory: string | undefined
  preparedExamplesDirectory: string | undefined
  events: RuntimeEventBus
  activity: ProjectActivity
  /** Serves an example's game while it is played. */
  examplePages: PageServer
  generateName: GenerateName
  videoPoster: FileRouteServices['videoPoster']
  release: ProjectRouteServices['release']
  guardRemoval: ProjectRouteServices['guardRemoval']
  isModelOffered: ProjectRouteServices['isModelOffered']
  later: () => Pick<ProjectRouteServices, 'agents' | 'watchAgent' | 'writes' | 'previews'> & {
    pluginTypes: PluginProjectTypes
  }
}

/** The project registry, the examples, and the automatic naming of projects. */
export function createProjectServices(needs: Needs) {
  const { dataDirectory, events, activity, release } = needs
  const manager = new ProjectManager({
    dataDirectory,
    onListChange: () => activity.changed(),
    onAssetAdded: needs.onAssetAdded,
    recognizesEngine: needs.recognizesEngine,
    migrateMediaModel: needs.migrateMediaModel,
    canvas: needs.canvas,
    keepMessageFiles: needs.keepMessageFiles,
    onStartHeld: (project) =>
      events.publish(project.id, 'project.updated', { project: structuredClone(project) }),
    onEngaged: (project) => {
      events.publish(project.id, 'project.updated', { project: structuredClone(project) })
      needs.onEngaged(project)
    },
  })
  const examples = new ExampleStore({
    folder: needs.examplesDirectory,
    preparedFolder: needs.preparedExamplesDirectory,
    dataDirectory,
    pages: needs.examplePages,
  })
  const naming = new ProjectNaming(manager, needs.generateName, (project) => {
    events.publish(project.id, 'project.renamed', { project: { ...project } })
  })

  return {
    manager,
    examples,
    naming,

    /** Removes what an earlier run of the service was writing when it was killed. */
    async removeCutOffWrites() {
      await removeCutOffWrites(dataDirectory, CUT_OFF_IN_DATA, NOT_IN_DATA)
      for (const { workspacePath } of manager.list())
        await removeCutOffWrites(workspacePath, CUT_OFF_IN_WORKSPACE, NOT_IN_WORKSPACE)
    },

    /** Deletes a project with everything that the application holds of it. A folder that was chosen for it stays. */
    async delete(project: ProjectRecord) {
      const { agents, writes } = needs.later()
      const services = { projects: manager, agents, writes, release, guardRemoval: needs.guardRemoval }
      await leaveProject(services, project, { keepFiles: false })
    },

    routes(server: HttpServer) {
      const { agents, watchAgent, writes, previews, pluginTypes } = needs.later()
      registerProjectRoutes(server, {
        projects: manager,
        examples,
        events,
        activity,
        release,
        videoPoster: needs.videoPoster,
        guardRemoval: needs.guardRemoval,
        isModelOffered: needs.isModelOffered,
        agents,
        watchAgent,
        writes,
        previews,
        pluginTypes,
      })
    },
  }
}
