/*
 * Builds what a plugin's page may see of its project's past: the turns that changed files, and the
 * usage rows. History goes through the conversations one at a time, takes the user messages with
 * changes from each one's branch, and merges them into a single sorted list that also decides when
 * to stop. Usage is a plain filter over rows that the caller has already loaded.
 */
import type { ConversationSummary, UserMessageItem } from '#shared/agent/turns.ts'
import { definedOnly } from '#shared/core/record.ts'
import { shortened } from '#shared/core/text-start.ts'
import type { UsageRow } from '#shared/models/usage-stats.ts'
import type { PluginHistoryTurn, PluginUsageRow } from '#shared/plugins/pages/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { conversationItems } from '../../agent/conversations/conversation-items.ts'
import type { ConversationManager } from '../../agent/conversations/index.ts'

const HISTORY_MESSAGE_MAX_CHARS = 2000
const HISTORY_CONVERSATIONS_MAX = 50

export type HistoryConversations = Pick<ConversationManager, 'list' | 'get' | 'view'>

/** The project's newest turns that changed files, newest first. */
export async function projectHistory(
  project: ProjectRecord,
  conversations: HistoryConversations,
  limit: number,
): Promise<PluginHistoryTurn[]> {
  // Sorted again after each conversation, so index `limit - 1` holds the oldest turn that would
  // still be returned. With a limit of 2 and times 90 and 70, a conversation updated at 60 ends
  // the loop; with fewer than `limit` turns nothing does.
  const found: { time: number; turn: PluginHistoryTurn }[] = []
  // Both the cut and the early stop count on the list being ordered by latest update first.
  for (const summary of (await conversations.list(project)).slice(0, HISTORY_CONVERSATIONS_MAX)) {
    const updated = Date.parse(summary.updatedAt)
    // No turn is newer than its conversation, so none of the rest can make the list.
    if (updated < (found[limit - 1]?.time ?? -Infinity)) break
    // A conversation that can't be read adds no turns instead of failing the whole history. A
    // message without a time is sorted by its conversation's, though its `at` stays undefined.
    for (const message of await changingMessages(project, conversations, summary.id).catch(() => []))
      found.push({ time: message.timestamp ?? updated, turn: historyTurn(summary, message) })
    found.sort((first, second) => second.time - first.time)
  }
  return found.slice(0, limit).map(({ turn }) => turn)
}

export function projectUsage(rows: readonly UsageRow[], id: string): PluginUsageRow[] {
  // The project's id is taken off each row that is kept.
  return rows.flatMap(({ projectId, ...row }) => (projectId === id ? [row] : []))
}

async function changingMessages(project: ProjectRecord, conversations: HistoryConversations, id: string) {
  const stored = await conversations.get(project, id)
  if (!stored) return []
  const branch = (await conversations.view(project, stored)).getBranch()
  return conversationItems(branch, { markInterrupted: false })
    .filter((item) => item.type === 'userMessage')
    .filter(({ changes }) => changes?.items?.length)
}

function historyTurn({ id, title }: ConversationSummary, { text, timestamp, changes }: UserMessageItem) {
  return definedOnly({
    conversation: { id, title },
    at: timestamp === undefined ? undefined : new Date(timestamp).toISOString(),
    message: shortened(text, HISTORY_MESSAGE_MAX_CHARS),
    changes: changes?.items?.map(({ path, kind, lines }) => definedOnly({ path, kind, lines })) ?? [],
    undone: changes?.undone,
  })
}
