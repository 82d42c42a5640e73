import { TuningDraft } from '#shared/preview/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { GameTuning } from './index.ts'

const TUNING_SAVE = {
  plugin: 'brivalto/tuning',
  action: 'tuning:save',
  title: 'Save tuning values',
  inPlace: true,
} as const

export interface TuningRouteServices {
  projects: { get(id: string): ProjectRecord | undefined }
  tuning: GameTuning
  /** Runs a change of the project's files so that it can be undone. */
  pluginWrites: {
    run<T>(
      project: ProjectRecord,
      action: typeof TUNING_SAVE,
      change: () => Promise<T>,
    ): Promise<{ result: T; change?: { id: string } }>
  }
}

/** Shows a game's values, tries others out while it runs, and saves them in its files. */
export function tuningRoutes(server: HttpServer, { projects, tuning, pluginWrites }: TuningRouteServices) {
  route(server, 'GET /projects/:projectId/tuning', ({ params }) =>
    tuning.state(findProject(projects, params)),
  )
  route(server, 'PUT /projects/:projectId/tuning/draft', { body: TuningDraft }, ({ params, body }) =>
    tuning.setDraft(findProject(projects, params), body.values),
  )
  route(server, 'POST /projects/:projectId/tuning/save', async ({ params }) => {
    const project = findProject(projects, params)
    const undoable = async (save: () => Promise<void>) =>
      (await pluginWrites.run(project, TUNING_SAVE, save)).change?.id
    const changeId = await tuning.save(project, undoable)
    return { state: await tuning.state(project), ...(changeId && { changeId }) }
  })
}
