import {
  finalizeTurnItems,
  type PromptRecord,
  type ThreadItem,
  type TurnStatus,
  type UserMessageItem,
} from '#shared/agent/turns.ts'
import type { ConversationState, ShownTurn } from './conversation-state.ts'

/** The turn that a sent message becomes. */
export function buildUserTurn(
  conversationId: string,
  turnId: string,
  { prompt, source, mentions, images, attachments, contexts }: PromptRecord,
  status: TurnStatus,
  timestamp?: number,
  steering = false,
): ShownTurn {
  const time = timestamp === undefined ? {} : { timestamp }
  const message: UserMessageItem = {
    id: `${turnId}:user`,
    turnId,
    type: 'userMessage',
    text: prompt,
    ...(source && { source }),
    ...(mentions?.length && { mentions }),
    ...(images?.length && { images }),
    ...(attachments?.length && { attachments }),
    ...(contexts?.length && { contexts }),
    ...time,
  }
  const items: ThreadItem[] = [message]
  if (images?.length) {
    const id = `${turnId}:images`
    items.push({ id, turnId, type: 'imageRead', count: images.length, status: 'completed', ...time })
  }
  return { id: turnId, conversationId, status, items, ...(steering && { steering }) }
}

/** The turn's message never reached the agent, and waits for the person to send it again. */
export function isUnsent({ scheduledMessages }: ConversationState, turnId: string): boolean {
  return scheduledMessages.some(({ id, missed }) => missed && id === turnId)
}

/** Puts an item in the place of the one with its id, or at the end of its turn, which may be new. */
export function upsertTurnItem(
  state: ConversationState,
  conversationId: string,
  turnId: string,
  item: ThreadItem,
): ConversationState {
  const at = state.turns.findLastIndex(({ id }) => id === turnId)
  const turn = state.turns[at]
  if (!turn) {
    const started: ShownTurn = { id: turnId, conversationId, status: 'inProgress', items: [item] }
    return { ...state, turns: [...state.turns, started] }
  }
  const place = turn.items.findLastIndex(({ id }) => id === item.id)
  const items = place === -1 ? [...turn.items, item] : turn.items.with(place, item)
  return { ...state, turns: state.turns.with(at, { ...turn, items }) }
}

/** Searches from the newest turn, where updates almost always land. */
export function updateTurnItem(
  state: ConversationState,
  itemId: string,
  change: (item: ThreadItem) => ThreadItem,
): ConversationState {
  return changeItem(state, itemId, (items, place) => items.with(place, change(items[place]!)))
}

export function removeTurnItem(state: ConversationState, itemId: string): ConversationState {
  return changeItem(state, itemId, (items, place) => items.toSpliced(place, 1))
}

/** Without such an item the state stays as it is. */
function changeItem(
  state: ConversationState,
  itemId: string,
  change: (items: ThreadItem[], place: number) => ThreadItem[],
): ConversationState {
  let place = -1
  const at = state.turns.findLastIndex(({ items }) => {
    place = items.findLastIndex(({ id }) => id === itemId)
    return place !== -1
  })
  const turn = state.turns[at]
  if (!turn) return state
  return { ...state, turns: state.turns.with(at, { ...turn, items: change(turn.items, place) }) }
}

/** Changes every message of the person that fits. Turns without one keep their object. */
export function updateUserMessages(
  state: ConversationState,
  fits: (item: UserMessageItem, turn: ShownTurn) => boolean,
  change: (item: UserMessageItem) => UserMessageItem,
): ConversationState {
  const turns = state.turns.map((turn) => {
    const isMeant = (item: ThreadItem) => item.type === 'userMessage' && fits(item, turn)
    if (!turn.items.some(isMeant)) return turn
    const items = turn.items.map((item) =>
      item.type === 'userMessage' && fits(item, turn) ? change(item) : item,
    )
    return { ...turn, items }
  })
  return { ...state, turns }
}

export function finishTurn(
  state: ConversationState,
  turnId: string | undefined,
  status: 'completed' | 'cancelled' | 'failed',
  error = '',
): ConversationState {
  return {
    ...state,
    turns: state.turns.map((turn) => (turn.id === turnId ? closeTurn(turn, status) : turn)),
    agent: status === 'failed' ? { status: 'error', error } : { status: 'idle' },
  }
}

export function closeTurn(turn: ShownTurn, status: TurnStatus): ShownTurn {
  return { ...turn, status, items: finalizeTurnItems(turn.items, status) }
}

/** Finished items with nothing to show: empty answers or thoughts, and retries that succeeded. */
export function isEmptyFinishedItem(item: ThreadItem): boolean {
  if (item.type === 'retry') return item.status === 'completed'
  const isText = item.type === 'agentMessage' || item.type === 'reasoning'
  return isText && item.status === 'completed' && item.text === ''
}
