import type { AssistantMessage, AssistantMessageEvent } from '@earendil-works/pi-ai'
import type { AgentMessageItem, ReasoningItem } from '#shared/agent/turns.ts'
import { assistantMessageError } from '../agent-errors/index.ts'
import type { ActiveTurn } from '../agent-manager/active-turn.ts'
import { lacksEntries } from '../conversations/whole-writes.ts'
import { AssistantTextStreamNormalizer, normalizeAssistantText } from '../messages/assistant-thinking.ts'
import {
  assistantBlockPhase,
  assistantMessagePhase,
  cutTextIndex,
  threadItemStatus,
} from '../messages/message-content.ts'
import { hideHalfAnswer, settleHalfAnswer } from './half-answer.ts'
import type { LiveItems } from './index.ts'
import { completeToolArguments, prepareTool } from './tool-items.ts'

/** Applies the next delta of the streaming assistant message. */
export function updateAssistantMessage(items: LiveItems, turn: ActiveTurn, event: AssistantMessageEvent) {
  switch (event.type) {
    case 'text_start':
      turn.assistantTextNormalizers.set(event.contentIndex, new AssistantTextStreamNormalizer())
      turn.completedAssistantIndexes.delete(event.contentIndex)
      return
    case 'text_delta': {
      const normalizer = textNormalizer(turn, event.contentIndex)
      return showText(items, turn, event.contentIndex, normalizer.push(event.delta))
    }
    case 'text_end':
      return endText(items, turn, event)
    case 'thinking_start':
      startReasoning(items, turn)
      return
    case 'thinking_delta':
      return items.appendItemText(turn, turn.thinkingItemId ?? startReasoning(items, turn), event.delta)
    case 'thinking_end':
      return endReasoning(items, turn, event.content)
    case 'toolcall_start':
      return prepareTool(items, turn, event)
    case 'toolcall_end':
      return completeToolArguments(items, turn, event)
    default:
  }
}

/** Finalizes the message's text items, and records its error if it failed. */
export function endAssistantMessage(items: LiveItems, turn: ActiveTurn, message: AssistantMessage) {
  const textItems = [...turn.assistantItemIds.entries()]
  nameBranchEntry(items, turn, message, new Set(turn.assistantItemIds.values()))

  const status = threadItemStatus(message.stopReason)
  turn.lastError = status === 'failed' ? items.turnError(turn, assistantMessageError(message)) : undefined
  const error = turn.lastError && { error: turn.lastError }
  const cutAt = cutTextIndex(message)
  for (const [contentIndex, itemId] of textItems) {
    const isCut = contentIndex === cutAt
    if (status === 'completed' && !isCut && turn.completedAssistantIndexes.has(contentIndex)) continue
    const item = turn.items.get(itemId)
    if (item?.type !== 'agentMessage') continue
    const block = message.content[contentIndex]
    const text = block?.type === 'text' ? normalizeAssistantText(block.text) : item.text
    const phase = assistantMessagePhase(block, message.stopReason)
    items.completeItem(turn, {
      ...item,
      text,
      status,
      ...(phase && { phase }),
      ...(isCut && { isCut }),
      ...error,
    })
  }
  const shown = textItems.map(([, itemId]) => itemId)
  if (textItems.length === 0 && (status !== 'completed' || cutAt !== undefined)) {
    const item = newMessageItem(turn)
    shown.push(item.id)
    items.startItem(turn, item)
    const cut = cutAt !== undefined && { phase: 'final_answer' as const, isCut: true as const }
    items.completeItem(turn, { ...item, status, ...cut, ...error })
  }
  settleHalfAnswer(
    items,
    turn,
    shown.map((itemId) => turn.items.get(itemId)).filter((item) => item?.type === 'agentMessage'),
  )
  turn.assistantItemIds.clear()
  turn.assistantTextNormalizers.clear()
  turn.completedAssistantIndexes.clear()
  turn.preparingToolItemIds.clear()
}

/** Once the session has stored a final answer, gives its item the entry id that branching needs. What a full disk refused has failed. */
function nameBranchEntry(
  items: LiveItems,
  turn: ActiveTurn,
  message: AssistantMessage,
  itemIds: ReadonlySet<string>,
) {
  if (itemIds.size === 0) return
  queueMicrotask(() => {
    const file = items.session(turn)?.sessionManager
    const entry = file
      ?.getBranch()
      .findLast((stored) => stored.type === 'message' && stored.message === message)
    if (!entry && !(file && lacksEntries(file))) return
    for (const id of itemIds) {
      const item = turn.items.get(id)
      if (item?.type !== 'agentMessage' || item.status !== 'completed') continue
      if (!entry) items.updateItem(turn, { ...item, status: 'failed' })
      else if (item.phase === 'final_answer') items.updateItem(turn, { ...item, branchEntryId: entry.id })
    }
  })
}

function textNormalizer(turn: ActiveTurn, contentIndex: number): AssistantTextStreamNormalizer {
  const known = turn.assistantTextNormalizers.get(contentIndex)
  if (known) return known
  const normalizer = new AssistantTextStreamNormalizer()
  turn.assistantTextNormalizers.set(contentIndex, normalizer)
  return normalizer
}

/** Appends what became visible. A block gets its item with its first visible text. */
function showText(items: LiveItems, turn: ActiveTurn, contentIndex: number, added: string) {
  const { text } = textNormalizer(turn, contentIndex)
  let itemId = turn.assistantItemIds.get(contentIndex)
  if (itemId === undefined) {
    if (!text) return
    hideHalfAnswer(items, turn)
    const item = newMessageItem(turn)
    itemId = item.id
    turn.assistantItemIds.set(contentIndex, itemId)
    items.startItem(turn, item)
  }
  if (added) return items.appendItemText(turn, itemId, added)
  const item = turn.items.get(itemId)
  // The text shown so far turned out to be the start of a thinking block, or the provider replaced it.
  if (item?.type === 'agentMessage' && item.text !== text) items.updateItem(turn, { ...item, text })
}

function endText(
  items: LiveItems,
  turn: ActiveTurn,
  { contentIndex, content, partial }: AssistantMessageEvent & { type: 'text_end' },
) {
  const normalizer = textNormalizer(turn, contentIndex)
  showText(items, turn, contentIndex, normalizer.finish(content))
  const item = turn.items.get(turn.assistantItemIds.get(contentIndex) ?? '')
  const phase = assistantBlockPhase(partial.content[contentIndex])
  if (item?.type !== 'agentMessage' || !phase) return
  items.completeItem(turn, { ...item, text: normalizer.text, status: 'completed', phase })
  turn.completedAssistantIndexes.add(contentIndex)
}

function newMessageItem(turn: ActiveTurn): AgentMessageItem {
  const id = `${turn.turnId}:assistant:${turn.assistantSequence++}`
  return { id, turnId: turn.turnId, type: 'agentMessage', text: '', status: 'inProgress' }
}

function startReasoning(items: LiveItems, turn: ActiveTurn): string {
  const id = `${turn.turnId}:thinking:${turn.thinkingSequence++}`
  const item: ReasoningItem = { id, turnId: turn.turnId, type: 'reasoning', text: '', status: 'inProgress' }
  turn.thinkingItemId = id
  items.startItem(turn, item)
  return id
}

function endReasoning(items: LiveItems, turn: ActiveTurn, text: string) {
  const item = turn.items.get(turn.thinkingItemId ?? '')
  turn.thinkingItemId = undefined
  if (item?.type === 'reasoning') items.completeItem(turn, { ...item, text, status: 'completed' })
}
