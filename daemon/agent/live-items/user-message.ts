import { CHECKPOINT_ENTRY, parseStoredCheckpoint } from '../../history/checkpoint-extension.ts'
import { emptyStreamState, type ActiveTurn } from '../agent-manager/active-turn.ts'
import { carryTurnEnds } from '../branch-carry.ts'
import { appendPromptDetails } from '../messages/prompt-details.ts'
import { shownParts } from '../messages/user-message-items.ts'
import { dropEmptyAnswer } from './half-answer.ts'
import type { LiveItems } from './index.ts'
import { endRetry } from './interruptions.ts'

/** A message of the run begins: the one it was started with, or a queued one, which becomes a turn of its own. */
export function startUserMessage(items: LiveItems, turn: ActiveTurn, text: string) {
  const { host } = items
  const session = items.session(turn)
  const isFirst = !turn.userMessageStarted
  turn.userMessageStarted = true
  turn.isUnstored = true
  if (turn.left && session) carryTurnEnds(session.sessionManager, turn.left, true)
  turn.entryBeforeMessage = session?.sessionManager.getBranch().at(-1)?.id
  if (isFirst && session?.emitsInitialUserMessage) return

  const { projectId, conversationId } = turn
  const next = host.nextQueued(projectId, conversationId, text)
  if (!next) return
  if (session) appendPromptDetails(session.sessionManager, next, next.wirePrompt)
  host.takeQueued(projectId, conversationId, next)
  // Replay doesn't keep images, so a client that missed these events must reload the conversation.
  if (turn.images.length > 0 && turn.startedEventId !== undefined)
    host.events.expireThrough(projectId, turn.startedEventId)
  if (next.images.length > 0) host.events.expireThrough(projectId, next.queuedEventId)

  if (turn.retryItemId) {
    endRetry(items, turn, { success: true })
    dropEmptyAnswer(items, turn)
  }
  const { turnId, prompt, mentions, images, references, attachments, uploads, attachmentContext } = next
  Object.assign(turn, emptyStreamState(), {
    turnId,
    prompt,
    mentions,
    images,
    references,
    attachments,
    uploads,
    attachmentContext,
    checkpointId: undefined,
    source: undefined,
    initiator: undefined,
  })
  host.setState(projectId, conversationId, { status: turn.status })
  const scope = { conversationId, turnId }
  const data = { prompt, ...shownParts(next) }
  const replayData = images.length > 0 ? { prompt } : undefined
  const started = host.events.publish(projectId, 'agent.started', data, scope, replayData)
  turn.startedEventId = started.id
  turn.startedAt = Date.parse(started.timestamp)
  host.events.publish(projectId, 'prompt.removed', {}, scope)
}

/** The snapshot before a message is recorded by now, and the message itself is stored right after this. */
export function endUserMessage(items: LiveItems, turn: ActiveTurn, message: object) {
  const { turnId: id } = turn
  queueMicrotask(() => {
    const entries = items.session(turn)?.sessionManager.getBranch() ?? []
    // On a full disk it isn't: then it comes back to the person when the turn is closed.
    const stored = entries.findLast((entry) => entry.type === 'message' && entry.message === message)
    if (!stored) return
    if (turn.turnId === id) turn.isUnstored = false
    turn.left = undefined
    items.host.messageStored(turn, id, stored.id)
  })
  const checkpointId = newCheckpoint(items, turn)
  if (!checkpointId) return
  turn.hasCheckpoint = true
  turn.checkpointId = checkpointId
  const { projectId, conversationId, turnId } = turn
  items.host.events.publish(projectId, 'checkpoint.created', { checkpointId }, { conversationId, turnId })
}

/** Only an entry written since the message began counts: an edit leaves the replaced message's checkpoint before it. */
function newCheckpoint(items: LiveItems, turn: ActiveTurn): string | undefined {
  const branch = items.session(turn)?.sessionManager.getBranch() ?? []
  const before = branch.findLastIndex(({ id }) => id === turn.entryBeforeMessage)
  const candidates = before === -1 ? branch.slice(-1) : branch.slice(before + 1)
  for (const entry of candidates.reverse()) {
    if (entry.type !== 'custom' || entry.customType !== CHECKPOINT_ENTRY) continue
    if (parseStoredCheckpoint(entry.data)) return entry.id
  }
  return undefined
}
