/*
 * Starts, branches, opens, renames, archives, restores and deletes conversations, and keeps window
 * state, drafts and the host's open conversation in step with the service. New and branched
 * conversations both go through `openAtOnce`, which shows them under an id made here while the
 * request still runs; `returnTo` goes back if it fails. Renaming, archiving and restoring change
 * the list only after the service has answered, so a refused request leaves the list as it was.
 */
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ConversationSummary, ThreadItem } from '#shared/agent/turns.ts'
import { errorText } from '../../client/api-error.ts'
import {
  archiveConversation,
  branchConversation,
  createConversation,
  deleteArchivedConversation,
  unarchiveConversation,
  updateConversation,
} from '../../client/requests/conversations.ts'
import { DEFAULT_CONVERSATION_TITLE } from '../../shell/sidebar/conversation-title.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import type { ConversationState, ShownTurn } from '../conversation/conversation-state.ts'
import { latestConversation, stopFollowing } from '../window/open-window.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { focusComposer } from './next-message.ts'

/** The longest title that the service takes. */
const MAX_TITLE = 80

export async function startConversation(projectWindow: ProjectWindow) {
  const { projectId } = projectWindow
  const { model: last } = projectWindow.conversation.settings
  // Conversations with an outside agent stay with it; others begin with the person's default model.
  const model = last && isAgentRuntimeId(last.provider) ? last : undefined
  // The same id goes into the view and the request, so a draft written before the answer already
  // belongs to the right conversation.
  const id = crypto.randomUUID()
  await openAtOnce(projectWindow, { id, settings: { model } }, () =>
    createConversation(projectId, { id, model }),
  )
}

/** Goes on from an earlier answer in a conversation of its own. */
export async function branchFrom(projectWindow: ProjectWindow, entryId: string) {
  const { projectId } = projectWindow
  const { conversation, settings, turns } = projectWindow.conversation
  if (!conversation) return
  const id = crypto.randomUUID()
  // The cut turns and the current settings are only for display until the service answers; the
  // request names just the source conversation and the entry.
  await openAtOnce(projectWindow, { id, settings, turns: turnsUpTo(turns, entryId) }, () =>
    branchConversation(projectId, conversation.id, { id, entryId }),
  )
}

/**
 * Keeps whole turns before the answer and cuts its own turn right after it. With turns A, B and C,
 * and the answer second of B's three items, the result is A and B's first two items. If several
 * items of the turn carry the entry id, the cut follows the last. Without a match `findIndex`
 * gives -1, `turns[-1]` is undefined and the list is empty.
 */
function turnsUpTo(turns: readonly ShownTurn[], entryId: string): ShownTurn[] {
  const isAnswer = (item: ThreadItem) => item.type === 'agentMessage' && item.branchEntryId === entryId
  const at = turns.findIndex(({ items }) => items.some(isAnswer))
  const last = turns[at]
  return last
    ? [...turns.slice(0, at), { ...last, items: last.items.slice(0, last.items.findLastIndex(isAnswer) + 1) }]
    : []
}

/** The next thing is to write, as in a new conversation. */
export function openConversation(projectWindow: ProjectWindow, id: string) {
  // Focus is requested even when the conversation is already open; only the host call is skipped
  // then.
  focusComposer(projectWindow, id)
  if (id !== projectWindow.host.conversationId) projectWindow.host.openConversation(id)
}

interface NewConversationView extends Pick<ConversationState, 'settings'> {
  id: string
  turns?: ShownTurn[]
}

/** Shows a conversation before the service has created it, so that the person can write. */
async function openAtOnce(
  projectWindow: ProjectWindow,
  { id, settings, turns = [] }: NewConversationView,
  create: () => Promise<unknown>,
) {
  // `left` is taken before the dispatch below replaces the conversation, since `returnTo` needs
  // that state whole.
  const { projectId, conversation: left } = projectWindow
  const { project, lastEventId, eventEpoch = '' } = left
  // This check comes before `create()`, so a second call during a running creation sends no
  // request.
  if (!project || projectWindow.state.creatingConversation) return
  focusComposer(projectWindow, id)
  const creating = create()
  stopFollowing(projectWindow)
  projectWindow.set({ creatingConversation: creating })
  projectWindow.dispatch({ type: 'connection', status: 'connecting' })
  // The new view takes over the event cursor and epoch of the conversation being left, as the
  // service has given none for the new id yet.
  projectWindow.dispatch({
    type: 'initialized',
    project,
    detail: {
      conversation: newSummary(projectId, id),
      agent: { status: 'idle' },
      settings,
      turns,
      pendingPrompts: [],
      scheduledMessages: [],
      cursor: lastEventId,
      eventEpoch,
    },
  })
  projectWindow.host.openConversation(id)
  try {
    await creating
  } catch (error) {
    projectWindow.host.toast({ title: errorText(error), tone: 'danger' })
    returnTo(projectWindow, left, id)
  } finally {
    // Cleared after a failure too, or the check at the top would refuse every later conversation
    // in this window.
    projectWindow.set({ creatingConversation: undefined })
  }
}

/** What was written for a conversation that couldn't be created goes on in the one before it. */
function returnTo(projectWindow: ProjectWindow, left: ConversationState, failedId: string) {
  // Without an earlier conversation there is nowhere to go back to, so the draft stays under the
  // failed id.
  if (!left.conversation) return
  const { projectId } = projectWindow
  const former = { projectId, conversationId: left.conversation.id }
  composerDrafts.move({ projectId, conversationId: failedId }, former)
  focusComposer(projectWindow, former.conversationId)
  projectWindow.set({ conversation: { ...left, connection: 'connecting' } }) // at once, for the next letter
  projectWindow.host.openConversation(former.conversationId, true)
}

/**
 * `archive` recognises an unnamed conversation by this pair of values, the default title and a
 * message count of 0.
 */
function newSummary(projectId: string, id: string): ConversationSummary {
  const now = new Date().toISOString()
  return { id, projectId, title: DEFAULT_CONVERSATION_TITLE, createdAt: now, updatedAt: now, messageCount: 0 }
}

// The functions below throw; the conversation menu shows their errors.

export async function renameConversation(projectWindow: ProjectWindow, id: string, title: string) {
  const renamed = await updateConversation(projectWindow.projectId, id, title)
  const conversations = projectWindow.state.conversations.map((each) => (each.id === id ? renamed : each))
  projectWindow.set({ conversations })
}

/**
 * The title is stored before archiving and the list changes after it. An id missing from the list
 * counts as named, so its draft is neither used as a title nor discarded.
 */
export async function archive(projectWindow: ProjectWindow, id: string) {
  const { projectId } = projectWindow
  const archived = projectWindow.state.conversations.find((each) => each.id === id)
  const written = composerDrafts.get({ projectId, conversationId: id }).getSnapshot().prompt.trim()
  // The service keeps a conversation without a message only when it has a title. Restored, it has its draft again.
  const isUnnamed = archived?.messageCount === 0 && archived.title === DEFAULT_CONVERSATION_TITLE
  // `Array.from` splits by code points, so the cut never halves a surrogate pair. After 79 letters
  // an emoji is kept whole, where `slice(0, 80)` on the string would keep half of it.
  if (isUnnamed && written)
    await updateConversation(projectId, id, Array.from(written).slice(0, MAX_TITLE).join(''))
  await archiveConversation(projectId, id)
  if (isUnnamed && !written) composerDrafts.discard({ projectId, conversationId: id })
  const others = projectWindow.state.conversations.filter((each) => each.id !== id)
  projectWindow.set({ conversations: others })
  // Archiving a conversation that isn't open leaves the view alone. For the open one, the next is
  // picked from `others`, which no longer holds the archived id.
  if (projectWindow.host.conversationId !== id) return
  const next = latestConversation(projectId, others)
  if (next) projectWindow.host.openConversation(next.id, true)
  else await startConversation(projectWindow)
}

export async function restoreArchived(projectWindow: ProjectWindow, id: string) {
  const restored = await unarchiveConversation(projectWindow.projectId, id)
  // Newest first. Comparing the timestamps as strings works while they share one ISO format, as
  // `toISOString` gives. The sort is stable, so on a tie the restored conversation stays ahead.
  const conversations = [restored, ...projectWindow.state.conversations].toSorted((one, other) =>
    one.updatedAt < other.updatedAt ? 1 : one.updatedAt > other.updatedAt ? -1 : 0,
  )
  projectWindow.set({ conversations })
}

export async function deleteArchived({ projectId }: ProjectWindow, id: string) {
  await deleteArchivedConversation(projectId, id)
  // Reached only after a successful deletion; if the request throws, the draft remains.
  composerDrafts.discard({ projectId, conversationId: id })
}
