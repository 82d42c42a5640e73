import type { AgentMessage } from '@earendil-works/pi-agent-core'
import type { AssistantMessage, UserMessage } from '@earendil-works/pi-ai'
import { NATIVE_API } from '#shared/agent/native-entries.ts'
import { textStart } from '#shared/core/text-start.ts'
import { normalizeAssistantText } from '../messages/assistant-thinking.ts'

const MAX_RECENT_ITEMS = 12
const DEFAULT_HANDOFF_CHARS = 12_000
const MAX_HANDOFF_CHARS = 24_000
const MIN_HANDOFF_CHARS = 256
/** A budget shrinks as the conversation grows. Rounding it keeps the quoted prefix, and so the provider's prompt cache. */
const HANDOFF_BUDGET_STEP = 2000
const REPLY_TAG = 'coding-agent-reply'
const TRUNCATED_REPLY = '[The rest of this reply is omitted; use recall_history to read it.]'

/** One text block of a coding agent's message. */
interface Reply {
  agent: string
  text: string
  /** How many retained messages came before it. */
  position: number
  timestamp: number
}

interface RenderedHandoff {
  overview: string
  /** Oldest first; `index` is the reply's. */
  excerpts: { index: number; text: string }[]
  size: number
}

/** The last rendering of one session. */
export interface HandoffMemo {
  entry?: { key: string; replies: Reply[]; rendered: RenderedHandoff }
}

interface ReplayOptions {
  /** The facts within a budget of characters, without the replies whose `replyReferenceKey` is in `included`. */
  handoff: (budget: number, included: ReadonlySet<string>) => string
  budgetFor?: (retained: AgentMessage[]) => number
  agentName?: (runtime: string) => string | undefined
  /** `key` names what the overview is built from. */
  reuse?: { memo: HandoffMemo; key: () => string }
}

export function isNativeAssistant(message: AgentMessage): boolean {
  return message.role === 'assistant' && message.api === NATIVE_API
}

/** How many characters of quoted history fit beside a request's other messages. */
export function handoffCharacterBudget(window: number | undefined, maxOutput: number, input: number): number {
  if (!window || !Number.isFinite(window)) return DEFAULT_HANDOFF_CHARS
  const reserve = Math.max(Math.ceil(window / 8), Math.min(maxOutput, Math.ceil(window / 4)))
  return Math.min(MAX_HANDOFF_CHARS, Math.max(0, window - reserve - input))
}

/** The messages with a coding agent's turns replaced by quotes of its replies, and one overview after the last. */
export function replayNativeMessages(
  messages: readonly AgentMessage[],
  options: ReplayOptions,
): AgentMessage[] {
  const { retained, replies, handoffPoint } = separate(messages, options.agentName)
  if (!handoffPoint) return retained
  const budget = options.budgetFor?.(retained) ?? DEFAULT_HANDOFF_CHARS
  if (budget < MIN_HANDOFF_CHARS) return retained

  const { excerpts, overview } = rememberedHandoff(replies, budget, options)
  const quotes = [
    ...excerpts.map(({ index, text }) => ({ ...replies[index]!, text })),
    { ...handoffPoint, text: overview },
  ]
  for (const { position, text, timestamp } of quotes.reverse()) {
    const quote: UserMessage = { role: 'user', content: [{ type: 'text', text }], timestamp }
    retained.splice(position, 0, quote)
  }
  return retained
}

function separate(messages: readonly AgentMessage[], agentName: ReplayOptions['agentName']) {
  const retained: AgentMessage[] = []
  const replies: Reply[] = []
  const calls = new Set<string>()
  let handoffPoint: Pick<Reply, 'position' | 'timestamp'> | undefined
  for (const message of messages) {
    const position = retained.length
    if (message.role === 'assistant' && isNativeAssistant(message)) {
      const agent = agentName?.(message.provider) ?? 'Coding agent'
      const timestamp = typeof message.timestamp === 'number' ? message.timestamp : 0
      replies.push(...replyTexts(message).map((text) => ({ agent, text, position, timestamp })))
      for (const block of message.content) if (block.type === 'toolCall') calls.add(block.id)
      handoffPoint = { position, timestamp }
    } else if (handoffPoint && message.role === 'toolResult' && calls.delete(message.toolCallId)) {
      handoffPoint.position = position
    } else {
      retained.push(message)
    }
  }
  return { retained, replies, handoffPoint }
}

function replyTexts({ content }: AssistantMessage): string[] {
  return content.flatMap(
    (block) => (block.type === 'text' && normalizeAssistantText(block.text).trim()) || [],
  )
}

function rememberedHandoff(
  replies: Reply[],
  budget: number,
  { handoff, reuse }: ReplayOptions,
): RenderedHandoff {
  const key = reuse?.key() ?? ''
  const last = reuse?.memo.entry
  if (last?.key === key && last.rendered.size <= budget && sameReplies(last.replies, replies))
    return last.rendered

  const rounded = budget < HANDOFF_BUDGET_STEP ? budget : budget - (budget % HANDOFF_BUDGET_STEP)
  const rendered = renderHandoff(replies, rounded, handoff)
  if (reuse) reuse.memo.entry = { key, replies, rendered }
  return rendered
}

function sameReplies(before: Reply[], now: Reply[]): boolean {
  const isSame = ({ agent, text, timestamp }: Reply, index: number) => {
    const other = now[index]!
    return agent === other.agent && text === other.text && timestamp === other.timestamp
  }
  return before.length === now.length && before.every(isSame)
}

/** The newest replies get half of the budget; the facts get the rest, and whatever the replies leave. */
function renderHandoff(replies: Reply[], budget: number, handoff: ReplayOptions['handoff']): RenderedHandoff {
  const factsBudget = Math.floor(budget / 2)
  const excerpts: RenderedHandoff['excerpts'] = []
  const included = new Set<string>()
  let space = budget - factsBudget
  for (let index = replies.length - 1; index >= 0 && excerpts.length < MAX_RECENT_ITEMS; index--) {
    const { agent, text, timestamp } = replies[index]!
    const whole = `Reply from ${agent} to the preceding request\n${text}`
    const fits = historicalText(whole, REPLY_TAG).length <= space
    const excerpt = fits ? whole : excerpts.length === 0 ? truncatedText(whole, space) : ''
    if (!excerpt) continue // an older, shorter reply may still fit

    const quoted = historicalText(excerpt, REPLY_TAG)
    excerpts.unshift({ index, text: quoted })
    space -= quoted.length
    if (fits) included.add(replyReferenceKey(timestamp, text))
  }
  const overview = historicalText(handoff(factsBudget + space, included))
  return { overview, excerpts, size: excerpts.reduce((sum, { text }) => sum + text.length, overview.length) }
}

/** The start of a reply that fits the limit with its marker and tag; empty when nothing fits. */
function truncatedText(text: string, limit: number): string {
  const marker = `\n${TRUNCATED_REPLY}`
  for (let end = limit - historicalText(marker, REPLY_TAG).length; end > 0;) {
    const start = textStart(text, end)
    const excess = historicalText(start + marker, REPLY_TAG).length - limit // escaped closing tags are longer
    if (excess <= 0) return start + marker
    end = start.length - excess
  }
  return ''
}

/** Wraps a text as reference data, which can't close its own tag. */
export function historicalText(text: string, tag = 'conversation-history'): string {
  return `<${tag}>\n${text.replaceAll(`</${tag}>`, `<\\/${tag}>`)}\n</${tag}>`
}

/** Identifies a reply both as a message's block and as a thread item. */
export function replyReferenceKey(timestamp: number | undefined, text: string): string {
  return JSON.stringify([timestamp ?? 0, text.trim()])
}
