import { RUNTIME_EVENT_TYPES } from '#shared/core/contracts.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'

const LINE_END = /\r?\n/
const FRAME_END = /\r?\n\r?\n/
const RECONNECT_PAUSE = 500

/** Hands over the frames of a server-sent event stream until it ends or the signal aborts. */
export async function readEventStream(
  body: ReadableStream<Uint8Array>,
  onFrame: (frame: string) => void,
  signal: AbortSignal,
): Promise<void> {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  let rest = ''
  try {
    while (!signal.aborted) {
      const { done, value } = await reader.read()
      if (done) return
      const frames = (rest + decoder.decode(value, { stream: true })).split(FRAME_END)
      rest = frames.pop()!
      for (const frame of frames) {
        if (signal.aborted) return
        onFrame(frame)
      }
    }
  } finally {
    void reader.cancel().catch(() => {}) // a handler that threw must not leave the connection open
    reader.releaseLock()
  }
}

/** The data of a frame, empty for comments such as heartbeats. */
export function eventDataText(frame: string): string {
  return fieldValues(frame, 'data').join('\n')
}

/** `undefined` for frames that aren't events of a type this interface knows. */
export function parseRuntimeEventFrame(frame: string): RuntimeEvent | undefined {
  const [name] = fieldValues(frame, 'event')
  return RUNTIME_EVENT_TYPES.some((type) => type === name) ? parseDataFrame<RuntimeEvent>(frame) : undefined
}

export function parseDataFrame<Data>(frame: string): Data | undefined {
  try {
    return JSON.parse(eventDataText(frame)) as Data
  } catch {
    return undefined
  }
}

/** Resolves after half a second, or as soon as the signal aborts. */
export function reconnectPause(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal.aborted) return resolve()
    const finish = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', finish)
      resolve()
    }
    const timer = setTimeout(finish, RECONNECT_PAUSE)
    signal.addEventListener('abort', finish)
  })
}

function fieldValues(frame: string, name: string) {
  return frame
    .split(LINE_END)
    .filter((line) => line === name || line.startsWith(`${name}:`))
    .map((line) => line.slice(name.length + 1).trimStart())
}
