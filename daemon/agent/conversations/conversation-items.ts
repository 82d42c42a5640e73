import type { AssistantMessage, ToolResultMessage, UserMessage } from '@earendil-works/pi-ai'
import type {
  ContextEditEntry,
  CustomEntry,
  SessionEntry,
  SessionMessageEntry,
} from '@earendil-works/pi-coding-agent'
import { AGENT_TURN_ENTRY, NATIVE_COMPACTION_ENTRY } from '#shared/agent/native-entries.ts'
import type {
  AgentMessageItem,
  ApprovalRequestItem,
  ContextCompactionItem,
  DynamicToolCallItem,
  McpToolCallItem,
  ThreadItem,
  TurnStatus,
  UserInputRequestItem,
  UserMessageItem,
} from '#shared/agent/turns.ts'
import {
  CHECKPOINT_ENTRY,
  CHECKPOINT_RESTORED_ENTRY,
  CHECKPOINT_UNDONE_ENTRY,
  parseStoredCheckpoint,
  parseStoredCheckpointUndone,
  parseStoredTurnEnd,
  TURN_END_ENTRY,
} from '../../history/checkpoint-extension.ts'
import { AGENT_ERROR_ENTRY, assistantMessageError, normalizeAgentError } from '../agent-errors/index.ts'
import { normalizeAssistantText } from '../messages/assistant-thinking.ts'
import { record } from '../messages/json-values.ts'
import {
  assistantMessagePhase,
  cutTextIndex,
  imageContent,
  threadItemStatus,
  withFileNames,
} from '../messages/message-content.ts'
import {
  parseStoredPromptDetails,
  promptHash,
  USER_PROMPT_ENTRY,
  type PromptDetails,
} from '../messages/prompt-details.ts'
import { questionnaireResult, questionnaireThreadItem } from '../messages/questionnaire.ts'
import {
  PROPOSED_PLAN_TOOL,
  proposedPlanItem,
  QUESTIONNAIRE_TOOL,
  toolArguments,
  toolPlan,
  toolThreadItem,
  UPDATE_PLAN_TOOL,
} from '../messages/tool-calls.ts'
import { shownParts, userMessageItems } from '../messages/user-message-items.ts'
import { parseUserPrompt, sentText } from '../messages/wire-prompt.ts'
import { answeredQuestion, shownOutput } from './stored-results.ts'

/** Custom types of the entries that keep questions of outside coding agents, and approvals, with what was answered. */
export const USER_INPUT_ENTRY = 'brivalto-user-input'
export const APPROVAL_ENTRY = 'brivalto-approval'

interface ReadOptions {
  /** Marks a turn that was left open as interrupted. Off while an agent may still be working on it. */
  markInterrupted?: boolean
  /** When the project's file history was last cleared. */
  clearedBefore?: number
  /** Tool items carry their whole output. */
  includeFullToolOutput?: boolean
  /** An answer has its message's own timestamp, which is when it began, instead of when it was complete. */
  answersFromStart?: boolean
}

/** A branch of a session file as the items that the conversation showed while it ran. */
export function conversationItems(entries: readonly SessionEntry[], options: ReadOptions = {}): ThreadItem[] {
  const reader = new BranchReader(options)
  for (const entry of entries) reader.read(entry)
  return reader.finish()
}

/** When a message was sent, else when it was stored. */
function messageTime(entry: SessionMessageEntry): number | undefined {
  const { timestamp } = entry.message
  return Number.isFinite(timestamp) ? timestamp : entryTime(entry)
}

class BranchReader {
  readonly #options: ReadOptions
  readonly #items: ThreadItem[] = []
  #turnId: string | undefined
  #turnFinished = true
  #lastMessageTime: number | undefined
  /** Prompt details that belong to the next user message, if their text matches. */
  #details: PromptDetails | undefined
  #checkpoint: { id: string; time: number | undefined } | undefined
  /** For each checkpoint, the index of its user message in the items. */
  readonly #checkpoints = new Map<string, { index: number; time: number | undefined }>()
  /** The item index of each tool call that has no result yet, by call id. */
  readonly #tools = new Map<string, number>()
  readonly #questions = new Map<string, number>()
  readonly #planCalls = new Set<string>()
  /** Where the items of the last answer begin, when it broke off. */
  #brokenOff: { entryId: string; from: number } | undefined
  /** The texts of an answer that broke off, while its request is sent again: their indexes in the items. */
  #halfAnswer: number[] | undefined
  /** Indexes of items that another attempt at the same answer stands for. */
  readonly #replaced = new Set<number>()

  constructor(options: ReadOptions) {
    this.#options = options
  }

  read(entry: SessionEntry) {
    switch (entry.type) {
      case 'message':
        return this.#readMessage(entry)
      case 'custom':
        return this.#readCustom(entry)
      case 'compaction': {
        const { summary, tokensBefore } = entry
        return this.#addCompaction(entry, { status: 'completed', summary, tokensBefore })
      }
      case 'context_edit':
        return this.#readContextEdit(entry)
      case 'model_change': {
        // A model chosen before the first message is just the conversation's model.
        if (this.#turnId === undefined) return
        const model = { provider: entry.provider, id: entry.modelId }
        this.#items.push({
          id: entry.id,
          turnId: entry.id,
          type: 'modelChange',
          model,
          ...timestamp(entryTime(entry)),
        })
        return
      }
      default:
    }
  }

  finish(): ThreadItem[] {
    const { markInterrupted = true } = this.#options
    if (markInterrupted) this.#endOpenTurn()
    const shown = this.#items.filter((_, at) => !this.#replaced.has(at))
    return markInterrupted ? shown.map(interrupted) : shown
  }

  #endOpenTurn() {
    if (this.#turnId === undefined || this.#turnFinished) return
    this.#items.push({
      id: `${this.#turnId}:interrupted`,
      turnId: this.#turnId,
      type: 'agentMessage',
      text: '',
      status: 'interrupted',
      ...timestamp(this.#lastMessageTime),
    })
    this.#turnFinished = true
  }

  #readMessage(entry: SessionMessageEntry) {
    const { message } = entry
    const isComplete = message.role === 'assistant' && !this.#options.answersFromStart
    let time = isComplete ? entryTime(entry) : messageTime(entry)
    // A message that waited was sent during the turn before its own.
    if (message.role === 'user' && time !== undefined) time = Math.max(time, this.#lastMessageTime ?? 0)
    if (time !== undefined) this.#lastMessageTime = time
    if (message.role === 'user') this.#readUserMessage(entry.id, message, time)
    if (message.role === 'assistant') this.#readAssistantMessage(entry.id, message, time)
    if (message.role === 'toolResult') this.#readToolResult(message, time)
  }

  #readUserMessage(id: string, { content }: UserMessage, time: number | undefined) {
    this.#openTurn(id)
    const wirePrompt = sentText(content)
    const details = this.#details?.wirePromptHash === promptHash(wirePrompt) ? this.#details : undefined
    const checkpoint = this.#checkpoint
    this.#dropPending()

    const parsed = parseUserPrompt(wirePrompt)
    const text = details?.prompt ?? parsed.text
    const { mentions, attachments, attachmentContext } = details ?? parsed
    const parts = shownParts({
      source: details?.source,
      mentions,
      images: withFileNames(imageContent(content), attachments),
      attachments,
      attachmentContext,
    })
    if (!text && !parts.images && !parts.attachments && !parts.contexts) return
    if (checkpoint && !this.#checkpoints.has(checkpoint.id))
      this.#checkpoints.set(checkpoint.id, { index: this.#items.length, time: checkpoint.time })
    this.#items.push(
      ...userMessageItems({ id, turnId: id, text, parts, checkpointId: checkpoint?.id, timestamp: time }),
    )
  }

  #readAssistantMessage(id: string, message: AssistantMessage, time: number | undefined) {
    const { content, stopReason } = message
    const turnId = (this.#turnId ??= id)
    const error = stopReason === 'error' && { error: assistantMessageError(message) }
    const status = threadItemStatus(stopReason)
    const cutAt = cutTextIndex(message)
    const from = this.#items.length
    let hasText = false
    for (const [index, block] of content.entries()) {
      if (block.type === 'thinking') {
        const text = block.thinking.trim()
        if (text)
          this.#items.push({
            id: `${id}:thinking:${index}`,
            turnId,
            type: 'reasoning',
            text,
            status: 'completed',
            ...timestamp(time),
          })
      } else if (block.type === 'text') {
        const text = normalizeAssistantText(block.text)
        if (!text) continue
        hasText = true
        const phase = assistantMessagePhase(block, stopReason)
        const isAnswer = phase === 'final_answer' && (stopReason === 'stop' || stopReason === 'length')
        this.#items.push({
          id: `${id}:assistant:${index}`,
          turnId,
          type: 'agentMessage',
          ...(isAnswer && { branchEntryId: id }),
          text,
          status,
          ...(phase && { phase }),
          ...(index === cutAt && { isCut: true }),
          ...timestamp(time),
          ...error,
        })
      } else if (block.type === 'toolCall') {
        this.#readToolCall(id, turnId, block, time)
      }
    }
    if (!hasText && (status !== 'completed' || cutAt !== undefined))
      this.#items.push({
        id: `${id}:assistant`,
        turnId,
        type: 'agentMessage',
        text: '',
        status,
        ...(cutAt !== undefined && { phase: 'final_answer', isCut: true }),
        ...timestamp(time),
        ...error,
      })
    this.#settleHalfAnswer(from, status, time)
    this.#brokenOff = status === 'failed' ? { entryId: id, from } : undefined
    if (stopReason !== 'toolUse') this.#turnFinished = true
  }

  /** The framework takes an answer that broke off out of the context when it sends the request again. */
  #readContextEdit({ targetId, replacement }: ContextEditEntry) {
    if (replacement !== null || targetId !== this.#brokenOff?.entryId) return
    const half = (this.#halfAnswer ??= [])
    for (let at = this.#brokenOff.from; at < this.#items.length; at++) {
      if (this.#replaced.has(at)) continue
      if (this.#items[at]!.type === 'agentMessage') half.push(at)
      else this.#replaced.add(at) // a call that never ran
    }
  }

  /** Of the half answers to one request the longest stands, and none once an attempt is whole. */
  #settleHalfAnswer(from: number, status: TurnStatus, time: number | undefined) {
    const before = this.#halfAnswer
    if (!before) return
    const texts = this.#items.flatMap(({ type }, at) => (at >= from && type === 'agentMessage' ? [at] : []))
    const isLonger = status !== 'completed' && this.#textLength(before) > this.#textLength(texts)
    for (const at of isLonger ? texts : before) this.#replaced.add(at)
    if (!isLonger) this.#halfAnswer = undefined
    else
      for (const at of before)
        this.#items[at] = { ...(this.#items[at] as AgentMessageItem), status, ...timestamp(time) }
  }

  /** The person ended the turn before its request was sent again. */
  #stopRetry() {
    for (const at of this.#halfAnswer ?? []) {
      const { error: _, ...message } = this.#items[at] as AgentMessageItem
      this.#items[at] = { ...message, status: 'cancelled' }
    }
    this.#halfAnswer = undefined
  }

  #textLength(texts: number[]) {
    return texts.reduce((length, at) => length + (this.#items[at] as AgentMessageItem).text.length, 0)
  }

  #readToolCall(
    entryId: string,
    turnId: string,
    call: { id: string; name: string; arguments: unknown },
    time: number | undefined,
  ) {
    if (call.name === UPDATE_PLAN_TOOL) {
      this.#planCalls.add(call.id)
      return
    }
    if (call.name === PROPOSED_PLAN_TOOL) {
      const plan = proposedPlanItem(turnId, call.id, call.arguments)
      if (plan) this.#items.push({ ...plan, ...timestamp(time) })
      return
    }
    if (call.name === QUESTIONNAIRE_TOOL) {
      const question = questionnaireThreadItem(turnId, call.id, call.arguments, time)
      if (question) this.#questions.set(call.id, this.#items.push(question) - 1)
      return
    }
    const item = toolThreadItem({
      turnId,
      id: `${entryId}:tool:${call.id}`,
      toolCallId: call.id,
      toolName: call.name,
      args: toolArguments(call.name, call.arguments),
      status: 'inProgress',
    })
    this.#tools.set(call.id, this.#items.push({ ...item, ...timestamp(time) }) - 1)
  }

  #readToolResult(message: ToolResultMessage, time: number | undefined) {
    const { toolCallId, isError } = message
    const questionAt = this.#questions.get(toolCallId)
    if (questionAt !== undefined) {
      const question = this.#items[questionAt] as UserInputRequestItem
      this.#items[questionAt] = { ...answeredQuestion(question, message), ...timestamp(time) }
    } else if (this.#planCalls.has(toolCallId)) {
      if (!isError) this.#showPlan(message, time)
    } else {
      const toolAt = this.#tools.get(toolCallId)
      if (toolAt === undefined) return
      const tool = this.#items[toolAt] as DynamicToolCallItem | McpToolCallItem
      this.#items[toolAt] = {
        ...tool,
        status: isError ? 'failed' : 'completed',
        ...timestamp(time),
        ...shownOutput(tool, message, this.#options.includeFullToolOutput),
      }
    }
  }

  #showPlan(message: ToolResultMessage, time: number | undefined) {
    const plan = toolPlan(message)
    if (!plan || this.#turnId === undefined) return
    const id = `${this.#turnId}:plan`
    const item: ThreadItem = { id, turnId: this.#turnId, type: 'plan', plan, ...timestamp(time) }
    const before = this.#items.findLastIndex((shown) => shown.id === id)
    if (before === -1) this.#items.push(item)
    else this.#items[before] = item
  }

  #readCustom(entry: CustomEntry) {
    switch (entry.customType) {
      case USER_PROMPT_ENTRY:
        this.#details = parseStoredPromptDetails(entry.data)
        return
      case CHECKPOINT_ENTRY:
        this.#checkpoint = parseStoredCheckpoint(entry.data) && { id: entry.id, time: entryTime(entry) }
        return
      case CHECKPOINT_RESTORED_ENTRY:
        this.#checkpoint = undefined // the message it was taken for is no longer on this branch
        return
      case TURN_END_ENTRY:
        return this.#readTurnEnd(entry.data)
      case CHECKPOINT_UNDONE_ENTRY:
        return this.#readUndone(entry.data)
      default:
    }
    const data = record(entry.data)
    if (data?.version !== 1) return
    switch (entry.customType) {
      case AGENT_ERROR_ENTRY:
        return this.#readAgentError(entry, data)
      case AGENT_TURN_ENTRY:
        this.#openTurn(entry.id)
        return this.#dropPending()
      case USER_INPUT_ENTRY:
        return this.#readUserInput(entry, record(data.item))
      case APPROVAL_ENTRY:
        return this.#readApproval(entry, record(data.item))
      case NATIVE_COMPACTION_ENTRY:
        return this.#readNativeCompaction(entry, data)
      default:
    }
  }

  /** A turn's end may come after later messages, so it is matched by its checkpoint id. */
  #readTurnEnd(data: unknown) {
    const end = parseStoredTurnEnd(data)
    const place = end && this.#checkpoints.get(end.checkpoint)
    if (!place) return
    const { clearedBefore } = this.#options
    const cleared = place.time !== undefined && clearedBefore !== undefined && place.time < clearedBefore
    if (this.#items[place.index]!.turnId === this.#turnId) {
      this.#stopRetry()
      this.#endOpenTurn() // its run is over, whatever came of it
    }
    const { files, items } = end
    this.#setChanges(place.index, { files, ...(items && { items }), ...(cleared && { cleared: true }) })
  }

  #readUndone(data: unknown) {
    const undo = parseStoredCheckpointUndone(data)
    const place = undo && this.#checkpoints.get(undo.checkpoint)
    const changes = place && (this.#items[place.index] as UserMessageItem).changes
    if (!changes) return
    const { undone: _, kept: __, ...rest } = changes
    // Once everything was put back, the turn reads as if it had never been undone.
    const pending = !undo.reapply || Object.keys(undo.reapply).length > 0
    const state = pending && { undone: true as const, ...(undo.kept > 0 && { kept: undo.kept }) }
    this.#setChanges(place.index, { ...rest, ...state })
  }

  #setChanges(index: number, changes: UserMessageItem['changes']) {
    this.#items[index] = { ...(this.#items[index] as UserMessageItem), changes }
  }

  #readAgentError(entry: CustomEntry, data: Record<string, unknown>) {
    const stored = record(data.error)
    if (typeof stored?.message !== 'string') return
    if (data.beforeUserMessage === true) {
      this.#openTurn(entry.id)
      this.#dropPending()
    }
    const turnId = (this.#turnId ??= entry.id)
    this.#halfAnswer = undefined
    const error = normalizeAgentError(stored.message, stored.diagnostics)
    const last = this.#items.findLastIndex(
      (item, at) => item.type === 'agentMessage' && item.turnId === turnId && !this.#replaced.has(at),
    )
    const message = this.#items[last]
    if (message?.type === 'agentMessage' && message.status === 'failed')
      this.#items[last] = { ...message, error }
    else
      this.#items.push({
        id: entry.id,
        turnId,
        type: 'agentMessage',
        text: '',
        status: 'failed',
        error,
        ...timestamp(entryTime(entry)),
      })
    this.#turnFinished = true
  }

  /** A question from an outside coding agent, which has no tool call to represent it. */
  #readUserInput(entry: CustomEntry, item: Record<string, unknown> | undefined) {
    if (item?.type !== 'userInputRequest' || typeof item.requestId !== 'string') return
    const { status, autoAnswered } = item
    if (status !== 'completed' && status !== 'cancelled' && status !== 'failed') return
    const turnId = this.#turnId ?? entry.id
    const question = questionnaireThreadItem(turnId, item.requestId, item, entryTime(entry))
    const cancelled = status !== 'completed'
    const reply = questionnaireResult({ details: { cancelled, answers: item.answers ?? [], autoAnswered } })
    if (!question || !reply) return
    const { answers } = reply
    this.#items.push({
      ...question,
      id: entry.id,
      status,
      answers,
      ...(reply.autoAnswered && { autoAnswered: true }),
    })
  }

  #readApproval(entry: CustomEntry, item: Record<string, unknown> | undefined) {
    if (item?.type !== 'approvalRequest' || item.status === 'inProgress' || !record(item.request)) return
    const turnId = this.#turnId ?? entry.id
    const approval = item as unknown as ApprovalRequestItem // this service wrote the entry, so its shape is trusted
    this.#items.push({ ...approval, id: entry.id, turnId, ...timestamp(entryTime(entry)) })
  }

  #readNativeCompaction(
    entry: CustomEntry,
    { aborted, error, summary, tokensBefore }: Record<string, unknown>,
  ) {
    this.#addCompaction(entry, {
      status: aborted === true ? 'cancelled' : error ? 'failed' : 'completed',
      ...(typeof summary === 'string' && { summary }),
      ...(typeof tokensBefore === 'number' && { tokensBefore }),
      ...(typeof error === 'string' && { error: normalizeAgentError(error) }),
    })
  }

  /** A compaction after a turn joins that turn. */
  #addCompaction(
    entry: SessionEntry,
    compaction: Omit<ContextCompactionItem, 'id' | 'turnId' | 'type' | 'timestamp'>,
  ) {
    const turnId = this.#turnId ?? entry.id
    this.#items.push({
      id: entry.id,
      turnId,
      type: 'contextCompaction',
      ...compaction,
      ...timestamp(entryTime(entry)),
    })
  }

  #openTurn(id: string) {
    this.#turnId = id
    this.#turnFinished = false
    // The next attempt answers this turn's message.
    for (const at of this.#halfAnswer ?? []) if (this.#textLength([at]) === 0) this.#replaced.add(at)
    this.#halfAnswer = undefined
  }

  #dropPending() {
    this.#details = undefined
    this.#checkpoint = undefined
  }
}

/** Closes an item that an unfinished run left open. */
function interrupted(item: ThreadItem): ThreadItem {
  if ((item.type === 'dynamicToolCall' || item.type === 'mcpToolCall') && item.status === 'inProgress')
    return { ...item, status: 'failed' }
  if (item.type === 'userInputRequest' && item.status === 'inProgress')
    return { ...item, status: 'failed', error: normalizeAgentError('Questionnaire interrupted') }
  return item
}

function entryTime({ timestamp: text }: Pick<SessionEntry, 'timestamp'>): number | undefined {
  const time = Date.parse(text)
  return Number.isNaN(time) ? undefined : time
}

function timestamp(time: number | undefined) {
  return time !== undefined && { timestamp: time }
}
