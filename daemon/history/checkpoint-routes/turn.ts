import { isRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { findProject } from '../../core/http/find-project.ts'
import { CHECKPOINT_RESTORED_ENTRY, type TurnRange, turnRange } from '../checkpoint-extension.ts'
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
  const taken = Date.parse(branch.find(({ id }) => id === checkpointId)?.timestamp ?? '')
  if (cleared !== undefined && taken < cleared) {
    throw new RequestError(404, 'The file history of this turn was cleared', { code: 'checkpoint_cleared' })
  }
  return { project, conversation, range }
}

/** Finds the conversation that an interrupted restore had already rewound. */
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
    const rewind = branch.findLast(({ customType }) => customType === CHECKPOINT_RESTORED_ENTRY)
    const isOfRestore = isRecord(rewind?.data) && rewind.data.undo === unfinished
    if (isOfRestore && Date.parse(rewind.timestamp ?? '') >= since) return { conversation, entry: rewind.id }
  }
  return undefined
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
