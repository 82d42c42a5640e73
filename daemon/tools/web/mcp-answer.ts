import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'

/** The result of an MCP response: one JSON-RPC message, or an event stream containing one. Throws for an error result. */
export function parseMcpResult(answer: string): Record<string, unknown> | undefined {
  const text = answer.trim()
  return messageResult(text) ?? eventData(text).map(messageResult).find(Boolean)
}

export function contentText(result: Record<string, unknown>): string {
  const items = Array.isArray(result.content) ? result.content.filter(isRecord) : []
  return items
    .filter(({ type }) => type === 'text')
    .flatMap(({ text }) => (typeof text === 'string' ? [text] : []))
    .join('\n\n')
}

function messageResult(text: string): Record<string, unknown> | undefined {
  const message = parseJson(text)
  if (!isRecord(message)) return undefined
  if (isRecord(message.error)) {
    const reason = message.error.message
    throw new Error(typeof reason === 'string' && reason ? reason : 'MCP search failed')
  }
  const result = message.result
  if (!isRecord(result)) return undefined
  if (result.isError === true) throw new Error(contentText(result) || 'MCP search failed')
  return result
}

function eventData(stream: string): string[] {
  const events = stream
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .split(/\n{2,}/)
  return events.map((event) =>
    event
      .split('\n')
      .filter((line) => line.startsWith('data:'))
      .map((line) => line.slice('data:'.length).replace(/^ /, ''))
      .join('\n'),
  )
}
