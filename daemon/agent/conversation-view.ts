import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import type { ConversationView } from '#shared/agent/conversation-view.ts'
import { groupThreadItems, type ThreadItem } from '#shared/agent/turns.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { CHECKPOINT_UNDONE_ENTRY, TURN_END_ENTRY } from '../history/checkpoint-extension.ts'
import type { AgentManager } from './agent-manager/index.ts'
import type { AgentNoticeLog } from './agent-notices.ts'
import type { ConversationSettingsService } from './conversation-settings/index.ts'
import type { ConversationImageStore } from './conversations/conversation-images.ts'
import { conversationItems } from './conversations/conversation-items.ts'
import type { ConversationManager, StoredConversation } from './conversations/index.ts'
import type { ScheduledMessages } from './deferred-messages/scheduled-messages.ts'

export interface ConversationViewServices {
  conversations: ConversationManager
  images: ConversationImageStore
  agents: AgentManager
  settings: ConversationSettingsService
  scheduledMessages: ScheduledMessages
  events: RuntimeEventBus
  notices: AgentNoticeLog
  /** When the project's file history was last cleared, in milliseconds. */
  historyCleared: (project: ProjectRecord) => Promise<number | undefined>
}

/** The longest output that comes with the conversation. */
const MAX_VIEW_OUTPUT = 1000

export async function readConversation(
  services: ConversationViewServices,
  project: ProjectRecord,
  conversation: StoredConversation,
): Promise<ConversationView> {
  const { agents, images, events, notices, scheduledMessages } = services
  const { id } = conversation.summary
  const settings = await services.settings.read(project, conversation)
  const clearedBefore = await services.historyCleared(project)
  const branch = await readSettledBranch(services, project, conversation)

  // No `await` from here on: items, state and cursor must be one consistent snapshot.
  const items = currentItems(agents, { project, conversation }, branch, clearedBefore)
  // Once this turn is closed, its items have other ids, by which a window that opened now couldn't ask for their results.
  const unstoredTurnId = agents.activeItems(project.id, id)[0]?.turnId
  const nativeActivity = agents.nativeActivity(project.id, id)
  return {
    conversation: conversation.summary,
    agent: agents.agentState(conversation),
    settings,
    turns: groupThreadItems(
      id,
      items.map((item) =>
        images.item(project.id, item.turnId === unstoredTurnId ? item : withoutLongResult(item)),
      ),
      agents.activeTurnId(project.id, id),
    ),
    cursor: events.cursor,
    eventEpoch: notices.epoch,
    pendingPrompts: agents.pendingPrompts(project.id, id).map((prompt) => ({
      ...prompt,
      images: prompt.images.map((image) => images.project(project.id, image)),
    })),
    scheduledMessages: scheduledMessages.list(project.id, id),
    ...(nativeActivity !== undefined && { nativeActivity }),
  }
}

/** What a conversation keeps folded away can be nearly all of its size. */
function withoutLongResult(item: ThreadItem): ThreadItem {
  if (item.type !== 'dynamicToolCall' && item.type !== 'mcpToolCall') return item
  const { output = '', fileDiff, ...call } = item
  return fileDiff || output.length > MAX_VIEW_OUTPUT ? { ...call, isResultOmitted: true } : item
}

/** The items of one turn, with their whole results. */
export async function readTurnItems(
  services: Pick<ConversationViewServices, 'conversations' | 'agents' | 'images'>,
  project: ProjectRecord,
  conversation: StoredConversation,
  turnId: string,
): Promise<ThreadItem[]> {
  const branch = await readSettledBranch(services, project, conversation)
  return currentItems(services.agents, { project, conversation }, branch)
    .filter((item) => item.turnId === turnId)
    .map((item) => services.images.item(project.id, item))
}

/** Reads the branch, and retries when a turn started or closed during the read. */
export async function readSettledBranch(
  { conversations, agents }: Pick<ConversationViewServices, 'conversations' | 'agents'>,
  project: ProjectRecord,
  conversation: StoredConversation,
): Promise<readonly SessionEntry[]> {
  const { id } = conversation.summary
  for (;;) {
    const start = agents.activeStart(project.id, id)
    const ends = agents.turnEndsRecorded(project.id, id)
    const branch = (await conversations.view(project, conversation)).getBranch()
    const isSameRun = !start || agents.activeStart(project.id, id)?.id === start.id
    if (isSameRun && agents.turnEndsRecorded(project.id, id) === ends) return branch
  }
}

/** The items of a branch that was just read, with the running turn's taken from memory. */
export function currentItems(
  agents: AgentManager,
  { project, conversation }: { project: ProjectRecord; conversation: StoredConversation },
  branch: readonly SessionEntry[],
  clearedBefore?: number,
): ThreadItem[] {
  const { id } = conversation.summary
  const start = agents.activeStart(project.id, id)
  if (!start) return conversationItems(branch, { markInterrupted: true, clearedBefore })
  return [
    ...conversationItems(entriesBefore(branch, start.timestamp), { markInterrupted: false, clearedBefore }),
    ...agents.activeItems(project.id, id),
  ]
}

/**
 * Drops the entries of the running turn, which is shown from memory. An earlier turn's end may be among them, and
 * stays.
 */
function entriesBefore(branch: readonly SessionEntry[], start: string): SessionEntry[] {
  return branch.filter(
    (entry) =>
      Date.parse(entry.timestamp) < Date.parse(start) ||
      (entry.type === 'custom' && [TURN_END_ENTRY, CHECKPOINT_UNDONE_ENTRY].includes(entry.customType)),
  )
}
