import { isDeepStrictEqual } from 'node:util'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, isRecord } from '#shared/core/record.ts'

/** What a server's tool answered. */
export interface CallResult {
  content?: { type: string; text?: string }[]
  structuredContent?: unknown
}

/** Many servers say everything twice: as text, and as data for programs. The model pays for both. */
export function withoutRepetition(result: CallResult): CallResult {
  const { content, structuredContent: data, ...rest } = result
  const texts = (Array.isArray(content) ? content : []).flatMap(({ text }) => text ?? [])
  // Structured content must be an object, so a text or a list stands in its only member.
  const members = isRecord(data) ? Object.values(data) : []
  const isRepeated = isSaid(data, texts) || (members.length === 1 && isSaid(members[0], texts))
  return isRepeated ? { ...rest, content } : result
}

/** Whether the texts are the value, or its items one by one. */
function isSaid(value: unknown, texts: readonly string[]) {
  const isText = (item: unknown, at: number) =>
    item === texts[at] || isDeepStrictEqual(item, parseJson(texts[at] ?? ''))
  return [[value], asList(value)].some(
    (items) => items.length > 0 && items.length === texts.length && items.every(isText),
  )
}
