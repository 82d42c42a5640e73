import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { wholeLines } from '../../core/network/whole-lines.ts'

/** Rewrites what some providers write into a chat-completions stream and the framework's client misreads. */
export class ChatStreams {
  /** The models whose provider says why an answer ends. One without a reason then broke off on its way. */
  readonly #explained = new Set<string>()

  /** Wraps `fetch` for the requests to one model. */
  plain(send: typeof fetch, model: string): typeof fetch {
    return async (...request) => {
      const response = await send(...request)
      const { body, status, statusText, headers } = response
      if (!body || !headers.get('content-type')?.includes('event-stream')) return response
      return new Response(this.#plainBody(body, model), { status, statusText, headers })
    }
  }

  #plainBody(body: ReadableStream<Uint8Array>, model: string) {
    let hasCalls = false
    let isEnded = false
    const end = () => {
      if (isEnded || this.#explained.has(model)) return ''
      isEnded = true
      return ending(hasCalls)
    }
    const plainLine = (line: string) => {
      if (/^data:\s*\[DONE\]/.test(line)) return `${end()}${line}`
      if (/"finish_reason":\s*"/.test(line)) this.#explained.add(model)
      hasCalls ||= /"tool_calls":\s*\[\s*\{/.test(line)
      return /"error":\s*\{|"content":\s*\[/.test(line) ? plainEvent(line) : line
    }
    const lines = wholeLines((bytes) =>
      Buffer.from(
        bytes
          .toString()
          .split(/(?<=\n)/)
          .map(plainLine)
          .join(''),
      ),
    )
    // A connection that is cut never gets here.
    const close = new TransformStream<Uint8Array, Uint8Array>({
      flush: (stream) => stream.enqueue(Buffer.from(end())),
    })
    return body.pipeThrough(lines).pipeThrough(close)
  }
}

/** A call whose arguments were cut still doesn't run: the framework refuses damaged JSON. */
function ending(hasCalls: boolean) {
  const choice = { index: 0, delta: {}, finish_reason: hasCalls ? 'tool_calls' : 'stop' }
  return `\n\ndata: ${JSON.stringify({ choices: [choice] })}\n\n`
}

function plainEvent(line: string): string {
  const event = parseJson(line.replace(/^data:/, ''))
  if (!isRecord(event)) return line
  const { error, choices } = event
  // The client drops the code, which alone tells whether another attempt makes sense.
  if (isRecord(error) && typeof error.code === 'number')
    error.message = `${error.code}: ${String(error.message)}`
  for (const choice of Array.isArray(choices) ? choices : [])
    if (isRecord(choice) && isRecord(choice.delta) && Array.isArray(choice.delta.content))
      choice.delta = { ...choice.delta, ...splitParts(choice.delta.content) }
  return `data: ${JSON.stringify(event)}\n`
}

/** Mistral's thinking models send a list of parts instead of a text. */
function splitParts(parts: unknown[]) {
  const textOf = (part: unknown): string => (isRecord(part) && typeof part.text === 'string' ? part.text : '')
  const thinking = parts.flatMap((part) =>
    isRecord(part) && Array.isArray(part.thinking) ? part.thinking : [],
  )
  return { content: parts.map(textOf).join(''), reasoning_content: thinking.map(textOf).join('') }
}
