import type { FastifyRequest } from 'fastify'
import { CANVAS_INDEX_FILE } from '#shared/canvas/canvas-document.ts'
import { UndoRequest, type UndoResult } from '#shared/history/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { route } from '../../core/http/route.ts'
import { withProject } from '../../projects/routes/with-project.ts'
import type { StoredCheckpointUndone, TurnRange } from '../checkpoint-extension.ts'
import { isNeverConflict } from '../checkpoint-store/canvas-undo.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import { CheckpointConflictError, type UndoOptions } from '../checkpoint-store/undo.ts'
import { nothingUnfinished } from './history-routes.ts'
import type { ChangedTurn, CheckpointRouteServices, UndoneFiles } from './services.ts'
import { takenWork } from './taken-work.ts'
import { findConversation, findRewound, findTurn, type TurnParams } from './turn.ts'
import { changeWorkspace, type ChangeRun } from './workspace-change.ts'

/** The body of an undo may be left out. */
const undoOptions = {
  body: UndoRequest,
  preValidation: async (request: FastifyRequest) => {
    request.body ??= {}
  },
}

/** Takes a project's files back, or puts them back again. */
export function undoRoutes(server: HttpServer, services: CheckpointRouteServices) {
  const { projects } = services
  const refuse = refusedAs(409)
  const undo = (params: TurnParams, request: UndoRequest & Pick<UndoChoice, 'direction'>) =>
    withProject(projects, params, () => undoTurn(services, params, request)).catch(refuse)

  route(
    server,
    'POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/undo',
    undoOptions,
    ({ params, body }) => undo(params, { ...body, direction: 'undo' }),
  )
  route(
    server,
    'POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/reapply',
    undoOptions,
    ({ params, body }) => undo(params, { ...body, direction: 'reapply' }),
  )
  route(
    server,
    'POST /projects/:projectId/conversations/:conversationId/checkpoints/:checkpointId/restore',
    ({ params }) => withProject(projects, params, () => restoreTurn(services, params)).catch(refuse),
  )
  route(server, 'POST /projects/:projectId/checkpoints/unfinished/restore', ({ params }) =>
    withProject(projects, params, (project) => recoverUnfinished(services, project)).catch(refuse),
  )
}

async function undoTurn(
  services: CheckpointRouteServices,
  params: TurnParams,
  request: UndoRequest & Pick<UndoChoice, 'direction'>,
): Promise<UndoResult> {
  const { events, rewind, store } = services
  const { projectId, conversationId, checkpointId } = params
  const { direction } = request
  const conflicts = conflictChoice(request)
  const { began } = await findTurn(params, services)

  const undo = async (run: ChangeRun) => {
    const conversation = await findConversation(run.project, conversationId, services)
    const result = await rewind.undoCheckpoint(
      run.project,
      conversation,
      checkpointId,
      async (found, record) => {
        const turn = await withoutClearedTurns(store, run.project, found)
        if (direction === 'reapply' && turn.undone && (await createdCanvas(store, run.project, turn.range))) {
          await services.removeUntouchedCanvas(run.project)
        }
        const files = await undoFiles(store, run.project, turn, {
          direction,
          conflicts,
          began,
          quiet: run.interrupt,
          record,
        })
        run.track(files.changed)
        return files
      },
      direction,
    )
    const undone = Object.keys(result.reapply).length > 0
    const { changed, conflicts: left, kept } = result
    if (changed.length > 0 || left.length === 0) {
      const type = direction === 'undo' ? 'workspace.undone' : 'workspace.reapplied'
      const isTold = direction === 'reapply' || !undone
      const data = { checkpointId, kept, ...(isTold && { undone }) }
      run.afterwards(() => events.publish(projectId, type, data, { conversationId }))
      for (const { conversationId, ...other } of result.others)
        run.afterwards(() => events.publish(projectId, 'workspace.undone', other, { conversationId }))
    }
    return { changed, conflicts: left, undone, kept }
  }
  return changeWorkspace(projectId, { kind: direction }, services, undo).catch((error: unknown) => {
    throw error instanceof CheckpointConflictError ? conflictRefusal(error, request) : error
  })
}

/** After the person chose to overwrite, only the files that can't be overwritten are named. */
function conflictRefusal(refusal: CheckpointConflictError, request: UndoRequest) {
  const { message, conflicts, blocked } = refusal
  if (blocked.length === 0) return new RequestError(409, message, refusal.details)
  const named = request.conflicts === 'overwrite' ? blocked : conflicts
  return new RequestError(409, message, { conflicts: named, blocked: true })
}

async function restoreTurn(
  services: CheckpointRouteServices,
  { projectId, conversationId, checkpointId }: TurnParams,
) {
  const { rewind, store } = services
  const context = { kind: 'restore', checkpointId, conversationId } as const
  await changeWorkspace(projectId, context, services, async ({ project, interrupt, track }) => {
    const conversation = await findConversation(project, conversationId, services)
    await interrupt()
    await rewind.restoreCheckpoint(project, conversation, checkpointId, async (commit, complete) => {
      track((await store.restore(project, commit, complete)).changed)
    })
  })
}

async function recoverUnfinished(services: CheckpointRouteServices, project: ProjectRecord) {
  const { rewind, store } = services
  const rewound = await findRewound(project, services)
  const context = { kind: 'recovery', conversationId: rewound?.conversation.summary.id } as const
  await changeWorkspace(project.id, context, services, async ({ interrupt, track }) => {
    const unfinished = await store.unfinished(project)
    if (unfinished === undefined) throw nothingUnfinished()
    await interrupt()
    const restoreFiles = async (complete?: () => Promise<void>) => {
      track((await store.restore(project, unfinished, complete)).changed)
    }
    await rewind.restoreUnfinished(project, restoreFiles, rewound)
  })
}

function conflictChoice({ conflicts, expected }: UndoRequest): UndoOptions['conflicts'] {
  if (conflicts !== 'overwrite') return conflicts
  if (!expected) throw new RequestError(400, 'The files to overwrite are required')
  return { overwrite: expected }
}

async function createdCanvas(store: CheckpointStore, project: ProjectRecord, { before, after }: TurnRange) {
  const changes = await store.diff(project, before, after)
  return changes.some(({ path, kind }) => path === CANVAS_INDEX_FILE && kind === 'added')
}

/**
 * Leaves out other turns whose file history was cleared. Nothing brings their work back, so a reapply asks before it
 * overwrites it.
 */
async function withoutClearedTurns(
  store: CheckpointStore,
  project: ProjectRecord,
  turn: ChangedTurn,
): Promise<ChangedTurn> {
  const cleared = new Set<string | undefined>()
  for (const { checkpoint, range } of turn.later) {
    const isHeld = (await store.held(project, range.before)) && (await store.held(project, range.after))
    if (!isHeld) cleared.add(checkpoint)
  }
  const { undone, later } = turn
  const left = Object.entries(undone?.left ?? {}).filter(([source]) => !cleared.has(undone?.by?.[source]))
  return {
    ...turn,
    later: later.filter(({ checkpoint }) => !cleared.has(checkpoint)),
    undone: undone && { ...undone, left: Object.fromEntries(left) },
  }
}

interface UndoChoice {
  direction: 'undo' | 'reapply'
  conflicts: UndoOptions['conflicts']
  began: number
  quiet: () => Promise<boolean>
  record: (files: UndoneFiles) => void
}

async function undoFiles(
  store: CheckpointStore,
  project: ProjectRecord,
  { range, undone, later }: ChangedTurn,
  { direction, conflicts, began, quiet, record }: UndoChoice,
): Promise<UndoneFiles> {
  const pending = await pendingPaths(store, project, range, undone)
  const isReapply = direction === 'reapply'
  const options = {
    conflicts,
    quiet,
    left: undone?.left,
    ...(isReapply ? { reapply: pending } : { began, earlier: pending }),
  }
  const { promise: undoneFiles, resolve } = Promise.withResolvers<UndoneFiles>()
  await store.undo(project, range, options, async (result, now) => {
    // What the person agreed to overwrite was changed; of a board that was kept in part, the rest was.
    const isOverwritten = (path: string) => conflicts !== 'keep' && result.changed.includes(path)
    const kept = result.conflicts.filter((path) => !isOverwritten(path))
    // Paths that were reapplied, or already matched, are no longer pending.
    const waiting = isReapply
      ? Object.fromEntries(Object.entries(pending).filter(([path]) => kept.includes(path)))
      : pending

    const overwritten = result.conflicts.filter(isOverwritten)
    const isWaiting = isReapply && Object.keys(waiting).length > 0
    const hasUndone = !isReapply && result.changed.length > 0
    const mayTake = overwritten.length > 0 || later.some(({ returned }) => returned.length > 0)
    const commit = isWaiting || hasUndone || mayTake ? await now() : undefined
    const taken = commit && (await takenWork(store, project, { later, overwritten, ...result, left: commit }))
    const recorded = {
      ...result,
      kept: await countRemaining(store, project, range, kept, isWaiting ? commit : undefined),
      conflicts: kept,
      reapply: waiting,
      ...(hasUndone && commit && { snapshots: { source: result.source, left: commit } }),
      ...(taken && { taken }),
    }
    record(recorded)
    resolve(recorded)
  })
  return await undoneFiles
}

/** What an earlier undo took back and can still be brought back, by path with its snapshot. */
async function pendingPaths(
  store: CheckpointStore,
  project: ProjectRecord,
  range: TurnRange,
  undone: StoredCheckpointUndone | undefined,
): Promise<Record<string, string>> {
  if (!undone) return {}
  if (undone.reapply) return undone.reapply
  // Records of older releases don't name the paths. Only those still as before the turn were surely taken back.
  const now = await store.snapshot(project)
  const differing = await store.differing(project, range.before, now)
  const turn = await store.diff(project, range.before, range.after)
  return Object.fromEntries(
    turn.filter(({ path }) => !differing.has(path)).map(({ path }) => [path, undone.previous]),
  )
}

/** The turn's files that are not back: what was kept and, after a reapply, what is no longer as before the turn. */
async function countRemaining(
  store: CheckpointStore,
  project: ProjectRecord,
  range: TurnRange,
  kept: string[],
  reapplied: string | undefined,
): Promise<number> {
  const differing = reapplied ? await store.differing(project, range.before, reapplied) : new Set()
  if (kept.length + differing.size === 0) return 0
  const turn = await store.diff(project, range.before, range.after)
  const remaining = turn.filter(({ path }) => kept.includes(path) || differing.has(path))
  return remaining.filter(({ path }) => !isNeverConflict(path)).length
}
