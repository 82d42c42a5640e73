import Type from 'typebox'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { withErrorReplies } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { ProjectWrites } from '../../history/project-writes.ts'
import type { GameTuning } from './index.ts'

const TUNING_SAVE = {
  plugin: 'brivalto/tuning',
  action: 'tuning:save',
  title: 'Save tuning values',
  inPlace: true,
} as const

interface Services {
  projects: { get(id: string): ProjectRecord | undefined }
  tuning: GameTuning
  writes: Pick<ProjectWrites, 'write'>
  /** Runs a change of the project's files so that it can be undone; without it, a save is a plain write. */
  pluginWrites?: {
    run<T>(
      project: ProjectRecord,
      action: typeof TUNING_SAVE,
      change: () => Promise<T>,
    ): Promise<{ result: T; change?: { id: string } }>
  }
}

const ProjectParams = Type.Object({ projectId: Type.String() })
/** Null goes back to the saved value. */
const TuningDraft = Type.Object(
  { values: Type.Record(Type.String(), Type.Unknown(), { maxProperties: 100 }) },
  { additionalProperties: false },
)

/** Shows a game's values, tries others out while it runs, and saves them in its files. */
export function tuningRoutes(server: HttpServer, { projects, tuning, writes, pluginWrites }: Services) {
  withErrorReplies(server, (scope) => {
    scope.get('/projects/:projectId/tuning', { schema: { params: ProjectParams } }, ({ params }) =>
      tuning.state(findProject(projects, params)),
    )
    scope.put(
      '/projects/:projectId/tuning/draft',
      { schema: { params: ProjectParams, body: TuningDraft } },
      ({ params, body }) => tuning.setDraft(findProject(projects, params), body.values),
    )
    scope.post(
      '/projects/:projectId/tuning/save',
      { schema: { params: ProjectParams } },
      async ({ params }) => {
        const project = findProject(projects, params)
        const undoable = async (save: () => Promise<void>) =>
          pluginWrites
            ? (await pluginWrites.run(project, TUNING_SAVE, save)).change?.id
            : writes.write(project.id, save)
        const changeId = await tuning.save(project, undoable)
        return { state: await tuning.state(project), ...(changeId && { changeId }) }
      },
    )
  })
}
