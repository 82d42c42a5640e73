import {
  terminalAgentItemId,
  type AgentMessageItem,
  type DynamicToolCallItem,
  type McpToolCallItem,
  type ThreadItem,
  type TurnStatus,
  type UserMessageItem,
} from '#shared/agent/turns.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'

export type ToolCall = DynamicToolCallItem | McpToolCallItem

export type WorkEntry =
  | { kind: 'tool-group'; id: string; tools: ToolCall[]; thinking: boolean }
  | { kind: 'thinking'; id: string }
  | { kind: 'item'; item: ThreadItem }

/** How a turn is laid out: the message, the work, and the answer. */
export interface TurnDisplay {
  user?: UserMessageItem
  work: WorkEntry[]
  /** Shown beside the work of a finished turn. */
  messages: ThreadItem[]
  /** The answer, and while the turn runs also the text that is being written at its end. */
  finalMessages: AgentMessageItem[]
  /** The agent has done something that can be seen. */
  working: boolean
  /** The agent paused after text that is still open. */
  waitingAfterResponse: boolean
  activeRetryId?: string
  status: TurnStatus
  hadThinking: boolean
  durationMs: number
}

/** A turn that ended well but has nothing to show, as weak models leave it. A steering message has yet to be read. */
export function hasNoAnswer(
  { steering }: ShownTurn,
  { status, work, messages, finalMessages }: TurnDisplay,
): boolean {
  return !steering && status === 'completed' && work.length + messages.length + finalMessages.length === 0
}

/** From this age on, text that is being written counts as paused. */
export const STREAM_SETTLE_MS = 1000

export function turnDisplay(turn: ShownTurn, now = Date.now(), waitingForInput = false): TurnDisplay {
  const { status, items } = turn
  const user = items.find((item) => item.type === 'userMessage')
  const shown = items.filter((item) => item !== user && !isHidden(item))
  const answers = shown.filter(isAnswer)
  const rest = shown.filter((item) => !isAnswer(item))
  const display = {
    user,
    status,
    hadThinking: rest.some(({ type }) => type === 'reasoning'),
    durationMs: turnDuration(items),
  }
  if (status !== 'inProgress') {
    return {
      ...display,
      work: groupWork(retriesLast(rest.filter((item) => isWork(item) && item.type !== 'reasoning'))),
      messages: rest.filter((item) => !isWork(item)),
      finalMessages: answers,
      working: false,
      waitingAfterResponse: false,
    }
  }

  const firstDeed = rest.findIndex(({ type }) => type !== 'reasoning')
  const tail = firstDeed === -1 ? [] : rest.slice(firstDeed)
  const working = tail.some(isWork) || hasText(tail) || hasText(answers)
  const noAnswer = answers.length === 0
  const latest = latestItem(rest)
  const activeRetryId =
    noAnswer && latest?.type === 'retry' && latest.status === 'inProgress' ? latest.id : undefined
  const waiting = !activeRetryId && !waitingForInput && noAnswer && working && isIdleAfterWork(tail, now)

  const streaming = shown.slice(shown.findLastIndex((item) => !isStreamedCommentary(item)) + 1)
  const isStreaming = streaming.length > 0
  return {
    ...display,
    work: isStreaming
      ? groupWork(tail.slice(0, -streaming.length))
      : groupWork(activeRetryId ? retriesLast(tail) : tail, { active: noAnswer, waiting }),
    messages: [],
    finalMessages: [...answers, ...(streaming as AgentMessageItem[])],
    working,
    waitingAfterResponse: isStreaming && waiting,
    activeRetryId,
  }
}

/**
 * Computes a running turn's display incrementally. While only its last text grows, everything else keeps its identity,
 * so a word costs the same after thousands of steps.
 */
export function createRunningDisplay() {
  let before: ShownTurn | undefined
  let display: TurnDisplay | undefined
  return (turn: ShownTurn, now: number, waitingForInput: boolean): TurnDisplay => {
    const text = before && display && grownText(before, turn)
    display =
      text && display && !isPaused(text, now)
        ? {
            ...display,
            finalMessages: display.finalMessages.with(-1, text),
            activeRetryId: undefined,
            waitingAfterResponse: false,
          }
        : turnDisplay(turn, now, waitingForInput)
    before = turn
    return display
  }
}

/** The last text item, if it was already streaming and nothing else changed. */
function grownText({ items: before }: ShownTurn, { items }: ShownTurn): AgentMessageItem | undefined {
  const last = items.at(-1)
  const lastBefore = before.at(-1)
  const isSameText = last?.id === lastBefore?.id && items.length === before.length
  if (!last || !lastBefore || !isSameText) return undefined
  if (!isStreamedCommentary(last) || !isStreamedCommentary(lastBefore)) return undefined
  const isOnlyChange = items.every((item, at) => item === before[at] || item === last)
  return isOnlyChange ? (last as AgentMessageItem) : undefined
}

function isPaused({ timestamp }: ThreadItem, now: number) {
  return timestamp !== undefined && now - timestamp >= STREAM_SETTLE_MS
}

/** Items that are shown elsewhere, as cards, or are empty. */
function isHidden(item: ThreadItem) {
  switch (item.type) {
    case 'plan':
      return true
    case 'userInputRequest':
    case 'approvalRequest':
      return item.status === 'inProgress'
    case 'agentMessage':
      return item.status === 'cancelled' && !item.text.trim()
    case 'retry':
      return item.status === 'completed'
    default:
      return false
  }
}

function isAnswer(item: ThreadItem): item is AgentMessageItem {
  return item.type === 'agentMessage' && item.phase === 'final_answer'
}

function isWork(item: ThreadItem): boolean {
  switch (item.type) {
    case 'reasoning':
    case 'dynamicToolCall':
    case 'mcpToolCall':
    case 'retry':
    case 'imageRead':
    case 'approvalRequest':
    case 'userInputRequest':
      return true
    case 'contextCompaction':
      return item.status === 'inProgress' || item.status === 'completed'
    case 'agentMessage':
      return item.phase !== 'final_answer'
    default:
      return false
  }
}

function isStreamedCommentary(item: ThreadItem) {
  const isOpen = item.type === 'agentMessage' && !item.phase && item.status === 'inProgress'
  return isOpen && item.text.trim() !== ''
}

/** A retry item keeps its first position in the turn but also covers later attempts, so it is moved to the end. */
function retriesLast(items: readonly ThreadItem[]) {
  return items.toSorted((a, b) => Number(a.type === 'retry') - Number(b.type === 'retry'))
}

function hasText(items: readonly ThreadItem[]) {
  return items.some((item) => item.type === 'agentMessage' && item.text.trim() !== '')
}

function latestItem(items: readonly ThreadItem[]) {
  let latest: ThreadItem | undefined
  for (const item of items) {
    if (item.type === 'agentMessage' && item.status === 'failed') continue
    if ((item.timestamp ?? 0) >= (latest?.timestamp ?? 0)) latest = item
  }
  return latest
}

/** Whether the agent is between two steps, with nothing visibly running. */
export function isIdleAfterWork(items: readonly ThreadItem[], now: number): boolean {
  const last = items.at(-1)
  if (!last) return false
  if (last.type === 'agentMessage' && last.status === 'inProgress') {
    if (!last.text.trim() || !isPaused(last, now)) return false
  }
  if (last.type === 'retry' || last.id === terminalAgentItemId(last.turnId)) return false
  if (last.type === 'contextCompaction' && last.status === 'inProgress') return false
  return !items.some(
    (item) =>
      (isToolCall(item) && isOpenCall(item)) || (item.type === 'reasoning' && item.status === 'inProgress'),
  )
}

/** Puts tool calls that follow each other into one group. Thoughts show only while they last. */
export function groupWork(
  items: readonly ThreadItem[],
  { active = false, waiting = false } = {},
): WorkEntry[] {
  const entries: WorkEntry[] = []
  let run: ThreadItem[] = []
  const closeRun = (isActive: boolean) => {
    const last = run.at(-1)
    if (!last) return
    const tools = run.filter(isToolCall)
    const thinking = isActive && last.type === 'reasoning' && last.status === 'inProgress'
    if (tools.length > 0) entries.push({ kind: 'tool-group', id: run[0]!.id, tools, thinking })
    else if (thinking) entries.push({ kind: 'thinking', id: last.id })
    run = []
  }

  for (const item of items) {
    if (isToolCall(item) || item.type === 'reasoning') {
      run.push(item)
      continue
    }
    closeRun(false)
    entries.push({ kind: 'item', item })
  }
  closeRun(active)
  if (!waiting) return entries

  const last = entries.at(-1)
  return last?.kind === 'tool-group'
    ? entries.with(-1, { ...last, thinking: true })
    : [...entries, { kind: 'thinking', id: 'waiting' }]
}

export function turnDuration(items: readonly ThreadItem[]): number {
  const end = (items.findLast(isAnswer) ?? items.findLast(({ type }) => type !== 'contextCompaction'))
    ?.timestamp
  const times = items.flatMap(({ type, timestamp }) => {
    if (timestamp === undefined) return []
    const isLater = type === 'contextCompaction' && end !== undefined && timestamp > end
    return isLater ? [] : [timestamp]
  })
  return times.length < 2
    ? 0
    : times.reduce((a, b) => Math.max(a, b)) - times.reduce((a, b) => Math.min(a, b))
}

function isToolCall(item: ThreadItem): item is ToolCall {
  return item.type === 'dynamicToolCall' || item.type === 'mcpToolCall'
}

export function isOpenCall({ status }: ToolCall): boolean {
  return status === 'preparing' || status === 'inProgress'
}
