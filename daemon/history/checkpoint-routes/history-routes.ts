import { Type } from 'typebox'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { CheckpointFileTooLargeError } from '../checkpoint-objects/object-file.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import { ProjectWriteError } from '../project-writes.ts'
import type { Conversation, HistoryServices } from './services.ts'
import { findTurn, TURN_ROUTE, type TurnParams } from './turn.ts'

const MAX_SIDE_BYTES = 256 * 1024
/** The most bytes of a character that the limit can cut off. */
const MAX_CUT_BYTES = 4

const FileQuery = Type.Object({ path: Type.Optional(Type.String()) })
/** Milliseconds since the epoch. */
const HistoryQuery = Type.Object({ before: Type.Optional(Type.String({ pattern: '^\\d{1,16}$' })) })
const ClearBody = Type.Object({ before: Type.Integer({ minimum: 0 }) })

interface ProjectParams {
  projectId: string
}

/** Reads a project's file history, and clears it. */
export function historyRoutes<Stored extends Conversation>(
  server: HttpServer,
  services: HistoryServices<Stored>,
) {
  const { store, writes, projects, agents, events, history, busy } = services
  const isBusy = (project: ProjectRecord) => agents.isProjectBusy(project.id) || busy(project)

  server.get<{ Params: TurnParams }>(`${TURN_ROUTE}/changes`, async ({ params }) => {
    await agents.turnsClosed(params.projectId)
    const { project, range } = await findTurn(params, services)
    const { items } = await store.summarize(project, range.before, range.after)
    if (isBusy(project)) return { changes: items }

    const now = await services.snapshot(project)
    const differing = async (commit: string) =>
      new Set((await store.diff(project, commit, now)).map(({ path }) => path))
    const [sinceBefore, sinceAfter] = await Promise.all([differing(range.before), differing(range.after)])
    const stateOf = (path: string) => {
      if (!sinceAfter.has(path)) return 'applied'
      return sinceBefore.has(path) ? 'changed' : 'undone'
    }
    return { changes: items.map((item) => ({ ...item, state: stateOf(item.path) })) }
  })

  server.get<{ Params: TurnParams }>(
    `${TURN_ROUTE}/file`,
    { schema: { querystring: FileQuery } },
    async ({ params, query }) => {
      const { path } = query as { path?: string }
      if (!path) throw new RequestError(400, 'File path is required')
      const { project, range } = await findTurn(params, services)
      const change = (await store.diff(project, range.before, range.after)).find((item) => item.path === path)
      if (!change) throw new RequestError(404, 'File not found')
      const [before, after] = await Promise.all([
        change.kind === 'added' ? null : readSide(store, project, range.before, path),
        change.kind === 'removed' ? null : readSide(store, project, range.after, path),
      ])
      return { path, before, after }
    },
  )

  server.get<{ Params: ProjectParams }>(
    '/projects/:projectId/checkpoints/history',
    { schema: { querystring: HistoryQuery } },
    async ({ params, query }) => {
      const project = findProject(projects, params)
      const digits = (query as { before?: string }).before
      const before = digits === undefined ? undefined : Number(digits)
      if (before === undefined) return { bytes: (await store.usage(project))?.held ?? 0 }
      const { named, turns } = await history(project, before)
      const usage = await store.usage(project, async () => named)
      return { bytes: usage?.held ?? 0, removableBytes: usage?.bytes ?? 0, turns }
    },
  )

  server.post<{ Params: ProjectParams }>(
    '/projects/:projectId/checkpoints/history/clear',
    { schema: { body: ClearBody } },
    async ({ params, body }) => {
      const { before } = body as { before: number }
      // A time ahead would take every turn for one of the past.
      if (before > Date.now()) {
        throw new RequestError(400, 'The time to clear the file history before is ahead of now')
      }
      const project = findProject(projects, params)
      if (isBusy(project)) throw workBusy()
      const result = await store.clear(project, async () => (await history(project, before)).named, {
        before,
        proceed: () =>
          projects.get(project.id) !== undefined && !writes.isMutating(project.id) && !isBusy(project),
      })
      if (!result) {
        throw new ProjectWriteError(
          'Wait for the workspace to be free before clearing its file history.',
          'workspace_busy',
        )
      }
      events.publish(project.id, 'history.cleared', { before })
      return result
    },
  )

  server.get<{ Params: ProjectParams }>(
    '/projects/:projectId/checkpoints/unfinished',
    async ({ params }) => ({
      unfinished: (await store.unfinished(findProject(projects, params))) !== undefined,
    }),
  )

  server.get<{ Params: ProjectParams }>(
    '/projects/:projectId/checkpoints/unfinished/changes',
    async ({ params }) => {
      const project = findProject(projects, params)
      const unfinished = await store.unfinished(project)
      if (unfinished === undefined) throw nothingUnfinished()
      const now = await writes.exclusive(project.id, () => store.snapshot(project))
      return { changes: await store.diff(project, now, unfinished) }
    },
  )
}

export function workBusy(): ProjectWriteError {
  return new ProjectWriteError(
    'Wait for agents, generation jobs and publishing to finish before undoing files.',
    'workspace_busy',
  )
}

export function nothingUnfinished(): RequestError {
  return new RequestError(404, 'No restore or undo was left unfinished')
}

type FileSide = { binary: true; truncated?: true } | { binary: false; content: string; truncated?: true }

async function readSide(
  store: CheckpointStore,
  project: ProjectRecord,
  commit: string,
  path: string,
): Promise<FileSide | null> {
  if (mediaFileInfo(path)) return { binary: true }
  try {
    const bytes = await store.read(project, commit, path, MAX_SIDE_BYTES)
    if (!bytes) return null
    const content = decodeText(bytes)
    return content === undefined ? { binary: true } : { binary: false, content }
  } catch (error) {
    if (!(error instanceof CheckpointFileTooLargeError)) throw error
    const content = decodeCutText(error.preview)
    return content === undefined
      ? { binary: true, truncated: true }
      : { binary: false, content, truncated: true }
  }
}

/** Text whose last character may have been cut off. */
function decodeCutText(bytes: Buffer): string | undefined {
  for (let cut = 0; cut <= MAX_CUT_BYTES; cut++) {
    const content = decodeText(bytes.subarray(0, bytes.length - cut))
    if (content !== undefined) return content
  }
  return undefined
}

function decodeText(bytes: Buffer): string | undefined {
  if (bytes.includes(0)) return undefined
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return undefined
  }
}
