/*
 * Runs a plugin assistant and reads its answer as a stream of JSON lines. Events go to the
 * callback as they arrive; the first result or error line ends the reading.
 */
import type { PluginAssistantLine, PluginAssistantResult } from '#shared/plugins/pages/plugin-assistant.ts'
import type { PluginAssistantEvent } from '#shared/plugins/pages/protocol.ts'
import { requestResponse } from '../request.ts'
import { pageParams } from './plugin-pages.ts'

/** Asks the assistant of a plugin's panel. Its progress goes to `onEvent`, its result comes back. */
export async function runPluginAssistant(
  projectId: string,
  pluginId: string,
  panel: string,
  request: object,
  onEvent: (event: PluginAssistantEvent) => void,
  signal: AbortSignal,
): Promise<PluginAssistantResult> {
  // `panel` comes last, so it wins over a field of that name in the request.
  const response = await requestResponse('POST /projects/:projectId/plugin-assistant/:publisher/:name', {
    params: pageParams(projectId, pluginId),
    body: { ...request, panel },
    signal,
  })
  for await (const line of textLines(response.body!)) {
    const message = JSON.parse(line) as PluginAssistantLine
    if ('event' in message) onEvent(message.event)
    else if ('result' in message) return message.result
    else throw new Error(message.error || "The assistant couldn't answer")
  }
  // Reached when the stream ends after nothing but events, or empty.
  throw new Error('The assistant stopped without an answer')
}

async function* textLines(body: ReadableStream<Uint8Array<ArrayBuffer>>) {
  const reader = body.pipeThrough(new TextDecoderStream()).getReader()
  let rest = ''
  try {
    while (true) {
      const { done, value = '' } = await reader.read()
      const lines = (rest + value).split('\n')
      // The last piece may be half a line: 'ab\ncd' then 'ef\n' yield 'ab' and 'cdef'. At the end
      // it is yielded too.
      rest = done ? '' : lines.pop()!
      yield* lines.filter((line) => line.trim())
      if (done) return
    }
  } finally {
    void reader.cancel().catch(() => {}) // the result may come before the end of the stream
  }
}
