import { Type } from 'typebox'
import { HistoryClearing, type CheckpointChange, type FileSide } from '#shared/history/api.ts'
import { mediaFileInfo } from '#shared/media/media-files.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import { withProject } from '../../projects/routes/with-project.ts'
import { decodeText } from '../../projects/workspace/read-file.ts'
import type { StoredCheckpointUndone } from '../checkpoint-extension.ts'
import { CheckpointFileTooLargeError } from '../checkpoint-objects/object-file.ts'
import { isMergeable } from '../checkpoint-store/canvas-merge.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import { ProjectWriteError } from '../project-writes.ts'
import type { CheckpointRouteServices } from './services.ts'
import { findTurn, type TurnParams } from './turn.ts'

const MAX_SIDE_BYTES = 256 * 1024

const FileQuery = Type.Object({ path: Type.Optional(Type.String()) })
/** Milliseconds since the epoch. */
const HistoryQuery = Type.Object({ before: Type.Optional(Type.String({ pattern: '^\\d{1,16}$' })) })

/** Reads a project's file history, and clears it. */
export function historyRoutes(server: HttpServer, services: CheckpointRouteServices) {
  const { store, projects } = services
  const refuse = refusedAs(409)

  route(
    server,
    'GET /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/changes',
    ({ params }) => withProject(projects, params, () => turnChanges(services, params)).catch(refuse),
  )
  route(
    server,
    'GET /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/file',
    { query: FileQuery },
    ({ params, query }) => turnFile(services, params, query.path).catch(refuse),
  )
  route(
    server,
    'GET /projects/:projectId/checkpoints/history',
    { query: HistoryQuery },
    ({ params, query }) => {
      const before = query.before === undefined ? undefined : Number(query.before)
      return historySize(services, findProject(projects, params), before).catch(refuse)
    },
  )
  route(
    server,
    'POST /projects/:projectId/checkpoints/history/clear',
    { body: HistoryClearing },
    ({ params, body }) => clearHistory(services, params, body.before).catch(refuse),
  )
  route(server, 'GET /projects/:projectId/checkpoints/unfinished', async ({ params }) => ({
    unfinished: (await store.unfinished(findProject(projects, params)).catch(refuse)) !== undefined,
  }))
  route(server, 'GET /projects/:projectId/checkpoints/unfinished/changes', ({ params }) =>
    unfinishedChanges(services, findProject(projects, params)).catch(refuse),
  )
}

async function turnChanges(
  services: CheckpointRouteServices,
  params: TurnParams,
): Promise<{ changes: CheckpointChange[] }> {
  const { store, agents } = services
  await agents.turnsClosed(params.projectId)
  const { project, range, undone } = await findTurn(params, services)
  const { items } = await store.summarize(project, range.before, range.after)
  if (isBusy(services, project)) return { changes: items }

  const now = await services.snapshot(project)
  const [sinceBefore, sinceAfter] = await Promise.all(
    [range.before, range.after].map((commit) => store.differing(project, commit, now)),
  )
  const isAsUndone = await undoneFiles(store, project, undone, now)
  const stateOf = (path: string) => {
    if (!sinceAfter!.has(path)) return 'applied'
    return !sinceBefore!.has(path) || isAsUndone(path) ? 'undone' : 'changed'
  }
  return { changes: items.map((item) => ({ ...item, state: stateOf(item.path) })) }
}

/**
 * Returns a test for whether a file is as an undo left it. One that overwrote what others had changed may have gone back
 * further than to before the turn.
 */
async function undoneFiles(
  store: CheckpointStore,
  project: ProjectRecord,
  { reapply = {}, left = {} }: Partial<StoredCheckpointUndone> = {},
  now: string,
): Promise<(path: string) => boolean> {
  const leftOf = (path: string) => left[reapply[path] ?? '']
  const paths = new Set(Object.keys(reapply).filter((path) => leftOf(path) && !isMergeable(path)))
  const commits = new Set(paths.values().map((path) => leftOf(path)!))
  const since = new Map<string, Set<string>>()
  for (const commit of commits) since.set(commit, await store.differing(project, commit, now))
  return (path) => paths.has(path) && !since.get(leftOf(path)!)!.has(path)
}

async function turnFile(services: CheckpointRouteServices, params: TurnParams, path: string | undefined) {
  if (!path) throw new RequestError(400, 'File path is required')
  const { store } = services
  const { project, range } = await findTurn(params, services)
  const change = (await store.diff(project, range.before, range.after)).find((item) => item.path === path)
  if (!change) throw new RequestError(404, 'File not found')
  const [before, after] = await Promise.all([
    change.kind === 'added' ? null : readSide(store, project, range.before, path),
    change.kind === 'removed' ? null : readSide(store, project, range.after, path),
  ])
  return { path, before, after }
}

async function historySize(
  { store, history }: CheckpointRouteServices,
  project: ProjectRecord,
  before: number | undefined,
) {
  if (before === undefined) return { bytes: (await store.usage(project))?.held ?? 0 }
  const { named, turns } = await history(project, before)
  const usage = await store.usage(project, async () => named)
  return { bytes: usage?.held ?? 0, removableBytes: usage?.bytes ?? 0, turns }
}

async function clearHistory(
  services: CheckpointRouteServices,
  params: { projectId: string },
  before: number,
) {
  const { store, writes, projects, events, history } = services
  // A time in the future would also clear the turns that run until then.
  if (before > Date.now()) {
    throw new RequestError(400, 'The time to clear the file history before is ahead of now')
  }
  const project = findProject(projects, params)
  if (isBusy(services, project)) throw workBusy(services, project)
  const result = await store.clear(project, async () => (await history(project, before)).named, {
    before,
    proceed: () =>
      projects.get(project.id) !== undefined && !writes.isMutating(project.id) && !isBusy(services, project),
  })
  if (!result) {
    throw new ProjectWriteError(
      'Wait for the workspace to be free before clearing its file history.',
      'workspace_busy',
    )
  }
  events.publish(project.id, 'history.cleared', { before })
  return result
}

async function unfinishedChanges({ store, writes }: CheckpointRouteServices, project: ProjectRecord) {
  const unfinished = await store.unfinished(project)
  if (unfinished === undefined) throw nothingUnfinished()
  const now = await writes.exclusive(project.id, () => store.snapshot(project))
  return { changes: await store.diff(project, now, unfinished) }
}

function isBusy({ agents, busy }: CheckpointRouteServices, project: ProjectRecord) {
  return agents.isProjectBusy(project.id) || busy(project)
}

/** A vendor that can't be reached may hold a film for days, so its refusal says how to end that. */
export function workBusy(
  { agents, generating }: CheckpointRouteServices,
  { id }: ProjectRecord,
): ProjectWriteError {
  const title = agents.isProjectBusy(id) ? undefined : generating(id)
  if (title !== undefined)
    return new ProjectWriteError(
      `"${title}" is still being generated on the Canvas. Stop it there, or try again when it is done.`,
      'generation_running',
      { title },
    )
  return new ProjectWriteError(
    'Wait for agents, generation jobs and publishing to finish before undoing files.',
    'workspace_busy',
  )
}

export function nothingUnfinished(): RequestError {
  return new RequestError(404, 'No restore or undo was left unfinished')
}

async function readSide(
  store: CheckpointStore,
  project: ProjectRecord,
  commit: string,
  path: string,
): Promise<FileSide> {
  if (mediaFileInfo(path)) return { binary: true }
  try {
    const bytes = await store.read(project, commit, path, MAX_SIDE_BYTES)
    if (!bytes) return null
    const content = decodeText(bytes)
    return content === undefined ? { binary: true } : { binary: false, content }
  } catch (error) {
    if (!(error instanceof CheckpointFileTooLargeError)) throw error
    const content = decodeText(error.preview, true)
    return content === undefined
      ? { binary: true, truncated: true }
      : { binary: false, content, truncated: true }
  }
}
