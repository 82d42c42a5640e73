/*
 * Condenses an earlier agent's thread into a text record of limited size for the next agent. One
 * pass over the items fills a HistoryRecord; `facts` then phrases its most important entries, and
 * `candidates` lists ids for items that were not shown. Both lists are tried in order against the
 * budget, and an entry that doesn't fit is passed over rather than cut. Because the maps are
 * ordered by latest occurrence, the items must come in oldest first.
 */
import type { DynamicToolCallItem, McpToolCallItem, ThreadItem } from '#shared/agent/turns.ts'
import { redactCredentials } from '#shared/core/redaction/redact-credentials.ts'
import { textStart } from '#shared/core/text-start.ts'
import { filePath } from '../messages/tool-calls.ts'
import { answersOf, commandLabel, commandOutcome, commandText, turnLocations } from './history-items.ts'
import { historicalText, replyReferenceKey } from './native-replay.ts'

/**
 * At 4000 characters, the facts may use 2800 together with the header and the closing line about
 * browsing.
 */
const DEFAULT_BUDGET = 4000
/** The rest of the budget is for references to what was left out. */
const FACTS_SHARE = 0.7
const MAX_REFERENCES = 20
const MAX_FACT = 1800
const MAX_COMMANDS = 5
const MAX_FAILURES = 3
const MAX_FILES = 8
const MAX_INLINE_OUTPUT = 200

const HEADER =
  'This is a handoff from an earlier coding agent. The plans, decisions and workspace changes below are historical. Use recall_history with a listed item ID for omitted details that the current request depends on. Page through long items until you find the result you need.'
const REFERENCES_HEADING = 'Omitted earlier records (read by item ID):'

interface HandoffOptions {
  includeOriginalRequest: boolean
  /** In characters, once the record is wrapped by `historicalText`. */
  budget?: number
  /** The `replyReferenceKey` of each reply that the request already quotes in full. */
  included?: ReadonlySet<string>
}

/**
 * `item` is the entry that the text covers, which then needs no reference; lines that combine
 * several entries have none.
 */
interface Fact {
  text: string
  item?: ThreadItem
}

type Locate = (item: ThreadItem) => string

/** A record of what happened before the handoff: the facts that fit, then the ids under which to read the others. */
export function codingAgentHandoff(items: readonly ThreadItem[], options: HandoffOptions): string {
  const { includeOriginalRequest, budget = DEFAULT_BUDGET, included = new Set() } = options
  // Measures the text after wrapping, since `historicalText` may change its length.
  const fits = (text: string, limit = budget) => historicalText(text).length <= limit
  const locations = turnLocations(items)
  const locate: Locate = ({ turnId }) => {
    const location = locations.get(turnId)
    return location
      ? [`Turn ${location.turn}`, location.topic].filter(Boolean).join(' — ')
      : 'Earlier activity'
  }
  const range = locations.size > 0 ? ` (turns 1–${locations.size})` : ''
  const browseLine = `\n\nEarlier history${range} can be browsed with recall_history({list:true}). Use turn to narrow the list and beforeId=nextBeforeId to continue.`
  const record = new HistoryRecord(items, included)

  let body = fits(HEADER) ? HEADER : ''
  // Undefined gets in through facts without an item. That does no harm, as every candidate has
  // one.
  const shown = new Set<ThreadItem | undefined>()
  for (const { text, item } of [
    ...(includeOriginalRequest ? originalRequest(items) : []),
    ...facts(record, locate),
  ]) {
    // The closing line is counted although it is added only at the end, so that room for it
    // remains. Skipping instead of stopping lets a shorter, less important fact still get in.
    if (!fits(`${body}\n\n${text}${browseLine}`, budget * FACTS_SHARE)) continue
    body += `\n\n${text}`
    shown.add(item)
  }

  const references: string[] = []
  const whole = (listed: string[]) =>
    body + (listed.length > 0 ? `\n\n${[REFERENCES_HEADING, ...listed].join('\n')}` : '') + browseLine
  for (const { item, label } of candidates(record)) {
    if (references.length === MAX_REFERENCES) break
    const reference = `[${item.id}] ${label} — ${locate(item)}`
    // Adding each listed item to `shown` also prevents repeats: a request with three answered
    // questions yields three candidates but one reference.
    if (shown.has(item) || !fits(whole([...references, reference]))) continue
    references.push(reference)
    shown.add(item)
  }
  // Falls back to the body alone when even the closing line doesn't fit the budget.
  return fits(whole(references)) ? whole(references) : body
}

/** What the items amount to. Every map is in order of the latest occurrence, oldest first. */
class HistoryRecord {
  readonly plans: Extract<ThreadItem, { type: 'proposedPlan' }>[] = []
  /** By question. */
  readonly choices = new Map<string, { item: ThreadItem; answer: string }>()
  /** By the command's text. */
  readonly commands = new Map<string, DynamicToolCallItem>()
  /** For each path, the id of the item that changed it. */
  readonly files = new Map<string, string>()
  /** By turn id. */
  readonly replies = new Map<string, ThreadItem>()
  /**
   * Holds only failures since the last user message or completed call, whichever came later;
   * anything older counts as dealt with.
   */
  failures: (DynamicToolCallItem | McpToolCallItem)[] = []

  constructor(items: readonly ThreadItem[], included: ReadonlySet<string>) {
    for (const item of items) {
      if (item.type === 'proposedPlan') this.plans.push(item)
      if (item.type === 'dynamicToolCall' || item.type === 'mcpToolCall') this.#readToolCall(item)
      // Answers given automatically are not choices of the person and must not be passed on as
      // such.
      if (item.type === 'userInputRequest' && !item.autoAnswered)
        for (const { question, answer } of answersOf(item))
          setLatest(this.choices, question, { item, answer })
      // Keeps the last reply of each turn that has text and isn't already quoted in the request.
      if (
        item.type === 'agentMessage' &&
        item.text.trim() &&
        !included.has(replyReferenceKey(item.timestamp, item.text))
      )
        setLatest(this.replies, item.turnId, item)
      if (item.type !== 'userMessage') continue
      this.failures = []
      // Changes that were undone are not recorded from here. The id noted for a path is that of
      // the user message that lists the change.
      if (!item.changes?.undone)
        for (const { path } of item.changes?.items ?? []) setLatest(this.files, path, item.id)
    }
  }

  /** Newest first. */
  commandsWhere(isWanted: (call: DynamicToolCallItem) => boolean) {
    return [...this.commands]
      .filter(([, item]) => isWanted(item))
      .map(([command, item]) => ({ item, label: commandLabel(command) }))
      .reverse()
  }

  #readToolCall(call: DynamicToolCallItem | McpToolCallItem) {
    const command = commandText(call)
    // A rerun replaces the earlier run: a test command that failed and later passed appears only
    // as passed. Failed commands are kept here, not in `failures`.
    if (command && call.type === 'dynamicToolCall') setLatest(this.commands, command, call)
    else if (call.status === 'failed') this.failures.push(call)
    // Only a completed call clears the failures or can count as having changed a file.
    if (call.status !== 'completed') return

    this.failures = []
    const path =
      call.type === 'dynamicToolCall' && ['write', 'edit'].includes(call.tool) && filePath(call.arguments)
    if (path) setLatest(this.files, path, call.id)
  }
}

function originalRequest(items: readonly ThreadItem[]): Fact[] {
  // Blank messages, such as ones that might carry only images, are passed over in favour of the
  // first with words.
  const item = items.filter((each) => each.type === 'userMessage').find(({ text }) => text.trim())
  return item ? [{ item, text: `Original request [${item.id}]: ${quote(item.text, 'request')}` }] : []
}

/** The most important first. */
function facts(record: HistoryRecord, locate: Locate): Fact[] {
  // Unfinished covers every status but completed. With four unfinished and three completed
  // commands, the limit of five leaves room for one completed.
  const commands = [...record.commandsWhere(isUnfinished), ...record.commandsWhere(isCompleted)]
  const failures = record.failures.slice(-MAX_FAILURES).map(({ tool, id }) => `${tool} [${id}]`)
  const files = [...record.files].slice(-MAX_FILES).map(([path, id]) => `${path} [${id}]`)
  // Only the latest plan is quoted; earlier ones can still appear among the references.
  return [
    ...record.plans.slice(-1).map((item) => ({
      item,
      text: `Most recent proposed plan [${item.id}]; check newer user messages for approval or changes:\n${quote(item.markdown, 'plan')}`,
    })),
    ...commands.slice(0, MAX_COMMANDS).map(({ item, label }) => ({
      item,
      text: `Historical command [${item.id}] (${locate(item)}) — ${label}: ${commandOutcome(item)}.${outputNote(item)}`,
    })),
    ...[...record.choices].reverse().map(([question, { item, answer }]) => ({
      item,
      text: `User choice [${item.id}]: ${question} — ${answer}`,
    })),
    ...listFact('Last recorded tool failures: ', failures),
    ...listFact('Files previously changed (verify current state): ', files),
  ]
}

/** The most important first. */
function candidates(record: HistoryRecord): { item: ThreadItem; label: string }[] {
  return [
    ...record.commandsWhere(isUnfinished),
    ...record.plans.map((item) => ({ item, label: 'Proposed plan' })),
    ...[...record.choices.values()].reverse().map(({ item }) => ({ item, label: 'Recorded user choice' })),
    ...record.commandsWhere(isCompleted),
    ...[...record.replies.values()].reverse().map((item) => ({ item, label: 'Earlier reply' })),
  ]
}

function outputNote({ output = '', truncated }: DynamicToolCallItem): string {
  const text = output.trim()
  if (!text) return ''
  // Output that was already shortened is never quoted, however short, since it would pass for the
  // complete result.
  if (truncated || text.length > MAX_INLINE_OUTPUT) return ' Output omitted. Read the historical item by ID.'
  // Credentials are redacted before quoting, and JSON keeps output of several lines on a single
  // line of the record.
  return ` Recorded output: ${JSON.stringify(redactCredentials(text))}`
}

function quote(text: string, what: 'request' | 'plan'): string {
  if (text.length <= MAX_FACT) return text
  // The notice comes on top of the limit, and points to the id printed in front of the quote.
  return `${textStart(text, MAX_FACT)}…\n[Truncated. Use recall_history with this ID to read the rest of the ${what}.]`
}

function listFact(label: string, entries: string[]): Fact[] {
  return entries.length > 0 ? [{ text: label + entries.join(', ') }] : []
}

function isCompleted({ status }: DynamicToolCallItem): boolean {
  return status === 'completed'
}

function isUnfinished(call: DynamicToolCallItem): boolean {
  return !isCompleted(call)
}

function setLatest<Value>(map: Map<string, Value>, key: string, value: Value) {
  // Setting an existing key would keep its old place in the map. Deleting it first moves it to the
  // end: the keys a, b, a end up as b, a.
  map.delete(key)
  map.set(key, value)
}
