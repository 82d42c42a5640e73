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
  // Python's servers put whatever isn't an object into a `result`.
  const isWrapped = isRecord(data) && Object.keys(data).join() === 'result'
  return isSaid(data, texts) || (isWrapped && isSaid(data.result, texts)) ? { ...rest, content } : result
}

/** Whether the texts are the value, or its items one by one. */
function isSaid(value: unknown, texts: readonly string[]) {
  const isText = (item: unknown, at: number) =>
    item === texts[at] || isDeepStrictEqual(item, parseJson(texts[at] ?? ''))
  return [[value], asList(value)].some(
    (items) => items.length > 0 && items.length === texts.length && items.every(isText),
  )
}
