import { readApiError } from '../api-error.ts'
import { route, sendDirect } from '../route.ts'
import { getWorkspaceVersion } from '../workspace-versions.ts'
import { pluginIdPath } from './plugins.ts'

interface AssistantLine {
  event?: unknown
  result?: unknown
  error?: string
}

/** Asks the assistant of a plugin's panel. Its progress goes to `onEvent`, its result comes back. */
export async function runPluginAssistant(
  projectId: string,
  pluginId: string,
  panel: string,
  request: object,
  onEvent: (event: unknown) => void,
  signal: AbortSignal,
): Promise<unknown> {
  const path = route`/projects/${projectId}/plugin-assistant/` + pluginIdPath(pluginId)
  const response = await sendDirect(path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-workspace-version': getWorkspaceVersion(projectId) },
    body: JSON.stringify({ ...request, panel }),
    signal,
  })
  if (!response.ok || !response.body) throw await readApiError(response)

  for await (const line of textLines(response.body)) {
    const message = JSON.parse(line) as AssistantLine
    if ('event' in message) onEvent(message.event)
    else if ('result' in message) return message.result
    else throw new Error(message.error ?? "The assistant couldn't answer")
  }
  throw new Error('The assistant stopped without an answer')
}

async function* textLines(body: ReadableStream<Uint8Array<ArrayBuffer>>) {
  const reader = body.pipeThrough(new TextDecoderStream()).getReader()
  let rest = ''
  try {
    while (true) {
      const { done, value = '' } = await reader.read()
      const lines = (rest + value).split('\n')
      rest = done ? '' : lines.pop()!
      yield* lines.filter((line) => line.trim())
      if (done) return
    }
  } finally {
    void reader.cancel().catch(() => {}) // the result may come before the end of the stream
  }
}
