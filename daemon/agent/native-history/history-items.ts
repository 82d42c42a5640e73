// Thread items as text for a model.
import type {
  DynamicToolCallItem,
  McpToolCallItem,
  ThreadItem,
  UserInputRequestItem,
} from '#shared/agent/turns.ts'
import { asRecord } from '#shared/core/record.ts'
import { redactCredentials } from '#shared/core/redaction/redact-credentials.ts'
import { textStart } from '#shared/core/text-start.ts'

/**
 * Doubles as the tool's registered name and as the filter in toolCallText, which keeps earlier
 * lookups out of the history that a lookup returns.
 */
export const RECALL_HISTORY = 'recall_history'

const MAX_TOPIC = 100
const MAX_COMMAND_LABEL = 100
/**
 * Anchored at both ends, so only a bare script run gets the short label: "npm run test:unit" gives
 * "test:unit", while "npm test && ls" falls back to the quoted command.
 */
const KNOWN_SCRIPT = /^(?:bun|npm|pnpm|yarn) (?:run )?((?:test|typecheck|lint|build)(?::[a-z\d-]+)?)$/

/** What `recall_history` lists, searches and reads of an item. */
export function historyText(item: ThreadItem): string | undefined {
  switch (item.type) {
    case 'userMessage':
    case 'agentMessage':
      return item.text || undefined
    case 'proposedPlan':
      return item.markdown
    case 'plan':
      return lines(item.plan.steps.map(({ status, step }) => `[${status}] ${step}`))
    case 'userInputRequest':
      return lines(answersOf(item).map(({ question, answer }) => `${question} — ${answer}`))
    case 'dynamicToolCall':
    case 'mcpToolCall':
      return toolCallText(item)
    default:
      return undefined
  }
}

function toolCallText(call: DynamicToolCallItem | McpToolCallItem): string | undefined {
  const { type, tool, status, exitCode, output = '' } = call
  if (tool === RECALL_HISTORY || status === 'preparing') return undefined
  // Of the calls still in progress only bash commands are kept, and statusText marks them as
  // having no recorded result.
  if (status === 'inProgress' && !commandText(call)) return undefined
  // Empty parts drop out in lines. Arguments and output are redacted here, so searches, pages and
  // offsets all work on the redacted text. JSON.stringify gives undefined for undefined arguments,
  // hence the fallback.
  return lines([
    `${tool} (${statusText(status)})`,
    type === 'dynamicToolCall' && exitCode !== undefined ? `Exit code: ${exitCode}` : '',
    redactCredentials(JSON.stringify(call.arguments) ?? ''),
    redactCredentials(output),
  ])
}

/**
 * Pairs each answer with its question's prompt by id and drops an answer whose question is
 * missing. A request that isn't completed yields no answers.
 */
export function answersOf({ status, questions, answers = [] }: UserInputRequestItem) {
  if (status !== 'completed') return []
  return answers.flatMap(({ questionId, label: answer }) => {
    const question = questions.find(({ id }) => id === questionId)?.prompt
    return question === undefined ? [] : [{ question, answer }]
  })
}

export function commandText(item: ThreadItem): string | undefined {
  if (item.type !== 'dynamicToolCall' || item.tool !== 'bash' || item.status === 'preparing') return undefined
  const { command } = asRecord(item.arguments)
  // Trimmed, because the anchored KNOWN_SCRIPT would not match with surrounding spaces. A blank or
  // non-string command becomes undefined.
  return (typeof command === 'string' && command.trim()) || undefined
}

export function commandLabel(command: string): string {
  const script = KNOWN_SCRIPT.exec(command)?.[1]
  // Redacted before it is cut: half a credential might no longer be recognized.
  return script ?? `Command ${JSON.stringify(preview(redactCredentials(command), MAX_COMMAND_LABEL))}`
}

export function commandOutcome({ status, exitCode }: DynamicToolCallItem): string {
  return `${statusText(status)}, exit code ${exitCode ?? 'unknown'}`
}

/** By turn id: the number and topic of each turn that a user message opened. */
export function turnLocations(items: readonly ThreadItem[]): Map<string, { turn: number; topic: string }> {
  const locations = new Map<string, { turn: number; topic: string }>()
  // A turn's number is the count of turns located so far plus one, so items must come in
  // conversation order. A second user message in a turn changes neither number nor topic.
  for (const item of items)
    if (item.type === 'userMessage' && !locations.has(item.turnId))
      locations.set(item.turnId, { turn: locations.size + 1, topic: preview(item.text, MAX_TOPIC) })
  return locations
}

/** The start of a text, on one line. */
export function preview(text: string, limit: number): string {
  const line = text.replace(/\s+/g, ' ').trim()
  // The ellipsis comes on top of the limit.
  return line.length > limit ? `${textStart(line, limit)}…` : line
}

function statusText(status: string): string {
  return status === 'inProgress' ? 'no result recorded' : status
}

function lines(texts: string[]): string | undefined {
  return texts.filter(Boolean).join('\n') || undefined
}
