import { isRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import {
  attemptsAt,
  CHECKPOINT_RESTORED_ENTRY,
  CHECKPOINT_UNDONE_ENTRY,
  lastUndo,
  parseStoredCheckpointUndone,
  type SessionEntry,
  type StoredCheckpointUndone,
  type TurnRange,
  turnRange,
} from '../checkpoint-extension.ts'
import type { Conversation, CheckpointRouteServices, Rewound } from './services.ts'

export interface TurnParams {
  projectId: string
  conversationId: string
  /** The entry that opened the turn. */
  checkpointId: string
}

interface FoundTurn {
  project: ProjectRecord
  conversation: Conversation
  range: TurnRange
  /** When the turn began, in milliseconds: with the first attempt at its message. */
  began: number
  /** What has been undone of it. */
  undone: StoredCheckpointUndone | undefined
}

type Services = Pick<CheckpointRouteServices, 'store' | 'projects' | 'conversations'>

export async function findTurn(params: TurnParams, services: Services): Promise<FoundTurn> {
  const { conversationId, checkpointId } = params
  const project = findProject(services.projects, params)
  const conversation = await findConversation(project, conversationId, services)
  const branch = (await services.conversations.view(project, conversation)).getBranch()
  const range = turnRange(branch, checkpointId)
  if (!range) throw new RequestError(404, 'Checkpoint not found')

  // The clear time decides, even if the snapshots still exist.
  const cleared = await services.store.cleared(project)
  const timeOf = (checkpoint: string) =>
    Date.parse(branch.find(({ id }) => id === checkpoint)?.timestamp ?? '')
  if (cleared !== undefined && timeOf(checkpointId) < cleared) {
    throw new RequestError(404, 'The file history of this turn was cleared', { code: 'checkpoint_cleared' })
  }
  const [first] = attemptsAt(branch, checkpointId)
  return { project, conversation, range, began: timeOf(first!), undone: lastUndo(branch, checkpointId) }
}

/** Finds the conversation in which an interrupted restore or undo was already recorded. */
export async function findRewound(
  project: ProjectRecord,
  { store, conversations }: Services,
): Promise<Rewound | undefined> {
  const unfinished = await store.unfinished(project)
  if (unfinished === undefined) return undefined
  // An earlier restore that changed no file names the same snapshot.
  const since = await store.unfinishedSince(project)
  for (const { id } of await conversations.list(project)) {
    const conversation = await conversations.get(project, id)
    if (!conversation) continue
    const branch = (await conversations.view(project, conversation)).getBranch()
    // The first of them: an undo also records what it took from other turns.
    const record = branch.find(
      (entry) => foundBy(entry) === unfinished && !(Date.parse(entry.timestamp ?? '') < since),
    )
    if (record) return { conversation, entry: record.id }
  }
  return undefined
}

/** The snapshot of the workspace as a recorded restore or undo found it. */
function foundBy({ customType, data }: SessionEntry): unknown {
  if (customType === CHECKPOINT_UNDONE_ENTRY) return parseStoredCheckpointUndone(data)?.previous
  return customType === CHECKPOINT_RESTORED_ENTRY && isRecord(data) ? data.undo : undefined
}

export async function findConversation(
  project: ProjectRecord,
  conversationId: string,
  { conversations }: Pick<Services, 'conversations'>,
): Promise<Conversation> {
  const conversation = await conversations.get(project, conversationId)
  if (!conversation) throw new RequestError(404, 'Conversation not found')
  return conversation
}
