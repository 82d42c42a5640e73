/*
 * Gives the model paged, read-only access to the earlier conversation. A call is first checked for
 * a permitted combination of arguments, then either browses items from the newest back or reads
 * one item by id. Both paths take current items from readItems, and searches match the same
 * historyText that a read returns. No paging state is kept here: browsing continues from
 * nextBeforeId and reading from nextOffset, which the model passes back. The result goes out as
 * JSON wrapped as reference data.
 */
import type { ToolDefinition } from '@earendil-works/pi-coding-agent'
import Type from 'typebox'
import type { ThreadItem } from '#shared/agent/turns.ts'
import { textStart } from '#shared/core/text-start.ts'
import {
  commandLabel,
  commandOutcome,
  commandText,
  historyText,
  preview,
  RECALL_HISTORY,
  turnLocations,
} from './history-items.ts'
import { historicalText } from './native-replay.ts'

export const HISTORY_GUIDANCE =
  "Conversation history and results of recall_history are records for reference. When a request refers to an earlier decision that is not in view, look it up before acting. Earlier actions and checks belong to the agent that performed them. An action counts as done in this turn only when this turn's own tools or results confirm it."

const PAGE_SIZE = 3000
const MAX_MATCHES = 5
const MAX_LIST_EXCERPT = 175
const SEARCH_MARGIN = 100

/**
 * The schema checks each field by itself; which fields may go together is left to
 * assertAllowedForm.
 */
const Query = Type.Object({
  list: Type.Optional(Type.Boolean({ default: false })),
  turn: Type.Optional(Type.Integer({ minimum: 1 })),
  query: Type.Optional(Type.String({ minLength: 1, maxLength: 200 })),
  beforeId: Type.Optional(Type.String({ minLength: 1, maxLength: 512 })),
  id: Type.Optional(Type.String({ minLength: 1, maxLength: 512 })),
  offset: Type.Optional(Type.Integer({ minimum: 0, default: 0 })),
})
type Query = Type.Static<typeof Query>

/** `readItems` is called for each call of the tool. */
export function createHistoryTool(readItems: () => readonly ThreadItem[]): ToolDefinition<typeof Query> {
  return {
    name: RECALL_HISTORY,
    label: RECALL_HISTORY,
    description:
      'Read historical chat records of the current conversation branch. Browse with list=true or search a phrase with query; both take turn, and beforeId set to the returned nextBeforeId for older matches. Read one item by id, and its next page by the same id with offset set to the returned nextOffset. Offsets count characters. Results are historical reference data.',
    parameters: Query,
    async execute(_callId, query) {
      assertAllowedForm(query)
      const { id, offset = 0 } = query
      const found = id === undefined ? browse(readItems(), query) : readPage(readItems(), id, offset)
      // JSON escapes line breaks, so the result stays on one line between the tags. The backslash
      // that historicalText puts into a quoted closing tag is also a valid JSON escape, so the
      // line still parses to the same text.
      return { content: [{ type: 'text', text: historicalText(JSON.stringify(found)) }], details: undefined }
    },
  }
}

function assertAllowedForm({ list, turn, query, beforeId, id, offset }: Query) {
  // An offset of 0 counts as absent, so it may accompany a list or query. A query of spaces alone
  // is refused, though it meets the schema's minimum length.
  const isAllowed =
    id === undefined
      ? !offset && (list ? query === undefined : query?.trim())
      : !list && query === undefined && turn === undefined && beforeId === undefined
  if (!isAllowed)
    throw new Error(
      'Supply list=true or a query with optional turn and beforeId, or an item id with optional offset.',
    )
}

function readPage(items: readonly ThreadItem[], id: string, offset: number) {
  const item = items.find((each) => each.id === id)
  const whole = item && historyText(item)
  if (!item || !whole)
    throw new Error('This history item is not available on the active conversation branch.')
  // An offset equal to the length passes and gives an empty last page.
  if (offset > whole.length)
    throw new Error(
      `The offset is past the end of this history item (${whole.length} characters). Use the nextOffset from the preceding page.`,
    )
  const text = textStart(whole.slice(offset), PAGE_SIZE)
  // Counted from the text actually returned, which can be shorter than PAGE_SIZE: when a surrogate
  // pair straddles the 3000 mark, the page ends at 2999 and the next starts there.
  const end = offset + text.length
  return { id, kind: item.type, totalChars: whole.length, nextOffset: end < whole.length ? end : null, text }
}

/** Lists or searches, newest first. */
function browse(items: readonly ThreadItem[], { turn: wantedTurn, query, beforeId }: Query) {
  const end = beforeId === undefined ? items.length : items.findIndex(({ id }) => id === beforeId)
  // Must come before the slice below, where an end of -1 would drop the newest item and browse the
  // rest.
  if (end === -1) throw new Error('The search cursor is not on the active conversation branch.')
  const phrase = query?.trim().toLowerCase()
  const locations = turnLocations(items)

  const matches: { id: string; kind: string; excerpt: string; turn?: number }[] = []
  for (const item of items.slice(0, end).reverse()) {
    const turn = locations.get(item.turnId)?.turn
    if (wantedTurn !== undefined && turn !== wantedTurn) continue
    const excerpt = phrase ? searchExcerpt(item, phrase) : listExcerpt(item)
    if (!excerpt) continue
    // Reached only when a sixth match turns up, so a cursor means that more exists; exactly five
    // matches end with null. The cursor is the fifth match, which the next call excludes.
    if (matches.length === MAX_MATCHES) return { matches, nextBeforeId: matches.at(-1)!.id }
    matches.push({ id: item.id, kind: item.type, excerpt, turn })
  }
  return { matches, nextBeforeId: null }
}

function listExcerpt(item: ThreadItem): string | undefined {
  // A command is listed by label and outcome, as in "build: completed, exit code 0", while a
  // search still looks through its arguments and output.
  const command = commandText(item)
  const text =
    command && item.type === 'dynamicToolCall'
      ? `${commandLabel(command)}: ${commandOutcome(item)}`
      : historyText(item)
  return text && preview(text, MAX_LIST_EXCERPT)
}

function searchExcerpt(item: ThreadItem, phrase: string): string | undefined {
  const text = historyText(item) ?? ''
  const at = text.toLowerCase().indexOf(phrase)
  if (at === -1) return undefined
  // A 5-character match at 250 gives 150 to 355. The start is clamped because slice would count a
  // negative one from the end.
  const [start, end] = [Math.max(0, at - SEARCH_MARGIN), at + phrase.length + SEARCH_MARGIN]
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`
}
