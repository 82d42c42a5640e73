import { Type } from 'typebox'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { StoredCheckpointUndone, TurnRange } from '../checkpoint-extension.ts'
import type { CheckpointStore } from '../checkpoint-store/index.ts'
import { CheckpointConflictError, type UndoOptions } from '../checkpoint-store/undo.ts'
import { nothingUnfinished } from './history-routes.ts'
import type { Conversation, HistoryServices, UndoneFiles } from './services.ts'
import { findConversation, findRewound, findTurn, TURN_ROUTE, type TurnParams } from './turn.ts'
import { changeWorkspace } from './workspace-change.ts'

const UndoBody = Type.Object({
  conflicts: Type.Optional(Type.Enum(['keep', 'overwrite'])),
  /** The files that the person agreed to overwrite. */
  expected: Type.Optional(Type.Array(Type.String())),
})
type UndoBody = Type.Static<typeof UndoBody>

/** Takes a project's files back, or puts them back again. */
export function undoRoutes<Stored extends Conversation>(
  server: HttpServer,
  services: HistoryServices<Stored>,
) {
  const { events, projects, rewind, store } = services

  for (const direction of ['undo', 'reapply'] as const) {
    server.post<{ Params: TurnParams; Body: UndoBody }>(
      `${TURN_ROUTE}/${direction}`,
      {
        schema: { body: UndoBody },
        preValidation: async (request) => {
          request.body ??= {}
        },
      },
      async ({ params, body }, reply) => {
        const { projectId, conversationId, checkpointId } = params
        const conflicts = conflictChoice(body)
        await findTurn(params, services)
        try {
          return await changeWorkspace(projectId, { kind: direction }, services, async (run) => {
            const conversation = await findConversation(run.project, conversationId, services)
            const result = await rewind.undoCheckpoint(
              run.project,
              conversation,
              checkpointId,
              async (range, undone) => {
                const files = await undoFiles(store, run.project, range, undone, { direction, conflicts })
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
            }
            return { changed, conflicts: left, undone, kept }
          })
        } catch (error) {
          if (!(error instanceof CheckpointConflictError)) throw error
          const { message, blocked } = error
          const isBlocked = blocked.length > 0
          const named = body.conflicts === 'overwrite' && isBlocked ? blocked : error.conflicts
          return reply
            .code(409)
            .send({ error: message, conflicts: named, ...(isBlocked && { blocked: true }) })
        }
      },
    )
  }

  server.post<{ Params: TurnParams }>(`${TURN_ROUTE}/restore`, async ({ params }, reply) => {
    const { projectId, conversationId, checkpointId } = params
    const context = { kind: 'restore', checkpointId, conversationId } as const
    await changeWorkspace(projectId, context, services, async ({ project, track }) => {
      const conversation = await findConversation(project, conversationId, services)
      await rewind.restoreCheckpoint(project, conversation, checkpointId, async (commit, complete) => {
        track((await store.restore(project, commit, complete)).changed)
      })
    })
    return reply.code(204).send()
  })

  server.post<{ Params: { projectId: string } }>(
    '/projects/:projectId/checkpoints/unfinished/restore',
    async ({ params }, reply) => {
      const rewound = await findRewound(findProject(projects, params), services)
      const context = { kind: 'recovery', conversationId: rewound?.conversation.summary.id } as const
      await changeWorkspace(params.projectId, context, services, async ({ project, track }) => {
        const unfinished = await store.unfinished(project)
        if (unfinished === undefined) throw nothingUnfinished()
        const restoreFiles = async (complete?: () => Promise<void>) => {
          track((await store.restore(project, unfinished, complete)).changed)
        }
        await rewind.restoreUnfinished(project, restoreFiles, rewound)
      })
      return reply.code(204).send()
    },
  )
}

function conflictChoice({ conflicts, expected }: UndoBody): UndoOptions['conflicts'] {
  if (conflicts !== 'overwrite') return conflicts
  if (!expected) throw new RequestError(400, 'The files to overwrite are required')
  return { overwrite: expected }
}

interface UndoChoice {
  direction: 'undo' | 'reapply'
  conflicts: UndoOptions['conflicts']
}

async function undoFiles(
  store: CheckpointStore,
  project: ProjectRecord,
  range: TurnRange,
  undone: StoredCheckpointUndone | undefined,
  { direction, conflicts }: UndoChoice,
): Promise<UndoneFiles> {
  const pending = await pendingPaths(store, project, range, undone)
  const isReapply = direction === 'reapply'
  const result = await store.undo(project, range, { conflicts, ...(isReapply && { reapply: pending }) })
  const changed = new Set(result.changed)
  const kept = result.conflicts.filter((path) => !changed.has(path))
  // What came back, or already matched, no longer waits.
  const waiting = isReapply
    ? Object.fromEntries(Object.entries(pending).filter(([path]) => kept.includes(path)))
    : pending

  const mayDiffer = Object.keys(waiting).length > 0 || (!isReapply && changed.size > 0)
  const remaining = mayDiffer ? await countRemaining(store, project, range, kept) : 0
  return { ...result, kept: remaining, conflicts: kept, ...(isReapply && { reapply: waiting }) }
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
  const differing = await differingNow(store, project, range.before)
  const turn = await store.diff(project, range.before, range.after)
  return Object.fromEntries(
    turn.filter(({ path }) => !differing.has(path)).map(({ path }) => [path, undone.previous]),
  )
}

/** The turn's files that are not back at their state before it. */
async function countRemaining(
  store: CheckpointStore,
  project: ProjectRecord,
  range: TurnRange,
  kept: string[],
): Promise<number> {
  const differing = await differingNow(store, project, range.before)
  const turn = await store.diff(project, range.before, range.after)
  return turn.filter(({ path }) => kept.includes(path) || differing.has(path)).length
}

async function differingNow(
  store: CheckpointStore,
  project: ProjectRecord,
  commit: string,
): Promise<Set<string>> {
  const now = await store.snapshot(project)
  return new Set((await store.diff(project, commit, now)).map(({ path }) => path))
}
