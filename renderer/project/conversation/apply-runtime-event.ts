import type { TurnChanges } from '#shared/agent/turns.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { publicationOf } from '#shared/publish/publish-v1.ts'
import { PUBLISH_CANCELLED } from '#shared/publish/publish-v1.ts'
import { knownErrorText } from '../../client/known-errors.ts'
import type { ConversationState, ShownTurn } from './conversation-state.ts'
import {
  buildUserTurn,
  closeTurn,
  finishTurn,
  isEmptyFinishedItem,
  isUnsent,
  removeTurnItem,
  updateTurnItem,
  updateUserMessages,
  upsertTurnItem,
} from './turn-items.ts'

/** Takes in an event that is newer than the state. */
export function applyRuntimeEvent(state: ConversationState, event: RuntimeEvent): ConversationState {
  const isOurs = state.conversation !== undefined && event.conversationId === state.conversation.id
  const notice = isBackgroundNews(event, isOurs) ? state.notice : undefined
  const next = { ...state, lastEventId: event.id, notice }
  return isOurs || !isOfOneConversation(event) ? changeByType(next, event) : next
}

/** Comes at any time, and often. A notice stays: it may say what the work in the background has refused. */
function isBackgroundNews({ type, data }: RuntimeEvent, isOurs: boolean) {
  if (type === 'agent.nativeActivity.changed') return isOurs
  if (type === 'plugin.commands.running') return data.commands.length > 0
  return /^(?:item|preview|project|plugin)\./.test(type)
}

const CONVERSATION_EVENTS = [
  'scheduled.changed',
  'conversation.model.changed',
  'conversation.settings.changed',
  'checkpoint.created',
  'checkpoint.completed',
  'workspace.undone',
  'workspace.reapplied',
]

function isOfOneConversation({ type }: RuntimeEvent) {
  return /^(?:agent|item|prompt)\./.test(type) || CONVERSATION_EVENTS.includes(type)
}

function changeByType(state: ConversationState, event: RuntimeEvent): ConversationState {
  const { conversation, project } = state
  const { turnId } = event
  const timestamp = eventTime(event)

  switch (event.type) {
    case 'conversation.renamed': {
      const renamed = event.data.conversation
      return renamed.id === conversation?.id ? { ...state, conversation: renamed } : state
    }
    case 'conversation.settings.changed':
      return { ...state, settings: event.data.settings }
    case 'conversation.model.changed': {
      const item = { ...event.data.item, timestamp }
      const turn: ShownTurn = {
        id: item.turnId,
        conversationId: conversation!.id,
        status: 'completed',
        items: [item],
      }
      return { ...state, turns: [...state.turns, turn] }
    }

    case 'checkpoint.created': {
      const { checkpointId } = event.data
      return updateUserMessages(
        state,
        (_, turn) => turn.id === turnId,
        (item) => ({ ...item, checkpointId }),
      )
    }
    case 'checkpoint.completed': {
      const { checkpointId, files, items } = event.data
      return updateUserMessages(
        state,
        (item) => item.checkpointId === checkpointId,
        (item) => ({ ...item, changes: { files, ...(items && { items }) } }),
      )
    }
    case 'workspace.undone':
    case 'workspace.reapplied': {
      const { checkpointId, undone, kept } = event.data
      return updateUserMessages(
        state,
        (item) => item.checkpointId === checkpointId && item.changes !== undefined,
        (item) => ({ ...item, changes: withUndo(item.changes!, undone !== false, kept) }),
      )
    }
    case 'history.cleared': {
      const { before } = event.data
      return updateUserMessages(
        state,
        (item) => item.changes !== undefined && item.timestamp !== undefined && item.timestamp < before,
        (item) => ({ ...item, changes: { ...item.changes!, cleared: true } }),
      )
    }

    case 'project.renamed':
    case 'project.updated':
      return event.data.project.id === project?.id ? { ...state, project: event.data.project } : state
    case 'preview.updated': {
      if (!project) return state
      const { error = '', knownError } = project.preview
      const isToldOfFailure = state.notice === knownErrorText(knownError, error)
      return {
        ...state,
        project: { ...project, preview: event.data.preview },
        notice: isToldOfFailure ? undefined : state.notice, // the failed start may be mended by now
      }
    }
    case 'publish.started':
      return { ...state, notice: undefined } // a refused sign-in is renewed and the game published again, unasked
    case 'publish.completed':
      return project
        ? { ...state, project: { ...project, publication: publicationOf(event.data.game) } }
        : state
    case 'publish.error':
      if (event.data.code === PUBLISH_CANCELLED) return state
      return { ...state, notice: knownErrorText(event.data, event.data.error) }

    case 'agent.started':
      return turnId === undefined ? state : startTurn(state, turnId, event.data, timestamp)
    case 'agent.completed':
      return finishTurn(state, turnId, 'completed')
    case 'agent.cancelled':
      return finishTurn(state, turnId, 'cancelled')
    case 'agent.error':
      return finishTurn(state, turnId, 'failed', event.data.error)
    case 'agent.nativeActivity.changed':
      return { ...state, nativeActivity: event.data.activity }

    case 'prompt.queued': {
      if (turnId === undefined) return state
      const { prompt, references, mentions = [], images = [], attachments = [], contexts } = event.data
      const waiting = { turnId, prompt, mentions, references, images, attachments, contexts }
      return { ...state, pendingPrompts: [...state.pendingPrompts, waiting] }
    }
    case 'prompt.steered': {
      if (turnId === undefined) return state
      const turn = buildUserTurn(conversation!.id, turnId, event.data, 'completed', timestamp, true)
      const others = state.turns.filter(({ id }) => id !== turnId)
      return { ...withoutPrompt(state, turnId), turns: [...others, turn] }
    }
    case 'prompt.removed': {
      const turns = state.turns.filter((turn) => turn.id !== turnId || !turn.steering)
      return { ...withoutPrompt(state, turnId), turns }
    }
    case 'scheduled.changed':
      return { ...state, scheduledMessages: event.data.messages }

    case 'item.started':
    case 'item.updated': {
      const item = { ...event.data.item, timestamp }
      const next = upsertTurnItem(state, conversation!.id, item.turnId, item)
      return item.type === 'contextCompaction' ? { ...next, agent: { status: 'running' } } : next
    }
    case 'item.completed': {
      const item = { ...event.data.item, timestamp }
      return isEmptyFinishedItem(item)
        ? removeTurnItem(state, item.id)
        : upsertTurnItem(state, conversation!.id, item.turnId, item)
    }
    case 'item.reasoning.textDelta':
      return updateTurnItem(state, event.data.itemId, (item) =>
        item.type === 'reasoning' ? { ...item, text: item.text + event.data.delta } : item,
      )
    case 'item.agentMessage.delta':
      return updateTurnItem(state, event.data.itemId, (item) =>
        item.type === 'agentMessage' ? { ...item, text: item.text + event.data.delta, timestamp } : item,
      )

    default:
      return state // handled by other parts of the window
  }
}

type StartedData = Extract<RuntimeEvent, { type: 'agent.started' }>['data']

function startTurn(
  state: ConversationState,
  turnId: string,
  data: StartedData,
  timestamp: number | undefined,
): ConversationState {
  const conversationId = state.conversation!.id
  // The agent doesn't know of a message that never reached it. From now on the composer alone shows it, as not sent.
  const sent = state.turns.flatMap((turn) => (isUnsent(state, turn.id) ? (turn.replaces ?? []) : turn))
  const revised =
    data.revision === 'last-turn'
      ? sent.findLast(({ items }) => items.some(({ type }) => type === 'userMessage'))
      : undefined
  const started: ShownTurn =
    data.initiator === 'agent'
      ? { id: turnId, conversationId, status: 'inProgress', items: [] }
      : {
          ...buildUserTurn(conversationId, turnId, data, 'inProgress', timestamp),
          ...(revised && { replaces: revised }),
        }

  const turns = sent
    .filter((turn) => turn !== revised)
    .map((turn) => (turn.status === 'inProgress' && turn.id !== turnId ? closeReplaced(turn) : turn))
  const place = turns.findIndex(({ id }) => id === turnId)
  return {
    ...withoutPrompt(state, turnId),
    turns: place === -1 ? [...turns, started] : turns.with(place, started),
    agent: { status: 'running' },
  }
}

/** The next message of a run begins without a word on how the turn before it ended. */
function closeReplaced(turn: ShownTurn): ShownTurn {
  const answer = turn.items.findLast((item) => item.type === 'agentMessage')
  return closeTurn(turn, answer?.status === 'failed' ? 'failed' : 'completed')
}

function withoutPrompt(state: ConversationState, turnId: string | undefined): ConversationState {
  return { ...state, pendingPrompts: state.pendingPrompts.filter((prompt) => prompt.turnId !== turnId) }
}

function withUndo({ files, items }: TurnChanges, undone: boolean, kept = 0): TurnChanges {
  return {
    files,
    ...(items && { items }),
    ...(undone && { undone: true }),
    ...(undone && kept > 0 && { kept }),
  }
}

function eventTime({ timestamp }: RuntimeEvent): number | undefined {
  const time = Date.parse(timestamp)
  return Number.isNaN(time) ? undefined : time
}
